/*
 * Follows a window while the saved list or the answers at an address change, and checks which
 * entry it still counts as its own. The list is edited directly in `shell.config.hosts`, and
 * `fetch` answers from `answers`. Each test begins with the key `local`, so its first connection
 * is a new one, not a change of way.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getApiBaseUrl, getRuntimeKey, setRuntimeEndpoint } from '../endpoint'
import { findCurrentHost, findWorkingHost, isCurrentHost } from './current-host'
import type { DesktopHost } from './desktop-hosts'
import { connectDirectly } from './host-routes'
import { installDesktopShell } from './test-desktop-shell'

/** By address: the id of the server that answers there. */
let answers: Record<string, string>
let shell: ReturnType<typeof installDesktopShell>

beforeEach(() => {
  answers = {}
  // Looked up by origin, so a path makes no difference. An address without an entry fails as it
  // does without a network.
  vi.stubGlobal('fetch', async (address: string) => {
    const serverId = answers[new URL(address).origin]
    return serverId ? Response.json({ serverId }) : Promise.reject(new TypeError('Failed to fetch'))
  })
  shell = installDesktopShell()
  // The endpoint outlives a test: with `host:home` left over, `take` could refuse the next `home`
  // as another server.
  setRuntimeEndpoint({ apiBaseUrl: 'http://here.test', runtimeKey: 'local' })
})

afterEach(() => {
  shell.remove()
  vi.unstubAllGlobals()
})

const home: DesktopHost = { id: 'home', label: 'Home', url: 'http://10.0.0.1', serverId: 'desk' }

test.each<[string, DesktopHost, Partial<DesktopHost>, boolean]>([
  ['the same server at another address', home, { serverId: 'desk' }, true],
  ['another server', home, { serverId: 'attic' }, false],
  ['the server with its new identity', home, { serverId: 'new', formerServerId: 'desk' }, true],
  ['a server that has only now said who it is', { ...home, serverId: undefined }, { serverId: 'desk' }, true],
  ['a machine behind SSH on another port', { ...home, serverId: undefined, sshForwarded: true }, { sshForwarded: true }, true],
])('when the list has %s in the place of the window’s own, the window goes along or stays', async (_name, before, change, goesAlong) => {
  connectDirectly(before)
  const now = { ...before, ...change, url: 'http://10.0.0.2' }
  shell.config.hosts = [now]
  expect(await findCurrentHost()).toEqual(goesAlong ? now : null)
  expect((await findWorkingHost())?.url).toBe(goesAlong ? now.url : before.url)
  connectDirectly(now)
  expect([getRuntimeKey(), getApiBaseUrl()]).toEqual(['host:home', goesAlong ? now.url : before.url])
})

test('of two servers that are saved with one address a window is with the one that answers there, wherever it is carried', async () => {
  const office = { ...home, id: 'office', label: 'Office', serverId: 'office' }
  shell.config.hosts = [home, office]
  answers[home.url] = 'office'
  setRuntimeEndpoint({ apiBaseUrl: home.url })
  expect(await findCurrentHost()).toEqual(office)
  // The first finding holds: a later answer at the same address does not move the window to Home.
  answers[home.url] = 'desk'
  expect([await findCurrentHost(), isCurrentHost(home)]).toEqual([office, false])
})

test('a window that was opened for a port is not with the machine that another port of this computer leads to by now', async () => {
  const attic: DesktopHost = { id: 'attic', label: 'Attic', url: 'http://localhost:4001', sshForwarded: true }
  shell.config.hosts = [attic]
  // Set without `sshForwarded`, so an equal address alone does not make the saved machine the
  // window's own.
  setRuntimeEndpoint({ apiBaseUrl: attic.url })
  expect(await findCurrentHost()).toBeNull()
})
