/*
 * Checks isServerOnThisDevice against a table of windows. Each row gives the page's address, the
 * runtime state and the host globals; the test puts all three in place and then compares the
 * answer. These are shared by the whole module or process, so afterEach takes them back before the
 * next row runs.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { changeRuntimeState, type RuntimeState } from './endpoint-state'
import { type HostGlobal, writeHostGlobal } from './host-globals'
import { isServerOnThisDevice } from './server-place'
import type { RelayTunnel } from './transport'

/**
 * Names of the globals that the running row wrote. The splice(0) below empties the list while
 * handing over its contents, so no name is carried into the next row.
 */
const set: HostGlobal[] = []
afterEach(() => {
  for (const name of set.splice(0)) writeHostGlobal(name, undefined)
  changeRuntimeState({ apiBaseUrl: '', runtimeKey: '', sshForwarded: false, relayTunnel: null })
  vi.unstubAllGlobals()
})

/**
 * An empty object will do: only whether there is a tunnel is asked, nothing is called on it.
 */
const relayTunnel = {} as RelayTunnel
const local = 'http://127.0.0.1:4780'
const phone = { isNativePlatform: () => true }

test.each<[string, page: string, state: Partial<RuntimeState>, globals: Partial<Record<HostGlobal, unknown>>, boolean]>([
  ['a page of this machine', 'http://localhost:4780', {}, {}, true],
  ['a page of another machine', 'http://192.168.1.7:4780', {}, {}, false],
  ['a page of this machine that works elsewhere', 'http://localhost:4780', { apiBaseUrl: 'https://home.test' }, {}, false],
  ['a page of this machine behind the relay', 'http://localhost:4780', { relayTunnel }, {}, false],
  ['a port that ssh forwards', 'http://localhost:4780', { apiBaseUrl: 'http://127.0.0.1:9000', sshForwarded: true }, {}, false],
  ['the desktop’s own server', 'morvalen-ui://app', { apiBaseUrl: 'http://localhost:4780' }, { __MORVALEN_LOCAL_ORIGIN__: local }, true],
  ['another port beside it', 'morvalen-ui://app', { apiBaseUrl: 'http://localhost:9000' }, { __MORVALEN_LOCAL_ORIGIN__: local }, false],
  [
    'the desktop without a server of its own',
    'morvalen-ui://app',
    { apiBaseUrl: 'http://localhost:9000' },
    { __MORVALEN_DESKTOP__: {} },
    false,
  ],
  [
    'the desktop’s page behind the relay',
    local,
    { apiBaseUrl: local, runtimeKey: 'host:a', relayTunnel },
    { __MORVALEN_LOCAL_ORIGIN__: local },
    false,
  ],
  ['a phone, whose page has a name of its own', 'https://localhost', {}, { Capacitor: phone }, false],
])('%s', (_name, page, state, globals, expected) => {
  // Rows without an apiBaseUrl are judged by this address.
  vi.stubGlobal('location', new URL(page))
  for (const [name, value] of Object.entries(globals) as [HostGlobal, unknown][]) {
    set.push(name)
    writeHostGlobal(name, value)
  }
  changeRuntimeState(state)
  expect(isServerOnThisDevice()).toBe(expected)
})
