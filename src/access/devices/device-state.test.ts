/*
 * Runs describeDevice over a table in which each case is a change laid over one base device, and
 * compares the text key and the connected flag. The clock is fixed, so 89 and 91 seconds fall
 * exactly on either side of the limit.
 */
import { expect, test } from 'vitest'
import type { Client } from '../../contract/devices'
import { describeDevice } from './device-state'

const now = Date.parse('2026-03-05T12:00:00Z')
/**
 * Gives the ISO form that the client's dates have: ago(60) is 11:59:00 UTC on the same day.
 */
const ago = (seconds: number) => new Date(now - seconds * 1000).toISOString()
const device: Client = { id: 'a', label: 'Phone', createdAt: ago(9_999) }

test.each<[string, Partial<Client>, string, boolean]>([
  ['used a moment ago', { lastUsedAt: ago(89) }, 'state.connectedDirect', true],
  ['used through the relay', { lastUsedAt: ago(10), lastTransport: 'relay' }, 'state.connectedRelay', true],
  ['silent for too long', { lastUsedAt: ago(91), lastTransport: 'relay' }, 'lastUsed', false],
  ['never used', {}, 'neverUsed', false],
  ["the desktop's own", { clientKind: 'desktop-local', lastUsedAt: ago(900), lastTransport: 'relay' }, 'state.connectedDirect', true],
  ['removed while it was in use', { lastUsedAt: ago(1), revokedAt: ago(0) }, 'state.revoked', false],
])('a device %s', (_, change, text, isConnected) => {
  // String serves as the formatter; the parameters of the text are not compared.
  const state = describeDevice({ ...device, ...change }, now, String)
  expect([state.text[0], state.isConnected]).toEqual([`settings.remoteInstances.clientAuth.${text}`, isConnected])
})
