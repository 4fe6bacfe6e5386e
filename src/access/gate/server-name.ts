import { parseUrl } from '../../lib/parse-url'
import { getApiBaseUrl } from '../../runtime/endpoint'
import { pageOrigin } from '../../runtime/server-address'

/** Names the server that asks for a password, so that nobody enters that of another one. */
export function nameOfServer(): string {
  return parseUrl(getApiBaseUrl() || pageOrigin())?.host ?? 'Morvalen'
}
