/*
 * Exercises the settings endpoint end to end, with real HTTP requests handled in process and a
 * real file in a temporary folder. Each test opens a server on that folder, sends partial changes
 * with PUT and compares the answers with the whole record expected. Opening a second server on the
 * same folder stands for a restart, so what it answers must have come from disk. The folder is new
 * for each test, and the spies are reset between tests.
 */
import { Hono } from 'hono'
import { mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HttpFailure } from '../http/failure'
import type { AllServices } from '../services'
import { matchesPassword } from './password-hash'
import { settingsRoom } from './routes'
import { openSettingsFile } from './settings-file'

// With `spy`, the functions still do their real work, but a single call can be made to fail, as
// one test does with `rename`.
vi.mock('node:fs/promises', { spy: true })

const log = { info: vi.fn(), warn: vi.fn() }
let folder: string

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'settings-'))
})

afterEach(async () => {
  vi.resetAllMocks()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

/**
 * Calls within one test share `folder`, so a second call reads what the first server has stored.
 */
async function openServer(uiPassword: string | null = null) {
  const settings = await openSettingsFile(folder, log)
  // Failures with a status of their own keep it. Anything else, such as a failed disk write,
  // becomes a 500.
  const http = new Hono().onError((error) => (error instanceof HttpFailure ? error : new HttpFailure(500, error.message)).toResponse())
  const authority = { password: { hash: () => null } }
  // The cast hides that just three services are given: a route that reached for another would find
  // undefined here.
  settingsRoom({ http, socket: () => {} }, {
    settings,
    authority,
    environment: { host: '127.0.0.1', policy: null, uiPassword },
  } as unknown as AllServices)
  const call = async (body?: unknown) => {
    // Without an argument this is a GET. `null` would still be sent, as a PUT.
    const init = body === undefined ? {} : { method: 'PUT', body: JSON.stringify(body) }
    const response = await http.request('/api/config/settings', init)
    return { status: response.status, answer: (await response.json()) as Record<string, unknown> }
  }
  return { settings, call }
}

/**
 * What is answered while nothing is stored. Tests that expect a change to leave no trace compare
 * with exactly this.
 */
const computed = {
  hasDesktopUiPassword: false,
  isDesktopUiPasswordFixed: false,
  desktopLanAccessActive: false,
  desktopLanAccessBlockedReason: null,
  isolatedSpacesEnabled: false,
  routingFeatureAvailable: false,
  enterprisePolicy: null,
}

test('replaces sent keys whole, keeps unknown ones, and answers the whole record, also after a restart', async () => {
  const { settings, call } = await openServer()
  const changes: string[][] = []
  settings.onChange((keys) => changes.push([...keys]))
  await call({ usageSelectedModels: { 'a/b': ['high'] }, defaultAgent: 'build', ofAnotherVersion: { a: 1 } })
  // 'a/b' must vanish, as the models aren't merged. `isolatedSpacesEnabled` is sent as true but
  // stays false in the answer, because a client can't set a computed key.
  const second = await call({
    usageSelectedModels: { 'c/d': [] },
    activeProjectId: null,
    defaultAgent: 'build',
    isolatedSpacesEnabled: true,
  })

  const expected = {
    ...computed,
    usageSelectedModels: { 'c/d': [] },
    activeProjectId: null,
    defaultAgent: 'build',
    ofAnotherVersion: { a: 1 },
  }
  expect(second).toEqual({ status: 200, answer: expected })
  expect((await (await openServer()).call()).answer).toEqual(expected)
  // The second entry lacks `defaultAgent`, which was sent with the value it already had, and the
  // computed key.
  expect(changes).toEqual([
    ['usageSelectedModels', 'defaultAgent', 'ofAnotherVersion'],
    ['usageSelectedModels', 'activeProjectId'],
  ])
})

test.each([
  ['a value of the wrong type', { defaultAgent: 'build', gitmojiEnabled: 'yes' }, /gitmojiEnabled/],
  ['null where it is no value', { defaultAgent: null }, /defaultAgent/],
  ['a malformed entry in a list', { favoriteModels: [{ providerID: 'a' }] }, /favoriteModels/],
  ['a body that is no object', ['defaultAgent'], /form/],
])('refuses %s and stores nothing', async (_name, body, message) => {
  const { call } = await openServer()
  const { status, answer } = await call(body)
  expect(status).toBe(400)
  expect(answer.error).toMatch(message)
  // The first case also sends a valid `defaultAgent`: one bad key has to keep the good one out
  // too.
  expect((await call()).answer).toEqual(computed)
})

test('changes that come at once all count', async () => {
  const { call } = await openServer()
  // If two changes started from the same old record, the later write would drop the other's key
  // and fewer than 20 would remain.
  await Promise.all(Array.from({ length: 20 }, (_, index) => call({ [`key${index}`]: index })))
  const stored = JSON.parse(await readFile(join(folder, 'settings.json'), 'utf8'))
  expect(Object.keys(stored)).toHaveLength(20)
})

test('whoever asks while a change is still being written gets it', async () => {
  const { settings, call } = await openServer()
  const written = settings.change({ defaultAgent: 'plan' })
  expect((await call()).answer).toMatchObject({ defaultAgent: 'plan' })
  // The write has to end before the folder is removed.
  await written
})

test('a write that breaks off before the new file is in place leaves the old record', async () => {
  const { call } = await openServer()
  await call({ defaultAgent: 'old' })
  // Fails once only, so the later writes in this test go through.
  vi.mocked(rename).mockRejectedValueOnce(new Error('out of space'))
  expect((await call({ defaultAgent: 'new' })).status).toBe(500)
  expect((await call()).answer.defaultAgent).toBe('old')

  // What a killed server leaves behind.
  await writeFile(join(folder, 'settings.json.1234.new'), '{"defaultAgent":"ne')
  const restarted = await openServer()
  expect((await restarted.call()).answer.defaultAgent).toBe('old')
  // The leftover must not stand in the way of the next write either.
  expect((await restarted.call({ defaultAgent: 'newer' })).answer.defaultAgent).toBe('newer')
})

test('the interface password is kept as a hash and never answered', async () => {
  const { settings, call } = await openServer()
  const { answer } = await call({ desktopUiPassword: 'open sesame' })
  expect(answer).toEqual({ ...computed, hasDesktopUiPassword: true })
  // Looks through all files in the folder, so a copy beside the settings would be noticed as well.
  const kept = await Promise.all((await readdir(folder)).map((name) => readFile(join(folder, name), 'utf8')))
  expect(kept.join()).not.toContain('open sesame')

  const hash = settings.read().desktopUiPassword as string
  expect(await matchesPassword('open sesame', hash)).toBe(true)
  expect(await matchesPassword('open sesam', hash)).toBe(false)
  expect((await call({ desktopUiPassword: '' })).answer).toEqual(computed)
})

test('a server that was started with a password takes no other one', async () => {
  const { call } = await openServer('from the start')
  expect((await call({ desktopUiPassword: 'open sesame' })).status).toBe(409)
  // The refused password has changed nothing: both flags come from the one given at the start.
  expect((await call()).answer).toEqual({ ...computed, hasDesktopUiPassword: true, isDesktopUiPasswordFixed: true })
})
