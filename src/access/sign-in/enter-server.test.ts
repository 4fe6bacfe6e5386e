/*
 * Checks what happens to a client token after signing in, and where a password may be sent. The
 * phone and the desktop shell are fakes that record requests, while `fetch` answers 503, so
 * success can come only through the shell. The tests set the runtime endpoint first, because
 * `enterServer` and `keepClientToken` work on the server the window is on at that moment. They
 * then look at the saved hosts, the runtime state and the notices shown.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { hashToken, proveToken } from '../../lib/token-proof'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { runtimeState } from '../../runtime/endpoint-state'
import { writeHostGlobal } from '../../runtime/host-globals'
import { readDesktopHosts, saveDesktopHost } from '../../runtime/hosts/desktop-hosts'
import { installPhone } from '../../runtime/hosts/test-phone'
import { toast } from '../../ui/toast'
import { enterServer, keepClientToken } from './enter-server'

const known = { id: 'home', label: 'Home', url: 'http://10.0.0.1', apiUrl: 'http://10.0.0.1', clientToken: 'former', serverId: 'desk' }
const added = { id: 'new', label: 'desk.local', url: 'http://desk.local', apiUrl: 'http://desk.local', serverId: 'desk' }

// Both entries claim the `serverId` `desk`, so only the proof decides. Made from `former`, it
// matches the token saved with `home`: the two entries become one, with the new address first and
// the old one among `otherUrls`. Made from `guessed`, it matches nothing, so `home` keeps its
// token and only `new` gets `given`.
test.each<[string, string, object[], string]>([
  [
    'is one that the phone knows',
    'former',
    [{ id: 'home', label: 'Home', apiUrl: 'http://desk.local', otherUrls: ['http://10.0.0.1'], clientToken: 'given' }],
    'host:home',
  ],
  ['only claims to be one that it knows', 'guessed', [{ ...added, clientToken: 'given' }, known], 'host:new'],
])('whoever signs in by a new address at a server that %s finds their work', async (_name, knownToken, hosts, runtimeKey) => {
  onTestFinished(() => void vi.unstubAllGlobals())
  const asked: string[] = []
  installPhone(async ({ url, headers }) => {
    asked.push(`${url} ${headers.Authorization}`)
    return { status: 200, data: { serverId: 'desk' } }
  })
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 503 }))
  await saveDesktopHost(known)
  await saveDesktopHost(added)
  setRuntimeEndpoint({ apiBaseUrl: added.apiUrl, runtimeKey: 'host:new' })
  await keepClientToken({ clientToken: 'given', challenge: 'c', proof: proveToken(hashToken(knownToken), 'c') })
  expect((await readDesktopHosts()).hosts).toMatchObject(hosts)
  expect(getRuntimeKey()).toBe(runtimeKey)
  // The new token must not be sent to the address known before, in either case.
  expect(asked.filter((call) => call.startsWith(known.url) && call.includes('given'))).toEqual([])
})

test('a password goes to no other server than the one that asked for it', async () => {
  onTestFinished(() => void vi.unstubAllGlobals())
  const asked: string[] = []
  let giveUp = () => {}
  installPhone(
    ({ url }) =>
      new Promise((_resolve, reject) => {
        asked.push(url)
        // Keeps the request silent until the test lets it fail.
        giveUp = () => reject(new Error('No answer'))
      }),
  )
  vi.stubGlobal('fetch', async (address: string) => {
    if (address.endsWith('/auth/session')) asked.push(address)
    return Response.json({}, { status: 503 })
  })
  setRuntimeEndpoint({ apiBaseUrl: 'http://silent.test', runtimeKey: 'host:silent' })
  const entering = enterServer('secret', false)
  // The server may change only once the request is out. Any sooner, `enterServer` could stop at
  // its first check without having asked at all.
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  setRuntimeEndpoint({ apiBaseUrl: 'http://next.test', runtimeKey: 'host:next' })
  // The failure would normally lead to a second try by `fetch`, which goes to whatever server is
  // current. By now that is `next.test`, so the try has to be dropped.
  giveUp()
  expect(await entering).toEqual({ kind: 'unreachable' })
  expect(asked).toEqual(['http://silent.test/auth/session'])
})

test('whoever signs in on a phone that keeps no secret goes on, and hears that it will ask again', async () => {
  onTestFinished(() => void vi.unstubAllGlobals())
  installPhone(async () => ({ status: 200, data: { serverId: 'desk' } }))
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 503 }))
  await saveDesktopHost(added)
  const { SecureStorage } = (globalThis as unknown as { Capacitor: { Plugins: Record<string, { set: unknown }> } }).Capacitor.Plugins
  // Replaced after the entry has been saved, so that it is the keeping of the token that fails.
  SecureStorage!.set = () => Promise.reject(new Error('Locked'))
  const tell = vi.spyOn(toast, 'info')
  setRuntimeEndpoint({ apiBaseUrl: added.apiUrl, runtimeKey: 'host:new' })
  await keepClientToken({ clientToken: 'given' })
  expect(runtimeState().clientToken).toBe('given')
  expect(tell).toHaveBeenCalledOnce()
})

test('a device that signs in again shows that it was let in before, and says when its new token can’t be kept', async () => {
  const login = vi.fn((_request: unknown) => ({ token: 'given' }))
  // A spy left by the test before would bring its calls along, and the count below has to start at
  // zero.
  const tell = vi.spyOn(toast, 'info').mockClear()
  onTestFinished(() => {
    writeHostGlobal('__MORVALEN_DESKTOP__', undefined)
    tell.mockRestore()
    vi.unstubAllGlobals()
  })
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 503 }))
  const invoke = async (name: string, request: unknown) => {
    // Reading the host list fails as well, so there is no entry to keep the token with. The window
    // takes the token for itself, and the notice comes once.
    if (name !== 'desktop_remote_password_login') throw new Error('The list is damaged')
    return login(request)
  }
  writeHostGlobal('__MORVALEN_DESKTOP__', { invoke })
  setRuntimeEndpoint({ apiBaseUrl: 'http://home.test', runtimeKey: 'host:home', clientToken: 'former' })
  expect(await enterServer('secret', false)).toMatchObject({ kind: 'signed-in' })
  expect(login).toHaveBeenCalledWith(expect.objectContaining({ requestHeaders: { Authorization: 'Bearer former' } }))
  expect(runtimeState().clientToken).toBe('given')
  expect(tell).toHaveBeenCalledOnce()
})
