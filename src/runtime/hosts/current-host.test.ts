/*
 * Checks that findWorkingHost still finds the window's server after it has left the shell's list,
 * from the copy that noteCurrentHost keeps in sessionStorage.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { installDesktopShell } from './test-desktop-shell'

const relay = { relayUrl: 'wss://relay.test', serverId: 'desk', hostEncPubJwk: { kty: 'EC', crv: 'P-256', x: 'x', y: 'y' } }
const host = { id: 'a', label: 'Desk', url: 'http://10.0.0.1', apiUrl: 'http://10.0.0.1', clientToken: 'secret', relay }

afterEach(() => vi.unstubAllGlobals())

/** Whatever the page remembers by itself is gone. */
async function load(runtimeKey: string) {
  // Drops the `last` of current-host; endpoint-state is imported only after this, so that both
  // share one fresh instance.
  vi.resetModules()
  const { changeRuntimeState } = await import('../endpoint-state')
  changeRuntimeState({ apiBaseUrl: host.url, runtimeKey, clientToken: host.clientToken })
  return import('./current-host')
}

test('a window knows after a reload, too, who its server is that somebody has deleted from the list', async () => {
  const kept = new Map<string, string>()
  const sessionStorage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  }
  vi.stubGlobal('window', { sessionStorage })
  const shell = installDesktopShell({ hosts: [host], defaultHostId: 'a' })
  expect(await (await load('host:a')).findWorkingHost()).toEqual(host)
  shell.config.hosts = []
  // The list is empty, so the entry comes from sessionStorage and its token from the runtime
  // state.
  expect(await (await load('host:a')).findWorkingHost()).toMatchObject(host)
  // The stored copy carries the key host:a, so recallHost turns it down.
  expect(await (await load('host:b')).findWorkingHost()).toBeNull()
  expect(JSON.stringify([...kept])).not.toContain(host.clientToken)
  shell.remove()
})
