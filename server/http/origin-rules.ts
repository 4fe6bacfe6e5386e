import { isIP } from 'node:net'
import { hostname } from 'node:os'
import { parseUrl } from '../../src/lib/parse-url'

export type OriginRules = {
  /** Whether `Host` names this machine. A foreign name that leads here belongs to a page that wants to pass as ours. */
  isKnownHost(host: string | null): boolean
  /** Whether pages of this origin may read answers and change things. */
  isAllowedOrigin(origin: string): boolean
  /** Whether the request comes from a page of this very server, or from one that is allowed. */
  mayChange(origin: string | null, host: string | null): boolean
}

/** `boundName`: the name or address the server was told to listen on. */
export function createOriginRules(allowedOrigins: readonly string[], boundName: string, machineName = hostname()): OriginRules {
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
    isKnownHost(host) {
      const name = host === null ? null : hostName(host)
      return name !== null && (isIP(name) !== 0 || knownNames.has(name))
    },
    isAllowedOrigin: (origin) => allowed.has(origin),
    mayChange: (origin, host) => origin === null || allowed.has(origin) || isOwnOrigin(origin, host),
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
