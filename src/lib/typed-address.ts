import { parseUrl } from './parse-url'

export function isLoopbackHost(hostname: string): boolean {
  const host = hostname.toLowerCase().replace(/^\[|\]$/g, '')
  return host === 'localhost' || host.endsWith('.localhost') || host === '::1' || /^127(\.\d{1,3}){3}$/.test(host)
}

/** Servers that listen on all addresses of a machine print the second one. */
export const isOwnHost = (host: string) => isLoopbackHost(host) || host === '0.0.0.0'

const privateHost = /^(10\.|192\.168\.|169\.254\.|172\.(1[6-9]|2\d|3[01])\.)[\d.]+$|^\[f([cd]|e[89ab])[\da-f]*:/

/** What somebody typed as an address, also without its scheme: servers at home and at work rarely have a certificate. Null for none. */
export function readTypedAddress(typed: string): URL | null {
  const text = typed.trim()
  if (/^[a-z][a-z0-9+.-]*:\/\//i.test(text)) return parseUrl(text)
  const url = parseUrl(`https://${text}`)
  if (!url) return null
  const isSecurePort = url.port === '8443' || /^[^/?#]*:443(?!\d)/.test(text)
  const isPlain = isOwnHost(url.hostname) || (!isSecurePort && (url.port !== '' || privateHost.test(url.hostname)))
  return isPlain ? parseUrl(`http://${text}`) : url
}
