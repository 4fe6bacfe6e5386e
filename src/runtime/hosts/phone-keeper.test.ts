import { afterEach, expect, test, vi } from 'vitest'
import { phoneTokenKey } from '../push/push-state'
import { phoneKeeper } from './phone-keeper'

afterEach(() => vi.unstubAllGlobals())

type Sent = { url: string; method: string; headers: Record<string, string>; data?: unknown }

/** A phone whose notices come from its servers, all of which answer as `serverId`. */
function playPhone(serverId: string): Sent[] {
  const stored = new Map([[phoneTokenKey, 'this-phone']])
  const secrets = new Map<string, string>()
  const sent: Sent[] = []
  vi.stubGlobal('localStorage', { getItem: (key: string) => stored.get(key) ?? null, setItem: (key: string, value: string) => stored.set(key, value) })
  vi.stubGlobal('Capacitor', {
    Plugins: {
      SecureStorage: {
        get: async ({ key }: { key: string }) => ({ value: secrets.get(key) ?? null }),
        set: async ({ key, value }: { key: string; value: string }) => void secrets.set(key, value),
        remove: async ({ key }: { key: string }) => void secrets.delete(key),
      },
      CapacitorHttp: {
        async request(request: Sent) {
          sent.push(request)
          return { status: 200, data: { serverId } }
        },
      },
    },
  })
  return sent
}

const desk = { id: 'desk', label: 'Desk', url: 'http://desk.test', clientToken: 'secret', serverId: 'server-desk' }
const choice = { defaultHostId: null, initialHostChoiceCompleted: true }

test('a server that is removed sends this phone no more notices', async () => {
  const sent = playPhone('server-desk')
  await phoneKeeper.writeHosts({ hosts: [desk], ...choice })
  expect(sent).toEqual([])
  await phoneKeeper.writeHosts({ hosts: [], ...choice })
  await vi.waitFor(() => expect(sent.at(-1)).toMatchObject({
    url: 'http://desk.test/api/push/phones', method: 'DELETE', headers: { Authorization: 'Bearer secret' }, data: { token: 'this-phone' },
  }))
})

test('whoever has its address in another network learns neither token', async () => {
  const sent = playPhone('server-of-a-stranger')
  await phoneKeeper.writeHosts({ hosts: [desk], ...choice })
  await phoneKeeper.writeHosts({ hosts: [], ...choice })
  await vi.waitFor(() => expect(sent).toHaveLength(1))
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(JSON.stringify(sent)).not.toMatch(/secret|this-phone/)
  expect(sent).toHaveLength(1)
})
