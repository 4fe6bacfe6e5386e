/*
 * Drives the pairing and route code of the client against two real servers, home and a stranger,
 * which run in this process with data in a temporary folder. Desktop shell and phone are replaced
 * by test doubles, and startNetwork puts a movable address before a server and records what is
 * said there. A test usually saves a host, sets the endpoint, begins keepRoute and then changes
 * the network under it. The servers, the endpoint and the ways added to home.services.reach
 * outlive a single test, so each one sets its own endpoint where it needs one and stops its keeper
 * at the end.
 */
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { readEnvironment } from '../../../server/environment'
import { type RunningServer, startServer } from '../../../server/start'
import { pairingCreated } from '../../contract/devices'
import { getApiBaseUrl, getRelayTunnel, getRuntimeKey, onRuntimeEndpointChanged, setRuntimeEndpoint } from '../endpoint'
import { runtimeFetch } from '../request'
import { reportRouteTrouble } from '../route-trouble'
import { ensureRealtimeAuthToken } from '../url-token'
import { parseConnectLink } from './connect-link'
import { type DesktopHost, readDesktopHosts, saveDesktopHost } from './desktop-hosts'
import { keepRoute } from './keep-route'
import { phoneKeeper } from './phone-keeper'
import { probeHostRoute } from './probes'
import { reconnectRelayHost } from './reconnect-relay-host'
import { describePairedHost, redeemInvitation } from './redeem-pairing'
import { desktopDevice } from './this-device'
import { installDesktopShell } from './test-desktop-shell'
import { installPhone } from './test-phone'

// A notebook is paired at home, taken along, and comes back.

const log = { info() {}, warn() {} }
let folder: string
let home: RunningServer
let stranger: RunningServer

beforeAll(async () => {
  vi.stubGlobal('WebSocket', WebSocket)
  folder = await mkdtemp(join(tmpdir(), 'morvalen-journey-'))
  // Port 0 lets the system choose a free port, and a folder for each name keeps the data of the
  // two servers apart. What is in `more` comes last and wins.
  const start = (name: string, more = {}) =>
    startServer(readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(folder, name), OPENCODE_URL: 'http://127.0.0.1:9', ...more }), log)
  home = await start('home', { MORVALEN_RELAY_SERVICE: 'on' })
  stranger = await start('stranger')
  // The address is known only after the start, since the system has chosen the port. This way
  // stays for all tests.
  home.services.reach.add(() => [{ type: 'lan', url: home.address }])
  // An invitation made before the relay route is there could lack the way that the first tests
  // need.
  await vi.waitFor(() => expect(home.services.relay.routes()).toHaveLength(1))
})
afterAll(async () => {
  getRelayTunnel()?.close()
  await Promise.all([home.close(), stranger.close()])
  // The folder goes after both servers have closed, and is tried again while a file in it is still
  // busy.
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  vi.unstubAllGlobals()
})

async function invite(body: object = {}): Promise<string> {
  const answer = await fetch(`${home.address}/api/client-auth/pairing/sessions`, { method: 'POST', body: JSON.stringify(body) })
  return pairingCreated.parse(await answer.json()).connectUrl
}

/**
 * Goes the whole way from link to host entry, but saves nothing: that is up to the test. With an
 * empty list of known hosts the entry gets a new id. A failure throws its kind, for example
 * "unreachable".
 */
async function pair(link: string): Promise<DesktopHost> {
  const payload = parseConnectLink(link)!
  const redemption = await redeemInvitation(payload, desktopDevice)
  if (redemption.kind !== 'success') throw new Error(redemption.kind)
  return describePairedHost(payload, redemption, [])!
}

test('a link lets a device in by whatever way leads to the server, and no other server learns its secret', async () => {
  const link = new URL(await invite())
  const asked: string[] = []
  // Taken before the stub replaces it, else the stub would call itself. The invitation was fetched
  // earlier, so it isn't among the addresses asked.
  const { fetch: realFetch } = globalThis
  vi.stubGlobal('fetch', (input: string, init?: RequestInit) => {
    asked.push(String(input))
    return realFetch(input, init)
  })
  const payload = JSON.parse(Buffer.from(link.searchParams.get('p')!, 'base64url').toString())
  // Another machine has the address in this network.
  payload.candidates.find(({ type }: { type: string }) => type === 'lan').url = stranger.address
  const moved = `morvalen://connect?v=2&p=${Buffer.from(JSON.stringify(payload)).toString('base64url')}`
  const host = await pair(moved)
  // One question and no more: /health names another server id, so the address is dropped before
  // the secret is sent, and the relay is the next way.
  expect(asked).toEqual([`${stranger.address}/health`])
  expect(host).toMatchObject({ clientToken: expect.any(String), relay: { serverId: home.services.serverId } })
  vi.stubGlobal('fetch', realFetch)
})

