import { parseUrl } from '../lib/parse-url'
import { changeRuntimeState, runtimeState } from './endpoint-state'
import { writeHostGlobal } from './host-globals'
import { getRealtimeProxyOrigin } from './realtime-proxy'
import { pageOrigin, withoutTrailingSlash } from './server-address'
import { openRelayTunnel, type RelayDescriptor, type RelayTunnel } from './transport'
import { abandonTokenRequest, clearRuntimeUrlToken, ensureRealtimeAuthToken } from './url-token'
import { createRuntimeUrlBuilder, installRuntimeUrls } from './urls'
import { renewWaitingRequests } from './waiting-requests'

export type RuntimeEndpoint = {
  /** Empty: the server that served the page. */
  apiBaseUrl: string
  clientToken?: string | null
  /** Headers that every request to this server must carry, for example for a proxy in front of it. */
  requestHeaders?: Record<string, string> | null
  /** "local", "host:<id>" of a saved host, or left out: then it follows from the address. */
  runtimeKey?: string
  /** Goes through the encrypted relay; `apiBaseUrl` is then the page's own address. */
  relay?: RelayDescriptor
  /** Reached through a local SSH port forward. */
  sshForwarded?: boolean
}

/** One of several ways to the same server. */
export type RuntimeRoute = Omit<RuntimeEndpoint, 'runtimeKey'>

export type RuntimeSwitchNotice = {
  runtimeKey: string
  previousRuntimeKey: string
  apiBaseUrl: string
  previousApiBaseUrl: string
}

/** The key of a window that was taken off its server on purpose. */
export const disconnectedRuntimeKey = 'disconnected'

// ---- reading

export function getRuntimeKey(): string {
  return runtimeState().runtimeKey
}

export function getApiBaseUrl(): string {
  return runtimeState().apiBaseUrl
}

export function isSshForwarded(): boolean {
  return runtimeState().sshForwarded
}

/** Compare it before and after a wait where an answer of another tunnel would do harm. */
export function getRelayTunnel(): RelayTunnel | null {
  return runtimeState().relayTunnel
}

/** For such a key nothing is remembered or loaded: the window has no server. */
export function isTransientRuntimeKey(key: string): boolean {
  return key.trim() === '' || key === disconnectedRuntimeKey
}

/** True when server-sent events must be read through `runtimeFetch` and not by the browser's event source. */
export function needsStreamedFetch(): boolean {
  const { relayTunnel, headers } = runtimeState()
  return relayTunnel !== null || (Object.keys(headers).length > 0 && getRealtimeProxyOrigin() === null)
}

/** True when no socket gets through: its server needs headers, and in client mode nobody on this computer adds them for the page. */
export function lacksSockets(): boolean {
  return getRelayTunnel() === null && needsStreamedFetch()
}

// ---- changing

export function setRuntimeHeaders(headers: Record<string, string> | null): void {
  changeRuntimeState({ headers: headers ?? {} })
}

export function setClientToken(token: string | null): void {
  changeRuntimeState({ clientToken: token?.trim() || null })
}

/** The same server always gets the same key, whether the page names it or was served by it. */
export function deriveRuntimeKey(apiBaseUrl: string): string {
  const address = withoutTrailingSlash(apiBaseUrl) || pageOrigin()
  const url = parseUrl(address)
  return `url:${url ? withoutTrailingSlash(url.href) : address}`
}

/** Moves the window to another server, or announces the present one again with new credentials. */
export function setRuntimeEndpoint(endpoint: RuntimeEndpoint): void {
  const previous = runtimeState()
  const apiBaseUrl = endpoint.apiBaseUrl.trim()
  const runtimeKey = endpoint.runtimeKey?.trim() || deriveRuntimeKey(apiBaseUrl)
  const isSameServer = apiBaseUrl === previous.apiBaseUrl && runtimeKey === previous.runtimeKey
  // Where there is no relay this throws, and then nobody must hear of a switch.
  const relayTunnel = endpoint.relay ? openRelayTunnel(endpoint.relay) : null
  const notice = noticeOf(apiBaseUrl, runtimeKey)
  announce('morvalen:runtime-will-change', notice)

  // The token opens the old server's streams: it must be gone before an address of the new one is built.
  if (!isSameServer || tokenOf(endpoint) !== previous.clientToken) clearRuntimeUrlToken()
  changeRuntimeState({ runtimeKey })
  takeRoute({ ...endpoint, sshForwarded: endpoint.sshForwarded ?? (isSameServer && previous.sshForwarded) }, relayTunnel)
  // What was saved in the last moment is still on its way.
  if (relayTunnel !== previous.relayTunnel) previous.relayTunnel?.closeWhenIdle()

  announce('morvalen:runtime-changed', notice)
}

