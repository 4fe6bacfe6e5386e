import { parseUrl } from '../../lib/parse-url'
import { getApiBaseUrl } from '../../runtime/endpoint'
import { isLoopbackHost, pageOrigin } from '../../runtime/server-address'
import { readHostText } from '../../runtime/host-globals'

const usualPort: Record<string, string> = { 'http:': '80', 'https:': '443' }
const portOf = ({ port, protocol }: URL) => port || usualPort[protocol]

/**
 * Whether a page is this application itself, in which an agent could allow its own requests. A machine has many names, so a port that
 * nobody shares is enough.
 */
export function isApplicationAddress(address: string): boolean {
  const page = parseUrl(address)
  if (!page) return false
  const own = [pageOrigin(), getApiBaseUrl(), readHostText('__MORVALEN_LOCAL_ORIGIN__')].flatMap((origin) => parseUrl(origin) ?? [])
  return own.some((server) => {
    if (portOf(server) !== portOf(page)) return false
    const isShared = Object.values(usualPort).includes(portOf(page) ?? '')
    return !isShared || server.hostname === page.hostname || (isLoopbackHost(server.hostname) && isLoopbackHost(page.hostname))
  })
}
