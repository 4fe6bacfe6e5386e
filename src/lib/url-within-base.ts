import { parseUrl } from './parse-url'

/** Whether an address is that of a server, or lies below it. Both must be whole. */
export function isUrlWithinBase(address: string, base: string): boolean {
  const [url, root] = [parseUrl(address), parseUrl(base)]
  if (!url || !root || url.origin === 'null' || url.origin !== root.origin) return false
  if (root.search && url.search !== root.search) return false
  const path = root.pathname.replace(/\/+$/, '')
  return url.pathname === path || url.pathname.startsWith(`${path}/`)
}
