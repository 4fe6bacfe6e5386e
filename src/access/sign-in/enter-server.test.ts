import { expect, onTestFinished, test, vi } from 'vitest'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { readDesktopHosts, saveDesktopHost } from '../../runtime/hosts/desktop-hosts'
import { installPhone } from '../../runtime/hosts/test-phone'
import { keepClientToken } from './enter-server'

const known = { id: 'home', label: 'Home', url: 'http://10.0.0.1', apiUrl: 'http://10.0.0.1', clientToken: 'former', serverId: 'desk' }
const added = { id: 'new', label: 'desk.local', url: 'http://desk.local', apiUrl: 'http://desk.local', serverId: 'desk' }

test.each<[string, string, object[], string]>([
  ['is one that the phone knows', 'given', [{ id: 'home', label: 'Home', apiUrl: 'http://desk.local', otherUrls: ['http://10.0.0.1'], clientToken: 'given' }], 'host:home'],
  ['only claims to be one that it knows', 'another', [{ ...added, clientToken: 'given' }, known], 'host:new'],
])('whoever signs in by a new address at a server that %s finds their work', async (_name, taken, hosts, runtimeKey) => {
  onTestFinished(() => void vi.unstubAllGlobals())
  installPhone(async ({ headers }) => ({ status: !headers.Authorization || headers.Authorization === `Bearer ${taken}` ? 200 : 401, data: { serverId: 'desk' } }))
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 503 }))
  await saveDesktopHost(known)
  await saveDesktopHost(added)
  setRuntimeEndpoint({ apiBaseUrl: added.apiUrl, runtimeKey: 'host:new' })
  await keepClientToken('given')
  expect((await readDesktopHosts()).hosts).toMatchObject(hosts)
  expect(getRuntimeKey()).toBe(runtimeKey)
})
