/*
 * Runs the lookups through the real files API against a stubbed fetch, to count how many requests
 * reach the server. Each test sets the answer, and the list of asked paths or names shows what was
 * sent. The lookups remember answers for the whole module, across tests, so each test uses paths
 * of its own.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type RuntimeApis, setActiveRuntimeApis } from '../../runtime/apis'
import { createFilesApi } from '../../runtime/files/files-api'
import { checkFileReferenceExists, findFileByName } from './file-lookups'

setActiveRuntimeApis({ files: createFilesApi({ getDirectory: () => null }) } as RuntimeApis)

let asked: string[]
let answer: (url: URL) => Response | Promise<Response>

beforeEach(() => {
  asked = []
  // The age of a missing file is measured with Date.now, which the fake timers also control.
  vi.useFakeTimers()
  vi.stubGlobal('fetch', async (input: string) => {
    const url = new URL(input, 'http://server.test')
    asked.push(url.searchParams.get('path') ?? url.searchParams.get('name') ?? '')
    return answer(url)
  })
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('asks once for a file, however many ask', async () => {
  answer = () => Response.json({ path: '/once/a.ts' })
  // All ten calls start before the first answer, so they can only share the request that is under
  // way.
  expect(await Promise.all(Array.from({ length: 10 }, () => checkFileReferenceExists('/once/a.ts', '/once')))).not.toContain(false)
  // The slash at the end is normalized away, which leads to the same remembered answer.
  expect(await checkFileReferenceExists('/once/a.ts/', '/once')).toBe(true)
  expect(asked).toEqual(['/once/a.ts'])
})

test.each([
  ['a missing file', () => Response.json({ exists: false }), false, 1],
  ['a refused one', () => new Response(null, { status: 403 }), false, 1],
  ['an answer without words', () => new Response('?'), true, 1],
  ['no answer', () => Promise.reject(new TypeError('offline')), false, 2],
  ['a server in trouble', () => new Response(null, { status: 503 }), false, 2],
])('%s is asked for again only when the server did not say', async (name, respond, exists, requests) => {
  answer = respond
  // One after the other: the second call sends a request only if the first left nothing behind.
  expect([await checkFileReferenceExists(`/x/${name}`, ''), await checkFileReferenceExists(`/x/${name}`, '')]).toEqual([exists, exists])
  expect(asked).toHaveLength(requests)
})

test('a file that was missing may have been made since', async () => {
  answer = () => Response.json({ exists: false })
  await checkFileReferenceExists('/x/new.ts', '')
  answer = () => Response.json({ path: '/x/new.ts' })
  // Longer than the 15,000 ms for which a missing file is believed, so the next call asks again.
  vi.advanceTimersByTime(20_000)
  expect(await checkFileReferenceExists('/x/new.ts', '')).toBe(true)
})

test.each([
  ['one', ['/p/only.ts'], '/p/only.ts'],
  ['none', [], null],
  ['two', ['/p/a/two.ts', '/p/b/two.ts'], null],
])('a bare name with %s such file', async (name, paths, found) => {
  // Two files of one name give null, as none does, because neither could be chosen.
  answer = () => Response.json({ paths })
  expect(await findFileByName(`${name}.ts`, '/p')).toBe(found)
})