/**
 * Reaches the window's server by another way; whoever calls has made sure that the same one answers there. Nothing that the
 * window shows or knows is touched: requests under way end on the old way, later ones take the new one, and streams follow.
 */
export function changeRuntimeRoute(route: RuntimeRoute): void {
  const previous = runtimeState()
  const relayTunnel = route.relay ? openRelayTunnel(route.relay) : null
  const notice = noticeOf(route.apiBaseUrl.trim(), previous.runtimeKey)
  if (tokenOf(route) === previous.clientToken) abandonTokenRequest()
  else clearRuntimeUrlToken()
  takeRoute(route, relayTunnel)
  announce('morvalen:runtime-route-changed', notice)
  if (relayTunnel !== previous.relayTunnel) previous.relayTunnel?.closeWhenIdle()
  renewWaitingRequests()
}

/** The window has signed in anew: it shows another token, by the same way to the same server. */
export function renewClientToken(clientToken: string): void {
  const { apiBaseUrl, runtimeKey, generation } = runtimeState()
  clearRuntimeUrlToken()
  setClientToken(clientToken)
  changeRuntimeState({ generation: generation + 1 })
  writeHostGlobal('__MORVALEN_CLIENT_TOKEN__', clientToken)
  ensureRealtimeAuthToken(apiBaseUrl).catch(() => {})
  announce('morvalen:runtime-route-changed', noticeOf(apiBaseUrl, runtimeKey))
}

function takeRoute(route: RuntimeRoute, relayTunnel: RelayTunnel | null): void {
  const apiBaseUrl = route.apiBaseUrl.trim()
  const clientToken = tokenOf(route)
  changeRuntimeState({
    apiBaseUrl,
    clientToken,
    headers: route.requestHeaders ?? {},
    relayTunnel,
    sshForwarded: route.sshForwarded ?? false,
    generation: runtimeState().generation + 1,
  })
  writeHostGlobal('__MORVALEN_API_BASE_URL__', apiBaseUrl)
  writeHostGlobal('__MORVALEN_CLIENT_TOKEN__', clientToken ?? undefined)
  writeHostGlobal('__MORVALEN_RUNTIME_HEADERS__', route.requestHeaders ?? undefined)
  installRuntimeUrls(createRuntimeUrlBuilder({ apiBaseUrl, realtimeBaseUrl: apiBaseUrl }))
  ensureRealtimeAuthToken(apiBaseUrl).catch(() => {})
}

function tokenOf({ clientToken }: RuntimeRoute): string | null {
  return clientToken?.trim() || null
}

function noticeOf(apiBaseUrl: string, runtimeKey: string): RuntimeSwitchNotice {
  const previous = runtimeState()
  return { runtimeKey, previousRuntimeKey: previous.runtimeKey, apiBaseUrl, previousApiBaseUrl: previous.apiBaseUrl }
}

// ---- hearing of it

const announcements = typeof window === 'undefined' ? new EventTarget() : window

function announce(event: string, detail: RuntimeSwitchNotice): void {
  announcements.dispatchEvent(new CustomEvent(event, { detail }))
}

function listen(event: string, handler: (notice: RuntimeSwitchNotice) => void): () => void {
  const listener = (announcement: Event) => handler((announcement as CustomEvent<RuntimeSwitchNotice>).detail)
  announcements.addEventListener(event, listener)
  return () => announcements.removeEventListener(event, listener)
}

/** Runs the handler before anything changes: the last moment to save to the old server. */
export function onRuntimeEndpointWillChange(handler: (notice: RuntimeSwitchNotice) => void): () => void {
  return listen('morvalen:runtime-will-change', handler)
}

export function onRuntimeEndpointChanged(handler: (notice: RuntimeSwitchNotice) => void): () => void {
  return listen('morvalen:runtime-changed', handler)
}

/** For streams, which would stay on the old way for ever. */
export function onRuntimeRouteChanged(handler: (notice: RuntimeSwitchNotice) => void): () => void {
  return listen('morvalen:runtime-route-changed', handler)
}

/** True when a notice only repeats the server the window already had. */
export function isSameRuntimeEndpoint(notice: RuntimeSwitchNotice): boolean {
  return notice.runtimeKey === notice.previousRuntimeKey && notice.apiBaseUrl === notice.previousApiBaseUrl
}
