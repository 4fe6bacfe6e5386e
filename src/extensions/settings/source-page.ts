import type { Guest } from '../../contract/extensions'
import { parseUrl } from '../../lib/parse-url'

/** The web page of the repository that an extension came from, without anything secret in its address. */
export function sourcePageOf({ source, origin }: Pick<Guest, 'source' | 'origin'>): string | null {
  if (source !== 'git' || !origin) return null
  const short = /^(?:[\w.-]+@)?([a-z0-9][a-z0-9.-]*\.[a-z0-9.-]+):(\S+)$/i.exec(origin.url.trim())
  const url = parseUrl(short ? `ssh://${short[1]}/${short[2]}` : origin.url.trim())
  if (!url || !/^(https|ssh):$/.test(url.protocol)) return null
  const path = url.pathname.replace(/\/+$/, '').replace(/\.git$/i, '')
  if (path === '') return null
  return `https://${url.protocol === 'ssh:' ? url.hostname : url.host}${path}`
}
