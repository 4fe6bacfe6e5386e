/*
 * Checks that learnNewIdentity stores the server's new id and goes on looking until a relay
 * candidate is there.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { setRuntimeEndpoint } from '../endpoint'
import { learnNewIdentity } from './learn-server-ids'
import { installDesktopShell } from './test-desktop-shell'

const relay = { relayUrl: 'wss://relay.test', serverId: 'former', hostEncPubJwk: { kty: 'EC', crv: 'P-256', x: 'x', y: 'y' } }

afterEach(() => vi.unstubAllGlobals())

test('a server with a new identity keeps its way through the relay, where it comes a moment later', async () => {
  const shell = installDesktopShell({ hosts: [{ id: 'a', label: 'Desk', url: 'http://10.0.0.1', relay }], defaultHostId: 'a' })
  const next = { ...relay, serverId: 'next' }
  let asked = 0
  // The first two answers name no relay, so the loop pauses 500 ms twice and finds it on the third
  // look. Ending after one answer would leave the host without its relay.
  vi.stubGlobal('fetch', async () => Response.json({ serverId: 'next', candidates: (asked += 1) > 2 ? [{ type: 'relay', ...next }] : [] }))
  setRuntimeEndpoint({ apiBaseUrl: 'http://10.0.0.1', runtimeKey: 'host:a' })
  await learnNewIdentity()
  expect(shell.config.hosts).toMatchObject([{ serverId: 'next', relay: next }])
  shell.remove()
})
