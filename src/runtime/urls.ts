import { proxiedSocketPath, proxiedStreamPath } from '../contract/realtime-proxy'
import { urlTokenParameter } from '../contract/url-token'
import { runtimeState } from './endpoint-state'
import { getRealtimeProxyOrigin } from './realtime-proxy'
import { appendQuery, joinServerPath, pageOrigin, type Query, withoutTrailingSlash } from './server-address'
import { currentLocalUrlToken, currentRuntimeUrlToken } from './url-token'

/** Turns server paths into addresses. All of them are strings, absolute unless the page's own server is meant. */
export type RuntimeUrlBuilder = {
  api(path: string, query?: Query): string
  auth(path: string, query?: Query): string
  health(query?: Query): string
  /** For elements that load an address themselves: `signedAsset` knows the token. */
  assetWithUrlToken(path: string, token: string, query?: Query): string
  rawFile(path: string, options?: { download?: boolean; allowOutsideWorkspace?: boolean; outsideFileGrant?: string }): string
  sse(path: string, query?: Query): string
  /** `token`: for a socket that takes only those of its own kind. */
  websocket(path: string, query?: Query, token?: string): string
}

type Bases = { apiBaseUrl?: string; realtimeBaseUrl?: string }

/** Without bases the builder follows the window from server to server. */
export function createRuntimeUrlBuilder(bases: Bases = {}): RuntimeUrlBuilder {
  const apiBase = () => withoutTrailingSlash(bases.apiBaseUrl ?? '') || withoutTrailingSlash(runtimeState().apiBaseUrl)
  const realtimeBase = () => withoutTrailingSlash(bases.realtimeBaseUrl ?? '') || apiBase()

  const api = (path: string, query?: Query) => appendQuery(joinServerPath(apiBase(), path), query)
  const assetWithUrlToken = (path: string, token: string, query?: Query) => withToken(api(path, query), token)
  const realtime = (path: string, query?: Query, token = currentRuntimeUrlToken()) =>
    withToken(appendQuery(joinServerPath(realtimeBase(), path), query), token)

  return {
    api,
    auth: api,
    health: (query) => api('/health', query),
    assetWithUrlToken,
    rawFile: (path, { download, allowOutsideWorkspace, outsideFileGrant } = {}) =>
      api('/api/fs/raw', {
        path,
        download: download ? true : undefined,
        allowOutsideWorkspace: allowOutsideWorkspace ? true : undefined,
        outsideFileGrant: outsideFileGrant || undefined,
      }),
    sse(path, query) {
      const target = realtime(path, query)
      return buildRealtimeProxyUrl('sse', target) ?? target
    },
    websocket(path, query, token) {
      const target = toSocketUrl(realtime(path, query, token))
      return buildRealtimeProxyUrl('ws', target) ?? target
    },
  }
}

function withToken(address: string, token: string): string {
  return appendQuery(address, { [urlTokenParameter]: token || undefined })
}

/** Sockets take no relative addresses everywhere, so a path becomes one of the page's own server. */
function toSocketUrl(address: string): string {
  const absolute = address.startsWith('/') ? pageOrigin() + address : address
  return absolute.replace(/^http(s?):/i, 'ws$1:')
}

/** The way through the desktop shell's local server, or null when the browser can go directly. */
function buildRealtimeProxyUrl(kind: 'sse' | 'ws', target: string): string | null {
  const proxyOrigin = getRealtimeProxyOrigin()
  if (proxyOrigin === null) return null
  const address = appendQuery(proxyOrigin + (kind === 'ws' ? proxiedSocketPath : proxiedStreamPath), { url: target })
  const withAuthority = withToken(address, currentLocalUrlToken(proxyOrigin))
  return kind === 'ws' ? toSocketUrl(withAuthority) : withAuthority
}

let installed = createRuntimeUrlBuilder()

/** The builder of the window's server. It is a new object after every switch: caches may be keyed by it. */
export function getRuntimeUrls(): RuntimeUrlBuilder {
  return installed
}

export function installRuntimeUrls(urls: RuntimeUrlBuilder): void {
  installed = urls
}