test('the window stays with its server and its work, at home and away', async () => {
  const shell = installDesktopShell()
  const host = await pair(await invite())
  // The network address comes before the relay and answers with the right id, so the token was got
  // directly.
  expect(host.apiUrl).toBe(home.address)
  await saveDesktopHost(host)
  expect(await probeHostRoute(host)).toMatchObject({ status: 'ok' })

  shell.away.add(home.address)
  // Another key than that of the host is needed here: reconnectRelayHost returns at once when the
  // window is already with it, unless reconnectActive is set.
  setRuntimeEndpoint({ apiBaseUrl: stranger.address, runtimeKey: 'local' })
  expect(await probeHostRoute(host)).toMatchObject({ status: 'ok', via: 'relay' })
  await reconnectRelayHost(host.id)
  const isIn = async () => (await runtimeFetch('/api/version', { signal: AbortSignal.timeout(5_000) })).status
  // The key shows which server the window means, the tunnel by which way, and the 200 that it is
  // let in there.
  expect([getRuntimeKey(), getRelayTunnel() !== null, await isIn()]).toEqual([`host:${host.id}`, true, 200])

  const switched = vi.fn()
  // Listens before the first change of way, so that a call during either of the two changes would
  // be counted.
  const stops = [onRuntimeEndpointChanged(switched), keepRoute()]
  shell.away.clear()
  await vi.waitFor(() => expect(getApiBaseUrl()).toBe(home.address), 10_000)
  expect([getRelayTunnel(), await isIn()]).toEqual([null, 200])
  // Only a server that said who it is has got the token.
  expect(shell.probed.every(({ expectedServerId }) => expectedServerId === home.services.serverId)).toBe(true)

  shell.away.add(home.address)
  reportRouteTrouble()
  await vi.waitFor(() => expect(getRelayTunnel()).not.toBeNull())
  expect(await isIn()).toBe(200)
  // From relay to address and back the runtime key stayed the same, and that doesn't count as a
  // change of server.
  expect(switched).not.toHaveBeenCalled()
  for (const stop of stops) stop()
  shell.remove()
})

