/*
 * Checks how an agent's browser action is handed to a window or a provider and how it ends, then
 * how listening ports, the folders behind them and development servers are found. The control runs
 * on fakes in memory: what it publishes lands in `notices`, from which a test takes the request id
 * to claim or answer, and the listener it registers lands in `tell`, through which a test plays an
 * OpenCode event. Time is faked before each test, so waits pass only when a test advances them.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'
import { createBrowserControl } from './browser-requests'
import { createDevServerSearch } from './dev-servers'
import { readKernelTable, readNetstat, readOpenFiles } from './listening-ports'
import { findServingFolders, readFoldersAndPorts } from './serving-folders'

const tell: ((event: OpenCodeEvent) => void)[] = []
const notices: { type: string; requestId: unknown; lastTabId?: unknown }[] = []
let hasWindows = true
const openCode = { onEvent: (listener: (event: OpenCodeEvent) => void) => (tell.push(listener), () => {}) }
/**
 * The wait of 60 seconds is longer than the 20 that a window has to claim a request, so the claim
 * limit is what ends an unclaimed one.
 */
const createControl = () =>
  createBrowserControl(
    {
      openCode,
      stream: { hasWindows: () => hasWindows },
      notices: { publish: (type, { requestId, lastTabId }) => void notices.push({ type, requestId, lastTabId }) },
    },
    60_000,
  )
const call = { id: 'call', sessionID: 'session', directory: '/work' }
const newest = () => String(notices.at(-1)!.requestId)

beforeEach(() => {
  vi.useFakeTimers()
  hasWindows = true
})
afterEach(() => {
  vi.useRealTimers()
  // `tell[0]` must be the listener of the control in the running test, not one left over from an
  // earlier test.
  tell.length = notices.length = 0
})

it('lets one window act, and takes one answer', async () => {
  const control = createControl()
  const answer = control.ask('browser.back', {}, { call, signal: new AbortController().signal })
  const id = newest()
  // Nobody has claimed the request yet, so the answer is dropped and the request goes on waiting.
  expect(control.answer(id, { ok: true, data: { url: 'of a window that never asked' } })).toBe(false)
  expect([control.claim(id), control.claim(id), control.claim('unknown')]).toEqual([true, false, false])
  expect(control.answer(id, { ok: true, data: { url: 'http://localhost:5173/' } })).toBe(true)
  expect(control.answer(id, { ok: false, error: 'late' })).toBe(false)
  expect(control.claim(id)).toBe(false)
  expect(await answer).toEqual({ url: 'http://localhost:5173/' })
})

it('tells the windows in which tab the session has opened its last page', async () => {
  const control = createControl()
  const ask = (action: 'browser.open' | 'browser.back') => control.ask(action, {}, { call, signal: new AbortController().signal })
  const opened = ask('browser.open')
  control.claim(newest())
  control.answer(newest(), { ok: true, data: { tabId: 'tab-2' } })
  await opened
  // Nobody answers this one. Its notice is published before `ask` returns, so the next line can
  // look at it without waiting.
  void ask('browser.back').catch(() => {})
  expect(notices.at(-1)).toMatchObject({ type: 'morvalen:browser-control-request', lastTabId: 'tab-2' })
})

it.each([
  ['no window takes it', () => vi.advanceTimersByTime(20_000), 'No window'],
  [
    'the session was stopped',
    () => tell[0]!({ id: '', created: 0, type: 'session.execution.interrupted', data: { sessionID: 'session' } }),
    'stopped',
  ],
  ['the call was given up', (caller: AbortController) => caller.abort(), 'stopped'],
])('calls the windows off when %s', async (_why, end, message) => {
  const control = createControl()
  const caller = new AbortController()
  const answer = control.ask('browser.click', {}, { call, signal: caller.signal })
  const id = newest()
  // Attached before the call ends, so that the rejection finds a handler as soon as it happens.
  const refusal = expect(answer).rejects.toThrow(message)
  end(caller)
  await refusal
  // `toEqual` passes over the `lastTabId` that is recorded here as undefined; `toStrictEqual`
  // would not.
  expect(notices.at(-1)).toEqual({ type: 'morvalen:browser-control-ended', requestId: id })
  expect(control.claim(id)).toBe(false)
})

it('stops the browser of an extension with the session', async () => {
  const control = createControl()
  hasWindows = false
  const done: string[] = []
  control.provideBy(
    ({ action }, signal) =>
      new Promise((resolve) => {
        signal.addEventListener('abort', () => done.push(`${action} stopped`))
        // A click is left pending, so only the session's event can end it.
        if (action === 'browser.open') resolve({ ok: true, data: { tabId: 'its own' } })
      }),
  )
  const ask = (action: 'browser.open' | 'browser.click') => control.ask(action, {}, { call, signal: new AbortController().signal })
  expect(await ask('browser.open')).toEqual({ tabId: 'its own' })
  const refusal = expect(ask('browser.click')).rejects.toThrow('stopped')
  tell[0]!({ id: '', created: 0, type: 'session.execution.interrupted', data: { sessionID: 'session' } })
  await refusal
  // The signal is aborted after a success too, so `done` also holds an entry for `browser.open`;
  // hence `toContain`.
  expect(done).toContain('browser.click stopped')
})

