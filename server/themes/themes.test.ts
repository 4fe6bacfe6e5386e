/*
 * Tests the theme routes with requests that Hono answers within the process, over a temporary
 * folder that is new for each test. openServer builds an app on that folder and returns a function
 * that makes one call. Opening a second app stands for a restart, since the two share nothing but
 * the files.
 */
import { Hono } from 'hono'
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ThemeDefinition } from '../../src/contract/themes'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { themesRoom } from './routes'

let folder: string

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'themes-'))
})

// A file can still be held for a moment, on Windows above all, so removal is tried again a few
// times.
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))

function openServer() {
  const http = new Hono().onError((error) => (error instanceof HttpFailure ? error : new HttpFailure(500, error.message)).toResponse())
  // The cast allows for services with nothing but a data directory, which is enough as long as no
  // catalogue route is called.
  themesRoom({ http, socket: () => {} }, { environment: { dataDirectory: folder } } as Services)
  return async (method: string, id = '', body?: unknown) => {
    const response = await http.request(`/api/config/themes${id}`, { method, body: body === undefined ? null : JSON.stringify(body) })
    return { status: response.status, answer: (await response.json()) as { theme: ThemeDefinition; themes: ThemeDefinition[] } }
  }
}

function makeTheme(metadata: Partial<ThemeDefinition['metadata']> = {}, primary = '#336699'): ThemeDefinition {
  return {
    metadata: { id: 'vscode-import-dark', name: 'Öre Dark', variant: 'dark', author: 'me', ...metadata },
    colors: {
      primary: { base: primary },
      surface: { background: '#111', foreground: '#eee', muted: '#222', mutedForeground: '#aaa', elevated: '#333' },
      interactive: { border: '#444' },
      status: { error: 'red', warning: 'orange', success: 'green', info: 'blue' },
      syntax: {
        base: {
          comment: '#888',
          keyword: '#f88',
          string: '#8f8',
          number: '#88f',
          function: '#8ff',
          variable: '#eee',
          type: '#ff8',
          operator: '#aaa',
        },
      },
    },
  }
}

test('keeps themes over a restart, each under an id of its own, until they are deleted', async () => {
  const call = openServer()
  // Both are sent at once and would get the same id from the same name and author. As changes run
  // in turn, the second finds the first one's id taken and gets "-2". The "Ö" loses its mark and
  // becomes "o".
  const [dark, light] = await Promise.all([
    call('POST', '', { theme: makeTheme() }),
    call('POST', '', { theme: makeTheme({ variant: 'light' }) }),
  ])
  expect([dark.answer.theme.metadata.id, light.answer.theme.metadata.id]).toEqual(['custom-ore-dark-me', 'custom-ore-dark-me-2'])
  // A different id does not make a different theme: name, author and variant are what is compared.
  expect(await call('POST', '', { theme: makeTheme({ id: 'other' }) })).toMatchObject({ status: 409 })

  const restarted = openServer()
  // The list is sorted by id, which puts the one without a number first.
  expect((await restarted('GET')).answer.themes).toEqual([dark.answer.theme, light.answer.theme])
  expect(await restarted('DELETE', '/custom-ore-dark-me')).toEqual({ status: 200, answer: { success: true } })
  expect(await restarted('DELETE', '/custom-ore-dark-me')).toMatchObject({ status: 404 })
  expect((await restarted('GET')).answer.themes).toEqual([light.answer.theme])
})

test('takes and lists only what is a theme', async () => {
  const call = openServer()
  // The first two have more than a colour where a colour belongs, the third a name of blanks, the
  // fourth no theme. In the last the theme itself is fine, but the padding takes the body over its
  // limit.
  const refused: [body: unknown, status: number][] = [
    [{ theme: makeTheme({}, 'red;} body { display: none') }, 400],
    [{ theme: makeTheme({}, 'url(https://example.org)') }, 400],
    [{ theme: makeTheme({ name: ' ' }) }, 400],
    [{}, 400],
    [{ theme: makeTheme(), padding: 'x'.repeat(520 * 1024) }, 413],
  ]
  for (const [body, status] of refused) expect(await call('POST', '', body)).toMatchObject({ status })
  await writeFile(join(folder, 'outside.json'), '{}')
  // The encoded slash keeps this one segment for the router, and the id is then "../outside". It
  // is not among the ids read from the folder, so nothing is removed.
  expect(await call('DELETE', '/..%2Foutside')).toMatchObject({ status: 404 })
  // Even the themes folder is absent: no refused theme got as far as being written.
  expect(await readdir(folder)).toEqual(['outside.json'])

  const { answer } = await call('POST', '', { theme: makeTheme() })
  // A file cut off in the middle is passed over and does not spoil the rest of the list.
  await writeFile(join(folder, 'themes', 'half-written.json'), '{"metadata":')
  expect((await call('GET')).answer.themes).toEqual([answer.theme])
})
