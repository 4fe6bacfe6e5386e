/*
 * Checks how the window moves between servers, with the desktop shell replaced by fakes that
 * answer `invoke` by command name. Before each test the window is put on the runtime key `local`,
 * and most tests then compare the outcome of a choice with the runtime key that is left. They
 * cover choices that overtake or cancel each other, a connection over SSH, a restart into the
 * local server, and the return to the server of a session. The choice counter in `switch-server`
 * is module state that is shared between the tests, so they rely on comparisons with it and not on
 * its value.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { getApiBaseUrl, getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { writeHostGlobal } from '../../runtime/host-globals'
import { readDesktopHosts } from '../../runtime/hosts/desktop-hosts'
import { connectDirectly } from '../../runtime/hosts/host-routes'
import { installDesktopShell } from '../../runtime/hosts/test-desktop-shell'
import { noteAttention } from '../../sessions/attention'
import { returnToServer } from './return-to-server'
import { cancelSwitch, switchToServer } from './switch-server'

/** By address: lets the server there answer. */
const answers = new Map<string, () => void>()

beforeEach(() => {
  vi.stubGlobal('fetch', async () => Response.json({ token: 'token', expiresAt: Date.now() + 3_600_000 }))
  writeHostGlobal('__MORVALEN_DESKTOP__', {
    // The probe stays open until a test calls the function stored under its address, which lets
    // the tests decide the order of the answers.
    invoke: (_name: string, { url }: { url: string }) =>
      new Promise((resolve) => answers.set(url, () => resolve({ status: 'ok', latencyMs: 1 }))),
  })
  setRuntimeEndpoint({ apiBaseUrl: 'http://here.test', runtimeKey: 'local' })
})

afterEach(() => {
  writeHostGlobal('__MORVALEN_DESKTOP__', undefined)
  vi.unstubAllGlobals()
})

/**
 * Starts a switch without waiting for it. `answer` looks its address up only when it is called,
 * and throws if no probe has been sent there by then.
 */
const choose = (id: string) => {
  const answer = switchToServer({ id, label: id, url: `http://${id}.test` }, { isSsh: false, onSshStatus() {} })
  return { answer: () => answers.get(`http://${id}.test`)!(), outcome: answer.then(({ kind }) => kind) }
}

test('of two choices the newer one counts, whichever server answers first', async () => {
  const [first, second] = [choose('slow'), choose('quick')]
  second.answer()
  expect([await second.outcome, getRuntimeKey()]).toEqual(['switched', 'host:quick'])
  // The older probe succeeds too, but its number is no longer the newest, so `connect` gives up
  // after the wait and leaves `host:quick` in place.
  first.answer()
  expect([await first.outcome, getRuntimeKey()]).toEqual(['cancelled', 'host:quick'])
})

test('a choice that was taken back does not happen later', async () => {
  const choice = choose('late')
  // Nothing else is chosen here: raising the counter is enough to make the pending choice an old
  // one.
  cancelSwitch()
  choice.answer()
  expect([await choice.outcome, getRuntimeKey()]).toEqual(['cancelled', 'local'])
})

test('whoever chooses a server that was saved in the place of the window’s own goes there under an id of its own', async () => {
  const home = { id: 'home', label: 'Home', url: 'http://home.test', serverId: 'home' }
  connectDirectly(home)
  // The saved entry has the id of the window's server but another `serverId`. Kept under `home`,
  // it would pass for the server the window is on already, and the switch would end without
  // moving. It has to be saved under a new id first, and the default has to follow that id.
  const shell = installDesktopShell({ hosts: [{ ...home, serverId: 'other', url: 'http://other.test' }], defaultHostId: 'home' })
  vi.stubGlobal('fetch', async () => Response.json({ serverId: 'other' }))
  const { hosts } = await readDesktopHosts()
  expect(await switchToServer(hosts[0]!, { isSsh: false, onSshStatus() {} })).toEqual({ kind: 'switched' })
  const { defaultHostId } = shell.config
  expect(shell.config.hosts).toMatchObject([{ id: defaultHostId, serverId: 'other' }])
  expect(defaultHostId).not.toBe('home')
  expect([getRuntimeKey(), getApiBaseUrl()]).toEqual([`host:${defaultHostId}`, 'http://other.test'])
})

