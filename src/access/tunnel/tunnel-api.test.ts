import { afterEach, expect, test, vi } from 'vitest'
import { changeTunnelPresets, type TunnelPreset } from './tunnel-api'

// Takes back the replaced globals, so they do not leak into later tests.
afterEach(() => vi.unstubAllGlobals())

test('of two host names that are removed quickly none comes back', async () => {
  const preset = (id: string) => ({ id, name: id, hostname: `${id}.example.com` })
  let presets: TunnelPreset[] = ['a', 'b', 'c'].map(preset)
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
  vi.stubGlobal('fetch', async (address: string, { method, body }: RequestInit) => {
    if (method === 'PUT') presets = JSON.parse(String(body)).managedRemoteTunnelPresets
    if (!address.includes('/tunnel/status')) return Response.json({ managedRemoteTunnelPresets: presets })
    return Response.json({
      active: false,
      localPort: 1,
      activeSessions: [],
      managedRemoteTunnelTokenPresetIds: [],
      managedRemoteTunnelPresets: presets,
      ttlConfig: { bootstrapTtlMs: null, sessionTtlMs: 1 },
      enterpriseMode: false,
    })
  })
  // Neither change waits for the other here. If both read the full list first, removing b would
  // save a and c, and a would be back.
  await Promise.all(['a', 'b'].map((removed) => changeTunnelPresets((held) => held.filter(({ id }) => id !== removed))))
  expect(presets).toEqual([preset('c')])
})
