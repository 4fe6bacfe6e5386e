import { terminalSocketPath, terminalTokenScope } from '../../src/contract/terminal'

/**
 * Calls that pictures, frames and event streams load by their address alone. They can carry no header, so a URL token
 * in the query speaks for the caller. Web sockets need no line here: each of them may carry one.
 */
const addressCalls = new Set(['/api/event', '/api/fs/raw', '/api/source-control/picture'])

export function mayCarryUrlToken(path: string): boolean {
  return addressCalls.has(path)
}

/** Frames without an origin of their own load these. The address holds a secret for them. */
export function holdsGrant(path: string): boolean {
  return path.startsWith('/api/fs/preview/')
}

/** People copy the addresses of pictures and pass them on: the token in one must not open a shell. */
export function scopeOfAddress(path: string): string | undefined {
  return path === terminalSocketPath ? terminalTokenScope : undefined
}

/** A device that shows a link may be a page of anywhere. The link's secret speaks for it, and no cookie goes with it. */
export function isForEveryPage(path: string): boolean {
  return path === '/api/client-auth/pairing/redeem'
}
