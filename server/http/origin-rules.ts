import { isIP } from 'node:net'
import { hostname } from 'node:os'
import { parseUrl } from '../../src/lib/parse-url'
import type { Way } from '../access/caller'
import type { PublicTunnel } from '../tunnel/tunnel'

export type OriginRules = {
  /**
   * Whether `Host` names this machine. A foreign name that leads here belongs to a page that wants to pass as ours. Through a tunnel
   * nobody gains by that: there, merely reaching the server gives no right.
   */
  isKnownHost(host: string | null, way: Way): boolean
  /** Whether pages of this origin may read answers and change things. */
  isAllowedOrigin(origin: string): boolean
  /** Whether the request comes from a page of this very server, or from one that is allowed. */
  mayChange(origin: string | null, host: string | null, way: Way): boolean
}

type Options = {
  allowedOrigins: readonly string[]
  /** The name or address the server was told to listen on. */
  boundName: string
  machineName?: string
  /** The provider of the tunnel may tell the server another name than the browser sees. */
  tunnel?: PublicTunnel
}

export function createOriginRules({ allowedOrigins, boundName, machineName = hostname(), tunnel }: Options): OriginRules {
  const allowed = new Set(allowedOrigins)
  const machine = machineName.toLowerCase()
  const knownNames = new Set(['localhost', boundName.toLowerCase(), machine, `${machine.split('.')[0]}.local`])
  for (const origin of allowedOrigins) {
    const url = parseUrl(origin)
    if (url && isWebAddress(url)) knownNames.add(url.hostname)
  }

  const isOwnOrigin = (origin: string, host: string | null) => {
    const page = parseUrl(origin)
    // With the page's own scheme: behind a proxy the page was loaded over https while the request arrives over http.
    return page !== null && isWebAddress(page) && host !== null && parseUrl(`${page.protocol}//${host}`)?.host === page.host
  }

  return {
    isKnownHost(host, way) {
      if (way === 'tunnel') return true
      const name = host === null ? null : hostName(host)
      return name !== null && (isIP(name) !== 0 || knownNames.has(name))
    },
    isAllowedOrigin: (origin) => allowed.has(origin),
    mayChange(origin, host, way) {
      const isOfTunnel = way === 'tunnel' && origin === tunnel?.address()
      return origin === null || allowed.has(origin) || isOfTunnel || isOwnOrigin(origin, host)
    },
  }
}

/** The name or bare IP address in a `Host` header; null when the header holds anything else. */
function hostName(host: string): string | null {
  if (!/^[a-z0-9._-]+(:\d+)?$|^\[[0-9a-f:.]+\](:\d+)?$/i.test(host)) return null
  const name = parseUrl(`http://${host}`)?.hostname
  return name ? name.replace(/^\[|\]$/g, '') : null
}

function isWebAddress(url: URL): boolean {
  return url.protocol === 'http:' || url.protocol === 'https:'
}