test('a machine that is called off and chosen again at once is reached over SSH', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const attic = { id: 'attic', label: 'Attic', url: 'http://attic.test' }
  // Null means not connected; otherwise the time at which the connection was begun.
  let connectedAt: number | null = null
  writeHostGlobal('__MORVALEN_DESKTOP__', {
    invoke: async (name: string) => {
      // A second connect keeps the first start time, so it joins the connection that is under way
      // instead of beginning the three seconds again.
      if (name === 'desktop_ssh_connect') connectedAt ??= Date.now()
      if (name === 'desktop_ssh_disconnect') connectedAt = null
      if (name === 'desktop_ssh_status') {
        const phase = connectedAt === null ? 'idle' : Date.now() - connectedAt > 3000 ? 'ready' : 'master_connecting'
        return { statuses: [{ id: 'attic', phase }] }
      }
      return name === 'desktop_hosts_get' ? { hosts: [attic] } : { status: 'ok', latencyMs: 1 }
    },
  })
  const choose = () => switchToServer(attic, { isSsh: true, onSshStatus() {} }).then(({ kind }) => kind)
  const first = choose()
  await vi.advanceTimersByTimeAsync(500)
  // At 500 ms the phase is still `master_connecting`. The same machine is chosen again before the
  // first choice notices that it was called off, so that one must not disconnect on its way out:
  // `connectedAt` would go back to null under the second choice.
  cancelSwitch()
  const second = choose()
  await vi.advanceTimersByTimeAsync(10_000)
  expect([await first, await second, getRuntimeKey()]).toEqual(['cancelled', 'switched', 'host:attic'])
})

test.each([
  [true, 'switched'],
  [false, 'unusable'],
])('a server of this computer that is stopped is started with the application (it restarts: %s)', async (started, expected) => {
  setRuntimeEndpoint({ apiBaseUrl: 'http://home.test', runtimeKey: 'host:home' })
  const saved = vi.fn()
  writeHostGlobal('__MORVALEN_DESKTOP__', {
    invoke: async (name: string, args: object) => {
      if (name === 'desktop_hosts_set') saved(args)
      // Everything but the list gets null, so `desktop_return_to_local` does not report a return
      // and the restart decides the outcome.
      if (name === 'desktop_restart_to_default_host') return { started }
      return name === 'desktop_hosts_get' ? { hosts: [], defaultHostId: 'home' } : null
    },
  })
  const { kind } = await switchToServer({ id: 'local', label: 'Local', url: 'http://here.test' }, { isSsh: false, onSshStatus() {} })
  // The key stays `host:home` in both cases, because this path restarts the application instead of
  // pointing the window elsewhere. The new default is saved even where the restart fails.
  expect([kind, getRuntimeKey()]).toEqual([expected, 'host:home'])
  expect(saved).toHaveBeenCalledWith(expect.objectContaining({ defaultHostId: 'local' }))
})

// Both the id and the bare address lead to the one saved entry, `home`. `sold` is in no list, so
// the answer is false and the window stays on `local`.
test.each([
  ['host:home', true, 'host:home'],
  // A window that was opened for an address alone.
  ['url:http://home.test', true, 'host:home'],
  ['host:sold', false, 'local'],
])('whoever opens a session that %s has is led there', async (runtimeKey, isThere, expected) => {
  writeHostGlobal('__MORVALEN_DESKTOP__', {
    invoke: async (name: string) => {
      return name === 'desktop_hosts_get'
        ? { hosts: [{ id: 'home', label: 'Home', url: 'http://home.test' }], localOrigin: 'http://here.test' }
        : { status: 'ok', latencyMs: 1 }
    },
  })
  expect([await returnToServer(runtimeKey, noteAttention(), () => {}), getRuntimeKey()]).toEqual([isThere, expected])
})

test('whoever goes on writing while the way to another server is looked for stays, and can still go there', async () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  const shell = installDesktopShell({ hosts: [{ id: 'home', label: 'Home', url: 'http://home.test' }], defaultHostId: 'local' })
  onTestFinished(() => shell.remove())
  vi.stubGlobal('fetch', async () => {
    // The input event is sent from within the request, so it falls after the search has begun and
    // before the window could move.
    page.dispatchEvent(new Event('input'))
    return Response.json({ serverId: 'home' })
  })
  expect([await returnToServer('host:home', noteAttention(), () => {}), getRuntimeKey()]).toEqual([false, 'local'])
})
