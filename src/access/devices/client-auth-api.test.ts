/*
 * Checks that times from the server are translated to the device's clock, with a stubbed `fetch`
 * in place of the server.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createPairingSession, listClients, listPairings } from './client-auth-api'

afterEach(() => vi.unstubAllGlobals())

test('a device whose clock is an hour ahead still sees how long a link holds, and who is connected', async () => {
  // The server's clock, an hour behind the device's. Untranslated, a link that holds for ten
  // minutes would seem to have ended 50 minutes ago.
  const now = Date.now() - 3_600_000
  const iso = (time: number) => new Date(time).toISOString()
  const expiresAt = iso(now + 600_000)
  const answers: Record<string, object> = {
    'GET candidates': { serverId: 'a', candidates: [{ type: 'lan', url: 'http://a' }] },
    'POST sessions': {
      pairing: { id: 'p', secret: 's', expiresAt, candidates: [] },
      server: { serverId: 'a', label: 'a' },
      connectUrl: 'morvalen:',
    },
    'GET sessions': { pending: [{ id: 'p', createdAt: iso(now), expiresAt }] },
    'GET clients': { clients: [{ id: 'c', label: 'Phone', createdAt: iso(now), lastUsedAt: iso(now) }] },
  }
  // Answers are found by method and last part of the path, and each carries the server's `now`,
  // from which the difference is worked out.
  vi.stubGlobal('fetch', async (address: string, { method }: RequestInit) =>
    Response.json({ ...answers[`${method} ${address.split('/').at(-1)}`], now }),
  )

  const created = await createPairingSession({})
  const { pending } = await listPairings()
  // Of the 600,000 ms, 10,000 are left for the test to run.
  for (const { expiresAt: end } of [created!.pairing, pending[0]!]) expect(Date.parse(end) - Date.now()).toBeGreaterThan(590_000)
  const [phone] = await listClients()
  expect(Date.now() - Date.parse(phone!.lastUsedAt!)).toBeLessThan(10_000)
})