it('says at once that nobody is there', async () => {
  hasWindows = false
  // The throw happens inside the promise's executor, so it arrives as a rejection, before anything
  // is published.
  await expect(createControl().ask('browser.open', {}, { call, signal: new AbortController().signal })).rejects.toThrow('no window')
  expect(notices).toEqual([])
})

it('finds the servers that others of the same user can reach from this machine', () => {
  const line = (address: string, state: string, uid: number, inode: number) =>
    `   0: ${address} 00000000:0000 ${state} 00000000:00000000 00:00000000 00000000  ${uid}        0 ${inode} 1 0000 100 0 0 10 0`
  const table = [
    'head',
    line('0100007F:1435', '0A', 1000, 1),
    line('00000000:1F90', '0A', 1000, 2),
    line('0A00000A:0050', '0A', 1000, 3),
    line('0100007F:1436', '01', 1000, 4),
    line('0100007F:1437', '0A', 0, 5),
    line('0100007F:1438', '0A', 1000, 6),
    line('00000000000000000000000001000000:1439', '0A', 1000, 7),
  ].join('\n')
  // Left out are port 80 on a network address, 5174 that is connected and not listening, 5175 of
  // user 0, and 5176, whose inode is among our own.
  expect(readKernelTable(table, { user: 1000, own: new Set(['6']) })).toEqual([5173, 8080, 5177])
  // Process 7 is the caller itself, so its 4780 is missing. 5173 is held by two processes and is
  // listed once.
  expect(readOpenFiles('p1\nf3\nn*:8080\nn127.0.0.1:5173\np7\nn127.0.0.1:4780\np9\nn[::1]:5173\nn10.0.0.1:80\n', 7)).toEqual([5173, 8080])
  // The status words are German, so a search for `LISTENING` would find nothing in these rows.
  const netstat = [
    'Aktive Verbindungen',
    '',
    '  Proto  Lokale Adresse         Remoteadresse          Status           PID',
    '  TCP    0.0.0.0:8080           0.0.0.0:0              ABHÖREN         1',
    '  TCP    127.0.0.1:4780         0.0.0.0:0              ABHÖREN         7',
    '  TCP    127.0.0.1:5000         127.0.0.1:8080         HERGESTELLT     1',
    '  TCP    192.168.1.2:139        0.0.0.0:0              ABHÖREN         4',
    '  TCP    [::1]:5173             [::]:0                 ABHÖREN         9',
    '  UDP    0.0.0.0:5353           *:*                                    9',
  ]
  expect(readNetstat(netstat.join('\r\n'), 7)).toEqual([5173, 8080])
})

it.skipIf(process.platform === 'win32')('tells in which folder a server works', async () => {
  vi.useRealTimers()
  // Port 0 lets the system pick a free one, which the program prints for the test to read.
  const serve = "require('node:http').createServer().listen(0, '127.0.0.1', function () { console.log(this.address().port) })"
  const program = spawn(process.execPath, ['-e', serve], { cwd: import.meta.dirname })
  onTestFinished(() => void program.kill())
  const [port] = await once(program.stdout, 'data')
  expect((await findServingFolders()).get(Number(port))).toBe(import.meta.dirname)
  // Process 1 has a folder but no port, and process 3 a port but no folder; neither gives an
  // entry.
  const printed = `p1\nfcwd\nn/\np2\nfcwd\nn/code/side\nf19\nn*:5173\nf20\nn[::1]:5174\np3\nf5\nn127.0.0.1:8080\n`
  expect([...readFoldersAndPorts(printed)]).toEqual([
    [5173, '/code/side'],
    [5174, '/code/side'],
  ])
})

it('asks a development server once for as long as it runs, and no program whose port nobody chose', async () => {
  // 4780 is our own and 40123 lies above the last port that people choose, so neither may be
  // asked.
  let ports = [4780, 5173, 5432, 40_123]
  const answers = vi.fn(async (port: number) => port === 5173)
  const search = createDevServerSearch(() => [4780, null], { listPorts: async () => ports, answers })
  expect(await search()).toEqual([{ url: 'http://localhost:5173', port: 5173 }])
  // Five seconds outlast the kept result of two, so a new search runs, but not the ten after which
  // the silent 5432 would be asked again.
  vi.advanceTimersByTime(5_000)
  await search()
  expect(answers.mock.calls).toEqual([[5173], [5432]])
  ports = [8000]
  vi.advanceTimersByTime(5_000)
  expect(await search()).toEqual([])
})
