/*
 * Plays a phone to phoneKeeper and to the modules that build on it: how servers and their tokens
 * are kept, how the window connects at the start, and how removed servers are told to send no more
 * notices. The handler given to installPhone decides what each address answers. Telling a removed
 * server goes on after writeHosts has resolved, so tests wait for the request or call endNotices,
 * whose runs take turns.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { getRuntimeKey, setRuntimeEndpoint } from '../endpoint'
import { runtimeState } from '../endpoint-state'
import { connectToLastServer } from './connect-to-last-server'
import { readDesktopHosts, removeDesktopHost, saveDesktopHost, updateDesktopHost } from './desktop-hosts'
import { findOldest } from './host-addresses'
import { withLocalInstance } from './instances'
import { endNotices } from './phone-farewells'
import { lastServerKey, noteLastServer, phoneKeeper } from './phone-keeper'
import { installPhone, type SentByPhone } from './test-phone'

afterEach(() => vi.unstubAllGlobals())

/** A phone whose servers all answer as `serverId`. */
function playPhone(serverId: string, isAway = () => false): SentByPhone[] {
  const sent: SentByPhone[] = []
  installPhone(async (request) => {
    // Throws before the request is noted, so the list holds only requests that were answered.
    if (isAway()) throw new Error('No answer')
    sent.push(request)
    // sayFarewell takes nothing but 204 for done; the probe before it needs a 2xx and the server's
    // id.
    return { status: request.method === 'DELETE' ? 204 : 200, data: { serverId } }
  })
  return sent
}

/** Answers how to unlock it. `only`: one secret alone can't be read, written or removed. */
function lockPhone(only?: string): () => void {
  type Method = (args: { key: string }) => Promise<unknown>
  const { SecureStorage } = (globalThis as unknown as { Capacitor: { Plugins: Record<string, Record<string, Method>> } }).Capacitor.Plugins
  // The copy keeps the working methods, both for calls with other keys and for unlocking.
  const methods = { ...SecureStorage }
  for (const [name, method] of Object.entries(methods)) {
    SecureStorage![name] = async (args) => {
      if (only === undefined || args.key === only) throw new Error('Locked')
      return method(args)
    }
  }
  return () => void Object.assign(SecureStorage!, methods)
}

/**
 * The server id matters: endNotices drops farewells to servers without one, as it couldn't tell
 * who answers.
 */
const desk = { id: 'desk', label: 'Desk', url: 'http://desk.test', clientToken: 'secret', serverId: 'server-desk' }
const choice = { defaultHostId: null, initialHostChoiceCompleted: true }

test('a server that is removed sends this phone no more notices', async () => {
  const sent = playPhone('server-desk')
  await phoneKeeper.writeHosts({ hosts: [desk], ...choice })
  // Adding a server only touches storage; requests start when one leaves the list.
  expect(sent).toEqual([])
  await phoneKeeper.writeHosts({ hosts: [], ...choice })
  await vi.waitFor(() =>
    expect(sent.at(-1)).toMatchObject({
      url: 'http://desk.test/api/push/phones',
      method: 'DELETE',
      headers: { Authorization: 'Bearer secret' },
      data: { token: 'this-phone' },
    }),
  )
})

test('a removed server hears of it by any of its addresses', async () => {
  const sent: SentByPhone[] = []
  installPhone(async (request) => {
    // The first address fails its probe, and Promise.any goes on with the other one.
    if (request.url.startsWith(desk.url)) throw new Error('No answer')
    sent.push(request)
    return { status: request.method === 'DELETE' ? 204 : 200, data: { serverId: 'server-desk' } }
  })
  await phoneKeeper.writeHosts({ hosts: [{ ...desk, otherUrls: ['http://outside.test'] }], ...choice })
  await phoneKeeper.writeHosts({ hosts: [], ...choice })
  await vi.waitFor(() => expect(sent.at(-1)).toMatchObject({ url: 'http://outside.test/api/push/phones', method: 'DELETE' }))
})

test('whoever has its address in another network learns neither token', async () => {
  const sent = playPhone('server-of-a-stranger')
  await phoneKeeper.writeHosts({ hosts: [desk], ...choice })
  await phoneKeeper.writeHosts({ hosts: [], ...choice })
  // The probe sends /health without any token, finds another id and ends as "wrong-service",
  // before /auth/session would carry the client token.
  await vi.waitFor(() => expect(sent).toHaveLength(1))
  await endNotices()
  expect(JSON.stringify(sent)).not.toMatch(/secret|this-phone/)
  expect(sent.every(({ url }) => url.endsWith('/health'))).toBe(true)
})

