import { isRecord } from '../lib/is-record'
import { createWebRuntimeApis, type RuntimeApis } from './apis'
import { getDesktopBootOutcome } from './desktop-bridge'
import { deriveRuntimeKey, disconnectedRuntimeKey, setClientToken, setRuntimeHeaders } from './endpoint'
import { changeRuntimeState } from './endpoint-state'
import { readHostGlobal, readHostText } from './host-globals'
import { opencodeClient } from './opencode/client'
import { noteServer, readPageServer } from './page-server'
import { isDesktopShell, isPhoneShell, isWebRuntime } from './platform'
import { installRuntimeFetchPatch } from './request'
import { nowhere, originOf } from './server-address'
import { watchSessionAuth } from './session-auth-store'
import { registerRuntimeReset } from './switch-reset'
import { ensureRealtimeAuthToken } from './url-token'
import { createRuntimeUrlBuilder } from './urls'

// The start of the runtime side of every page, before anything mounts.

export type InjectedRuntime = {
  apiBaseUrl: string
  clientToken: string
  /** Address of the desktop shell's own server. */
  localOrigin: string
  runtimeHeaders: Record<string, string> | null
  /** A saved host to reach through the relay. */
  relayHostId: string
  /** The injected server is final: no other one is tried. */
  explicitRuntime: boolean
}

function readInjectedRuntime(): InjectedRuntime {
  const headers = readHostGlobal('__MORVALEN_RUNTIME_HEADERS__')
  return {
    apiBaseUrl: isWithoutServer() ? nowhere : readHostText('__MORVALEN_API_BASE_URL__'),
    clientToken: readHostText('__MORVALEN_CLIENT_TOKEN__'),
    localOrigin: readHostText('__MORVALEN_LOCAL_ORIGIN__'),
    runtimeHeaders: isRecord(headers) ? (headers as Record<string, string>) : null,
    relayHostId: readHostText('__MORVALEN_RELAY_HOST_ID__'),
    explicitRuntime: readHostGlobal('__MORVALEN_EXPLICIT_RUNTIME__') === true,
  }
}

/**
 * The phone shell's pages come from no server. In client mode the desktop application has none of its own either: while the one that it
 * begins with can't be used, whoever answers at the page's address must not be taken for it.
 */
function isWithoutServer(): boolean {
  if (isPhoneShell()) return !readHostText('__MORVALEN_API_BASE_URL__')
  const outcome = getDesktopBootOutcome()
  return outcome?.target === 'remote' && outcome.status !== 'ok' && !readHostText('__MORVALEN_LOCAL_ORIGIN__')
}

const reconnectLimit = 10_000
const quietStart = 3_000

let initialReconnect: Promise<void> = Promise.resolve()

/** Settles when the page has the server it will start with: after 10 seconds at the latest. */
export function waitForInitialReconnect(): Promise<void> {
  return initialReconnect
}

registerRuntimeReset('client', () => opencodeClient.reconnectToRuntimeBaseUrl())

export function bootstrapRuntimeApis(): RuntimeApis {
  const injected = readInjectedRuntime()
  const { apiBaseUrl } = injected
  const hostId = injected.relayHostId || remoteHostOfBoot()
  const urls = createRuntimeUrlBuilder({ apiBaseUrl, realtimeBaseUrl: apiBaseUrl })

  const pageServer = isWebRuntime() && !apiBaseUrl ? readPageServer() : null
  changeRuntimeState({ apiBaseUrl, runtimeKey: initialRuntimeKey(injected, hostId) + (pageServer?.mark ?? '') })
  if (pageServer) noteServer(pageServer.serverId)
  setClientToken(injected.clientToken)
  setRuntimeHeaders(injected.runtimeHeaders)
  opencodeClient.reconnectToRuntimeBaseUrl()
  // Also prepares the way through the desktop's local server, where streams need it. The token of a server that is only found
  // through the relay is not for the one that served the page.
  if (!injected.relayHostId && apiBaseUrl !== nowhere) ensureRealtimeAuthToken(apiBaseUrl).catch(() => {})
  installRuntimeFetchPatch()
  watchSessionAuth()
  initialReconnect = startInitialReconnect(hostId, injected.explicitRuntime)
  return createWebRuntimeApis({ urls })
}

function remoteHostOfBoot(): string {
  const outcome = getDesktopBootOutcome()
  return outcome?.target === 'remote' ? outcome.hostId : ''
}

function initialRuntimeKey({ apiBaseUrl, localOrigin }: InjectedRuntime, hostId: string): string {
  if (apiBaseUrl === nowhere) return disconnectedRuntimeKey
  const local = originOf(localOrigin)
  if (local !== null && local === originOf(apiBaseUrl)) return 'local'
  return hostId ? `host:${hostId}` : deriveRuntimeKey(apiBaseUrl)
}

/** To the saved server that the window is meant for, or to the default one, when those need the relay. */
async function startInitialReconnect(hostId: string, isExplicit: boolean): Promise<void> {
  if (!isDesktopShell() && !isPhoneShell()) return
  if (hostId || !isExplicit) {
    let timer: ReturnType<typeof setTimeout> | undefined
    const limit = new Promise((resolve) => {
      timer = setTimeout(resolve, reconnectLimit)
    })
    await Promise.race([reconnect(hostId), limit])
    clearTimeout(timer)
  }
  opencodeClient.reconnectToRuntimeBaseUrl()
  void import('./hosts/keep-route').then(
    ({ keepRoute }) => keepRoute(quietStart),
    () => {},
  )
}

async function reconnect(hostId: string): Promise<void> {
  try {
    if (isPhoneShell()) return await (await import('./hosts/connect-to-last-server')).connectToLastServer()
    const { reconnectRelayHost } = await import('./hosts/reconnect-relay-host')
    await reconnectRelayHost(hostId, { reconnectActive: hostId !== '' })
  } catch {
    // The window goes on with the server that the shell has named.
  }
}
