/*
 * Checks what the desktop helpers make of the shell's answers: the boot outcome, the question
 * whether the current server is the shell's own, file dialogs, installed applications and updates.
 * The shell is imitated through host globals, with a bridge object that has only the functions a
 * test needs. Those globals and the runtime state are shared by all tests here, so they are reset
 * after each one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import {
  isDesktopLocalRuntime,
  pickDesktopFile,
  readDesktopBootOutcomeStatus,
  resolveDesktopBootScreen,
  validateDesktopBootOutcome,
} from './desktop-bridge'
import { getDesktopInstalledApps } from './desktop-applications'
import { downloadAndInstallDesktopUpdate } from './desktop-updates'
import { changeRuntimeState } from './endpoint-state'
import { writeHostGlobal } from './host-globals'

afterEach(() => {
  for (const name of ['__MORVALEN_DESKTOP__', '__MORVALEN_LOCAL_ORIGIN__', '__MORVALEN_DESKTOP_BOOT_OUTCOME__'] as const) {
    writeHostGlobal(name, undefined)
  }
  changeRuntimeState({ apiBaseUrl: '', runtimeKey: '' })
  vi.restoreAllMocks()
})

const host = { hostId: 'h', url: 'https://h.test' }

// Each row pairs an outcome with the screen it leads to, or with 'malformed'. The status has to
// fit the target, and the fields have to fit the status: a remote host that is ok needs its
// address, while a missing one gets by with its id.
test.each([
  [{ target: 'local', status: 'ok' }, { screen: 'main' }],
  [
    { target: 'local', status: 'unreachable', localAvailable: false },
    { screen: 'chooser', localAvailable: false },
  ],
  [{ target: null, status: 'not-configured', localAvailable: true }, { screen: 'chooser' }],
  [
    { target: 'remote', status: 'ok', ...host },
    { screen: 'main', ...host },
  ],
  [
    { target: 'remote', status: 'unreachable', ...host },
    { screen: 'recovery', variant: 'remote-unreachable', ...host },
  ],
  [
    { target: 'remote', status: 'wrong-service', ...host },
    { screen: 'recovery', variant: 'remote-wrong-service', ...host },
  ],
  [
    { target: 'remote', status: 'missing', hostId: 'h' },
    { screen: 'recovery', variant: 'remote-missing', hostId: 'h' },
  ],
  [{ target: 'remote', status: 'ok', hostId: 'h' }, 'malformed'],
  [{ target: 'remote', status: 'not-configured', ...host }, 'malformed'],
  [{ target: 'local', status: 'incompatible' }, 'malformed'],
  [{ target: null, status: 'missing' }, 'malformed'],
  [{ status: 'ok' }, 'malformed'],
  ['ok', 'malformed'],
])('boot outcome %j starts on %j', (injected, expected) => {
  // The status is read from the global, whereas the validation takes the value as an argument.
  // Both must judge the same outcome alike.
  writeHostGlobal('__MORVALEN_DESKTOP_BOOT_OUTCOME__', injected)
  const validation = validateDesktopBootOutcome(injected)
  expect(readDesktopBootOutcomeStatus()).toBe(validation.valid ? 'valid' : 'malformed')
  // An invalid outcome leaves `false` here, which the next line turns into 'malformed'.
  const screen = validation.valid && resolveDesktopBootScreen({ isDesktopShell: true, bootOutcome: validation.outcome })
  expect(screen || 'malformed').toEqual(expected)
})

test.each([
  ['local', 'https://anywhere.test', 'http://127.0.0.1:4780', true],
  ['x', 'http://localhost:4780', 'http://127.0.0.1:4780', true],
  ['x', 'http://localhost:4781', 'http://127.0.0.1:4780', false],
  ['x', 'http://127.0.0.1.evil.test:4780', 'http://127.0.0.1:4780', false],
  ['x', 'https://h.test:443', 'https://h.test', true],
])('key %s at %s with the local server at %s is the local one: %s', (runtimeKey, apiBaseUrl, localOrigin, expected) => {
  changeRuntimeState({ apiBaseUrl, runtimeKey })
  writeHostGlobal('__MORVALEN_LOCAL_ORIGIN__', localOrigin)
  // Without the desktop global the answer is no, even where key or address would match.
  expect(isDesktopLocalRuntime()).toBe(false)
  writeHostGlobal('__MORVALEN_DESKTOP__', {})
  expect(isDesktopLocalRuntime()).toBe(expected)
})

/**
 * The key is set too, because a bridge alone doesn't make the runtime a local one.
 */
function installBridge(bridge: Record<string, unknown>): void {
  changeRuntimeState({ runtimeKey: 'local' })
  writeHostGlobal('__MORVALEN_DESKTOP__', bridge)
}

// The shell may answer with a bare path or with an object, whose grant is passed along. An empty
// path and null both count as cancelled.
test.each([
  ['/a', { success: true, path: '/a' }],
  [
    { path: '/a', outsideFileGrant: 'g' },
    { success: true, path: '/a', outsideFileGrant: 'g' },
  ],
  [{ path: '' }, { success: false, error: 'File selection cancelled' }],
  [null, { success: false, error: 'File selection cancelled' }],
])('a file dialog that answers %j gives %j', async (answer, expected) => {
  installBridge({ openDialog: async () => answer })
  expect(await pickDesktopFile({ title: 'Choose' })).toEqual(expected)
})

test('an installed application without a name is left out, the others stay', async () => {
  // The icon 5 is no text and becomes null, and 'yes' is not `true`, so `hasCache` stays false.
  installBridge({ invoke: async () => ({ apps: [{ iconDataUrl: 'x' }, { name: 'Editor', iconDataUrl: 5 }, null], hasCache: 'yes' }) })
  const expected = { apps: [{ name: 'Editor', iconDataUrl: null }], success: true, hasCache: false, isCacheStale: false }
  expect(await getDesktopInstalledApps(['Editor'])).toEqual(expected)
})

test('an update reports its progress, fails as the shell does and stops listening either way', async () => {
  // Stopping to listen fails here on purpose: that error must not take the place of the one from
  // the update.
  const unlisten = vi.fn(() => Promise.reject(new Error('already gone')))
  // Filled in by `listen`. If the update were begun before listening, the events would go to this
  // empty function and nothing would be reported.
  let send = (_: { payload: unknown }) => {}
  installBridge({
    listen: async (_: string, handler: typeof send) => {
      send = handler
      return unlisten
    },
    invoke: async () => {
      send({ payload: { event: 'Started', data: { contentLength: 10 } } })
      // This event carries no total, so the 10 from the start has to be remembered for the report
      // of 4 out of 10.
      send({ payload: { event: 'Progress', data: { downloaded: 4 } } })
      send({ payload: 'nonsense' })
      // A bare text is thrown, not an Error, and its words must still reach the caller.
      throw 'disk full'
    },
  })
  const reported: unknown[] = []
  await expect(downloadAndInstallDesktopUpdate((progress) => reported.push(progress))).rejects.toThrow('disk full')
  expect(reported).toEqual([
    { downloaded: 0, total: 10 },
    { downloaded: 4, total: 10 },
  ])
  expect(unlisten).toHaveBeenCalledOnce()
})