test('one that is away when it is removed hears of it once it is back, unless the user came back to it', async () => {
  let isAway = true
  const sent = playPhone('server-desk', () => isAway)
  const told = () => sent.filter(({ method }) => method === 'DELETE').length
  await phoneKeeper.writeHosts({ hosts: [desk], ...choice })
  await phoneKeeper.writeHosts({ hosts: [], ...choice })
  // Waits for the run that writeHosts has started. It fails, and the farewell stays stored for the
  // next one.
  await endNotices()
  isAway = false
  await endNotices()
  expect(told()).toBe(1)
  // The 204 has taken the farewell off the stored list, so this run finds nothing to tell.
  await endNotices()
  expect(told()).toBe(1)

  isAway = true
  await phoneKeeper.writeHosts({ hosts: [desk], ...choice })
  await phoneKeeper.writeHosts({ hosts: [], ...choice })
  await endNotices()
  // Another entry id, but the same server id: the farewell counts as over without a DELETE, and
  // the count stays at 1.
  await phoneKeeper.writeHosts({ hosts: [{ ...desk, id: 'again' }], ...choice })
  isAway = false
  await endNotices()
  expect(told()).toBe(1)
})

test('servers that the phone names late do not move a window that somebody has taken elsewhere meanwhile', async () => {
  playPhone('server-desk')
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 503 }))
  await phoneKeeper.writeHosts({ hosts: [desk], ...choice })
  localStorage.setItem(lastServerKey, 'desk')
  const started = connectToLastServer()
  // Not awaited above, so the window moves while the start is still under way.
  setRuntimeEndpoint({ apiBaseUrl: 'http://attic.test', runtimeKey: 'host:attic' })
  await started
  expect(getRuntimeKey()).toBe('host:attic')
  // The endpoint outlives a test, and unstubAllGlobals doesn't reset it.
  setRuntimeEndpoint({ apiBaseUrl: '', runtimeKey: 'disconnected' })
})

test('whoever unlocks a phone that has begun by itself is signed in', async () => {
  playPhone('server-desk')
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 503 }))
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  await phoneKeeper.writeHosts({ hosts: [desk], ...choice })
  localStorage.setItem(lastServerKey, 'desk')
  const unlock = lockPhone()
  await connectToLastServer()
  expect(getRuntimeKey()).toBe('host:desk')
  // Still locked: the host is read without its token, and takeTokenLater must go on listening
  // instead of stopping here.
  page.dispatchEvent(new Event('online'))
  unlock()
  page.dispatchEvent(new Event('morvalen:system-resume'))
  await vi.waitFor(() => expect(runtimeState().clientToken).toBe('secret'))
})

test('the server that was used last is shown first, and the oldest of those that claim to be the same one stays the oldest', async () => {
  playPhone('server-desk')
  for (const id of ['desk', 'open', 'claimed']) await saveDesktopHost({ ...desk, id })
  for (const id of ['claimed', 'desk', 'claimed']) {
    noteLastServer(id)
    const { hosts } = await readDesktopHosts()
    expect(withLocalInstance(hosts, '')[0]).toMatchObject({ id, clientToken: 'secret' })
    expect(findOldest(hosts)?.id).toBe('desk')
    // usedAt counts whole milliseconds. Two rounds within the same one would leave no order
    // between the servers.
    await new Promise((resolve) => setTimeout(resolve, 2))
  }
})

test('one token that the phone keeps to itself is neither lost nor in the way of other servers', async () => {
  playPhone('server-desk')
  const study = { ...desk, id: 'study' }
  await phoneKeeper.writeHosts({ hosts: [desk, study], ...choice })
  // From here desk is read without its token. Each change below writes the whole list again, and
  // keepToken must skip desk instead of failing or wiping what is stored; the tokens of study and
  // attic are still written. After unlocking, desk has "secret" again, next to its new label.
  const unlock = lockPhone('token.desk')
  await updateDesktopHost('desk', { label: 'Den' })
  await updateDesktopHost('study', { clientToken: 'newer' })
  await removeDesktopHost('study')
  await saveDesktopHost({ ...desk, id: 'attic' })
  unlock()
  expect((await readDesktopHosts()).hosts).toMatchObject([
    { id: 'attic', clientToken: 'secret' },
    { id: 'desk', label: 'Den', clientToken: 'secret' },
  ])
})
