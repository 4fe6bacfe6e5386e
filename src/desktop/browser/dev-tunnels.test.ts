/*
 * Plays a desktop shell whose server is on another machine and follows one loopback page: first it
 * is led through a tunnel, then, once its forward is noted as opened, left at its own address. The
 * order of the steps counts, since the modules remember what has been opened.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { setRuntimeEndpoint } from '../../runtime/endpoint'
import { writeHostGlobal } from '../../runtime/host-globals'
import { listSshForwards, noteOpenedForward } from '../../runtime/hosts/ssh-forwards'
import { isOfWrongMachine, openDevTunnelUrl } from './dev-tunnels'

afterEach(() => {
  writeHostGlobal('__MORVALEN_DESKTOP__', undefined)
  vi.unstubAllGlobals()
})

test('while the server is elsewhere a port that an action forwards is opened on this device, any other one on the machine of the server', async () => {
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 503 }))
  const values = new Map<string, string>()
  const sessionStorage = { getItem: (key: string) => values.get(key), setItem: (key: string, value: string) => values.set(key, value) }
  vi.stubGlobal('window', { sessionStorage })
  const hosts = [undefined, '0.0.0.0', '::1', 'localhost']
  const portForwards = hosts.map((localHost, index) => ({ id: `${index}`, localHost, localPort: 15_170 + index, remotePort: 5173 }))
  // The list command gets the forwards, any other one port 4001, where the tunnel ends on this
  // device.
  writeHostGlobal('__MORVALEN_DESKTOP__', {
    invoke: async (name: string) =>
      name === 'desktop_ssh_list' ? { instances: [{ sshCommand: 'ssh attic', portForwards }] } : { localPort: 4001 },
  })
  setRuntimeEndpoint({ apiBaseUrl: 'http://10.0.0.1', runtimeKey: 'host:home' })
  const forwards = await listSshForwards()
  const addresses = forwards.map(({ address }) => address)
  expect(addresses).toEqual(['http://127.0.0.1:15170', 'http://127.0.0.1:15171', 'http://[::1]:15172', 'http://localhost:15173'])

  const page = `${addresses[0]}/shop`
  // The forward exists but isn't noted yet, so a tunnel is opened; the path survives the change of
  // port.
  expect(await openDevTunnelUrl(page, '/work')).toBe('http://127.0.0.1:4001/shop')
  forwards.forEach(noteOpenedForward)
  // No await here: for a noted forward the address comes back as a plain string, not a promise.
  expect([openDevTunnelUrl(page, '/work'), isOfWrongMachine(page, '/work')]).toEqual([page, false])
  // Port 5173 is the remote end: no noted forward or opened tunnel has that address on this
  // device.
  expect(isOfWrongMachine('http://127.0.0.1:5173', '/work')).toBe(true)
  // Fresh modules have lost their variables, as after a reload, so the noted forward has to come
  // from the stubbed session storage. It counts for host:home alone, where it was noted.
  vi.resetModules()
  const reloaded = await import('../../runtime/hosts/ssh-forwards')
  const { changeRuntimeState } = await import('../../runtime/endpoint-state')
  const isKnownAt = (runtimeKey: string) => {
    changeRuntimeState({ runtimeKey })
    return reloaded.isOpenedForward(page)
  }
  expect([isKnownAt('host:home'), isKnownAt('host:office')]).toEqual([true, false])
})
