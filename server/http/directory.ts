import { decodeAddress } from '../../src/lib/decode-address'

/**
 * The folder a call is about: the query `directory` (or the OpenCode client's `location[directory]`) wins over the
 * header. Null when the call names none.
 */
export function requestDirectory(request: Request): string | null {
  const query = new URL(request.url).searchParams
  const fromQuery = query.get('directory') || query.get('location[directory]')
  if (fromQuery) return fromQuery
  const header = request.headers.get('x-opencode-directory')
  if (!header) return null
  const isRaw = /^(\/|~|[a-z]:)/i.test(header) && request.headers.get('x-opencode-directory-encoding') !== 'uri'
  return isRaw ? header : decodeAddress(header)
}