test('in another network whoever has the address of the server learns nothing, and at home the window goes on', async () => {
  const shell = installDesktopShell()
  const page = new EventTarget()
  // Has to be there before keepRoute begins, so that the "online" events sent to it later are
  // heard.
  vi.stubGlobal('window', page)
  const network = await startNetwork(home)
  const answer = await fetch(`${home.address}/api/client-auth/clients`, { method: 'POST', body: JSON.stringify({ label: 'Notebook' }) })
  const { token } = (await answer.json()) as { token: string }
  // Saved by an earlier version, which did not note who answers there.
  await saveDesktopHost({ id: 'desk', label: 'Desk', url: network.address, clientToken: token })
  // As in a further window, which knows only the address.
  setRuntimeEndpoint({ apiBaseUrl: network.address, clientToken: token })
  const stop = keepRoute()
  // Without a noted id there is nothing to tell the stranger by, so the network moves only after
  // this.
  await vi.waitFor(() => expect(shell.config.hosts).toMatchObject([{ serverId: home.services.serverId }]))

  // Announces the change of network first, then asks at once. A failed token is passed over, since
  // the request after it decides, and a rejection becomes a text that can be compared with a
  // status.
  const ask = async () => {
    page.dispatchEvent(new Event('online'))
    await ensureRealtimeAuthToken().catch(() => {})
    return runtimeFetch('/api/version').then(
      ({ status }) => status,
      () => 'no answer',
    )
  }
  expect(await ask()).toBe(200)
  network.move(stranger)
  expect([await ask(), await ask()]).toEqual(['no answer', 'no answer'])
  // Shows that the stranger was really reached and asked who it is. Otherwise the next check would
  // also pass if nobody had connected at all.
  expect(network.heard()).toContain('GET /health')
  expect(network.heard()).not.toMatch(/bearer|mv_url_token|\/api\//i)
  network.move(home)
  expect(await ask()).toBe(200)
  // Somebody has deleted it from the list, and this window goes on working with it.
  shell.config.hosts = []
  expect(await ask()).toBe(200)
  // The list is empty now, so the id to compare with can't come from there any more.
  network.move(stranger)
  expect(await ask()).toBe('no answer')
  expect(network.heard()).not.toMatch(/bearer|mv_url_token|\/api\//i)
  stop()
  shell.remove()
  await network.close()
})

test('a server that is removed on a phone sends it no more notices, also when it is only reached through the relay', async () => {
  const { apiUrl: _address, ...host } = await pair(await invite())
  const { push } = home.services
  await push.phones.register({ token: 'this-phone', platform: 'android', installId: 'phone', locale: 'en' }, { kind: 'local', id: '' })
  // The answer of noteActivity tells whether the server still knows this installation.
  const isRegistered = () => push.noteActivity({ installId: 'phone', active: true, at: Date.now() })
  expect(isRegistered()).toBe(true)
  // Every request of the phone over the network fails, which leaves the relay to carry the
  // farewell.
  installPhone(async () => {
    throw new Error('No way')
  })
  const choice = { defaultHostId: null, initialHostChoiceCompleted: true }
  await phoneKeeper.writeHosts({ hosts: [host], ...choice })
  // The same list without the host is the removal. The server hears of it some time after the
  // write, hence the wait below.
  await phoneKeeper.writeHosts({ hosts: [], ...choice })
  await vi.waitFor(() => expect(isRegistered()).toBe(false), 10_000)
  vi.stubGlobal('Capacitor', undefined)
})

test('over SSH the window goes along to another port, and says nothing to the one that it has left', async () => {
  const shell = installDesktopShell()
  // Two ports that lead to the same server, as when a forward is opened anew elsewhere.
  const [first, second] = await Promise.all([startNetwork(home), startNetwork(home)])
  await saveDesktopHost({ id: 'attic', label: 'Attic', url: first.address })
  setRuntimeEndpoint({ apiBaseUrl: first.address, runtimeKey: 'host:attic', sshForwarded: true })
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  const stop = keepRoute()
  const ask = async () => {
    page.dispatchEvent(new Event('online'))
    return runtimeFetch('/api/version').then(
      ({ status }) => status,
      () => 'no answer',
    )
  }
  shell.sshUrl = first.address
  expect(await ask()).toBe(200)
  shell.sshUrl = null
  first.move(stranger)
  expect(await ask()).toBe('no answer')
  shell.sshUrl = second.address
  expect(await ask()).toBe(200)
  // Moving has emptied the record, so this covers the whole time of the stranger. Here not even
  // /health may be asked.
  expect(first.heard()).toBe('')
  stop()
  shell.remove()
  await Promise.all([first.close(), second.close()])
})

test('a phone without a relay goes on by the tunnel when it leaves the house, and at home by the network again', async () => {
  const tunnel = home.address.replace('localhost', '127.0.0.1')
  // The other way is one that only a later version of the server knows.
  home.services.reach.add(() => [{ type: 'pigeon' } as never, { type: 'tunnel', url: tunnel }])
  let isAtHome = true
  installPhone(async ({ url, method, headers }) => {
    if (!isAtHome && url.startsWith(home.address)) throw new Error('No way')
    const answer = await fetch(url, { method, headers })
    return { status: answer.status, data: await answer.json() }
  })
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  await saveDesktopHost({ id: 'home', label: 'Home', url: home.address, serverId: home.services.serverId })
  setRuntimeEndpoint({ apiBaseUrl: home.address, runtimeKey: 'host:home' })
  const stop = keepRoute()
  // The tunnel must be noted while the phone is still at home, for it is the way out later.
  // Exactly one address is expected, so the unknown kind of way was left out.
  await vi.waitFor(async () => expect((await readDesktopHosts()).hosts).toMatchObject([{ otherUrls: [tunnel] }]))

  isAtHome = false
  page.dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect(getApiBaseUrl()).toBe(tunnel), 10_000)
  isAtHome = true
  page.dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect(getApiBaseUrl()).toBe(home.address), 10_000)
  stop()
  vi.stubGlobal('Capacitor', undefined)
})

