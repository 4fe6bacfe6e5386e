import { spaceIdOfDirectory } from '../../contract/space-folders'
import { isRecord } from '../../lib/is-record'
import { parseUrl } from '../../lib/parse-url'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { getApiBaseUrl, getRelayTunnel, getRuntimeKey } from '../../runtime/endpoint'
import { runtimeState } from '../../runtime/endpoint-state'
import { findWorkingHost } from '../../runtime/hosts/current-host'
import { isOpenedForward } from '../../runtime/hosts/ssh-forwards'
import { isDesktopShell } from '../../runtime/platform'
import { captureRuntime } from '../../runtime/runtime-guard'
import { pageOrigin } from '../../runtime/server-address'
import { isServerOnThisDevice } from '../../runtime/server-place'
import { isLoopbackUrl } from '../../shell/context-panel/preview-urls'

// "localhost" is the machine of the window's server, or the isolated space in which the agent works. Where that is not this device, the
// desktop shell leads a port of it there.

/** Whether the programs beside the agent can be reached although they run elsewhere. */
export function hasDevTunnels(directory: string): boolean {
  return isDesktopShell() && (spaceIdOfDirectory(directory) !== null || !isServerOnThisDevice())
}

/** By server, space and port: the port on this device. */
const tunnels = new Map<string, Promise<number>>()
/** By the origin on this device: what the page is called on its own machine. */
const namesThere = new Map<string, string>()

const portOf = ({ port, protocol }: URL) => Number(port) || (protocol === 'https:' ? 443 : 80)

/** Where this device finds the page: a promise only where a way has to be opened. Rejects when there is none. */
export function openDevTunnelUrl(address: string, directory: string): string | Promise<string> {
  const url = parseUrl(address)
  if (!url || !isLoopbackUrl(address) || !hasDevTunnels(directory) || isOpenedForward(address)) return address
  const spaceId = spaceIdOfDirectory(directory)
  const key = [getRuntimeKey(), spaceId, portOf(url)].join(' ')
  const localPort = tunnels.get(key) ?? openTunnel(url, spaceId)
  tunnels.set(key, localPort)
  localPort.catch(() => tunnels.delete(key))
  // Some programs show another site for each name, such as "shop.localhost".
  const name = url.hostname.endsWith('.localhost') ? url.hostname : '127.0.0.1'
  return localPort.then((port) => {
    const here = `${url.protocol}//${name}:${port}`
    namesThere.set(here, url.origin)
    return here + address.slice(url.origin.length)
  })
}

async function openTunnel(url: URL, spaceId: string | null): Promise<number> {
  const { headers: requestHeaders, clientToken } = runtimeState()
  const targetKey = getRuntimeKey()
  const runtime = captureRuntime()
  const host = getRelayTunnel() ? await findWorkingHost() : null
  runtime.assertCurrent()
  const answer = await invokeDesktopCommand('desktop_dev_tunnel_open', {
    baseUrl: getApiBaseUrl() || pageOrigin(),
    port: portOf(url),
    spaceId,
    relay: host?.relay ?? null,
    targetKey,
    clientToken,
    requestHeaders,
  })
  const localPort = isRecord(answer) ? Number(answer.localPort) : 0
  if (!Number.isInteger(localPort) || localPort <= 0) throw new Error(`No way leads to ${url.origin}`)
  return localPort
}

/**
 * Whether a page of this device is there in place of one of the server's machine. Pages call that one "localhost" in their own links, and
 * so do sites that lead back after a sign-in.
 */
export function isOfWrongMachine(address: string, directory: string): boolean {
  if (!isLoopbackUrl(address) || !hasDevTunnels(directory) || isOpenedForward(address)) return false
  return !namesThere.has(parseUrl(address)!.origin)
}

/** The next page is led there anew: the way may have ended with the connection that it took. */
export function forgetDevTunnel(address: string): void {
  const url = parseUrl(address)
  if (!url) return
  for (const key of tunnels.keys()) if (key.startsWith(`${getRuntimeKey()} `) && key.endsWith(` ${portOf(url)}`)) tunnels.delete(key)
}

/** An address of this device as everybody knows it who works on the server's machine. */
export function nameThere(address: string): string {
  const origin = parseUrl(address)?.origin ?? ''
  const there = namesThere.get(origin)
  return there ? there + address.slice(origin.length) : address
}
