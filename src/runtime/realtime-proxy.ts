import { runtimeState } from './endpoint-state'
import { readHostText } from './host-globals'
import { originOf, pageOrigin } from './server-address'

/**
 * Browsers can't add headers to streams and sockets. When the server needs extra headers, the desktop shell's own
 * local server opens them for the page. Answers the address of that local server, or null when nothing is in the way.
 */
export function getRealtimeProxyOrigin(): string | null {
  const { apiBaseUrl, headers } = runtimeState()
  if (Object.keys(headers).length === 0) return null
  const localOrigin = originOf(readHostText('__MORVALEN_LOCAL_ORIGIN__'))
  return localOrigin === null || localOrigin === originOf(apiBaseUrl || pageOrigin()) ? null : localOrigin
}