test.each(['phone', 'notebook'])('what begins at the address of a server that has ended learns nothing from a %s', async (device) => {
  const shell = device === 'notebook' ? installDesktopShell() : null
  if (!shell)
    installPhone(async ({ url, method, headers }) => {
      const answer = await fetch(url, { method, headers })
      return { status: answer.status, data: await answer.json() }
    })
  vi.stubGlobal('window', new EventTarget())
  const network = await startNetwork(home)
  await saveDesktopHost({ id: 'desk', label: 'Desk', url: network.address, clientToken: 'secret', serverId: home.services.serverId })
  setRuntimeEndpoint({ apiBaseUrl: network.address, clientToken: 'secret', runtimeKey: 'host:desk' })
  const stop = keepRoute()
  network.move({ address: 'http://127.0.0.1:9' })
  // Reports trouble anew at each try, so the route is looked at again until the check holds or 20
  // seconds are over.
  const lookUntil = (check: () => void) =>
    vi.waitFor(() => {
      reportRouteTrouble()
      check()
    }, 20_000)
  // Only when the window has let go of the address does the stranger take it over.
  await lookUntil(() => expect(getApiBaseUrl()).not.toBe(network.address))
  network.move(stranger)
  await expect(runtimeFetch('/api/version')).rejects.toThrow()
  expect(network.heard()).not.toMatch(/secret|\/api\//)
  network.move(home)
  await lookUntil(() => expect(getApiBaseUrl()).toBe(network.address))
  stop()
  shell?.remove()
  vi.stubGlobal('Capacitor', undefined)
  await network.close()
})

test.each(['online', 'visibilitychange'])(
  'a phone that has only just begun says nothing to a stranger in the next network (%s)',
  async (event) => {
    installPhone(async ({ url, method, headers }) => {
      const answer = await fetch(url, { method, headers })
      return { status: answer.status, data: await answer.json() }
    })
    const page = new EventTarget()
    vi.stubGlobal('window', page)
    vi.stubGlobal('document', { visibilityState: 'visible' })
    const network = await startNetwork(home)
    await saveDesktopHost({ id: 'desk', label: 'Desk', url: network.address, clientToken: 'secret', serverId: home.services.serverId })
    setRuntimeEndpoint({ apiBaseUrl: network.address, clientToken: 'secret', runtimeKey: 'host:desk' })
    await ensureRealtimeAuthToken().catch(() => {})
    const stop = keepRoute(60_000)
    // Nothing is awaited since keepRoute began, so its first look may still be under way when the
    // network changes.
    network.move(stranger)
    page.dispatchEvent(new Event(event))
    // Sent right after the event, without a pause: the request itself has to hold back until it is
    // known who answers.
    await expect(runtimeFetch('/api/version')).rejects.toThrow()
    expect(network.heard()).toContain('GET /health')
    expect(network.heard()).not.toMatch(/secret|\/api\//)
    stop()
    vi.stubGlobal('document', undefined)
    vi.stubGlobal('Capacitor', undefined)
    await network.close()
  },
)

/** One address, which leads to another server in each network. `heard`: what the present one was told there. */
async function startNetwork(first: RunningServer) {
  // Read anew for each connection, so a move changes where later ones lead.
  let { port } = new URL(first.address)
  let heard = ''
  const open = new Set<Socket>()
  const listener = createServer((near) => {
    const far = connect(Number(port), '127.0.0.1')
    // Records only what the client says, not the answers. In latin1 each byte is one character, so
    // a chunk may end anywhere.
    near.on('data', (data) => void (heard += data.toString('latin1')))
    near.pipe(far).pipe(near)
    for (const end of [near, far]) {
      open.add(end)
      // An "error" event without a listener would be thrown and end the run. The "close" that
      // follows does the cleaning up.
      end.on('error', () => {})
      end.once('close', () => {
        open.delete(end)
        near.destroy()
        far.destroy()
      })
    }
  })
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  const hangUp = () => {
    for (const socket of open) socket.destroy()
  }
  return {
    address: `http://127.0.0.1:${(listener.address() as AddressInfo).port}`,
    heard: () => heard,
    move(server: { address: string }) {
      // Connections that are kept alive would go on to the former server, so they end before the
      // record is emptied and the port changes.
      hangUp()
      heard = ''
      port = new URL(server.address).port
    },
    async close() {
      // The listener reports "close" only when its last connection has ended, so these are cut
      // first.
      hangUp()
      listener.close()
      await once(listener, 'close')
    },
  }
}
