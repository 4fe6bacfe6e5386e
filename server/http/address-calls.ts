import { portTunnelPath } from '../../src/contract/browser-control'
import { extensionCallbackPath, extensionFilesPath } from '../../src/contract/extensions'
import { proxiedStreamPath } from '../../src/contract/realtime-proxy'
import { terminalSocketPath, terminalTokenScope } from '../../src/contract/terminal'

/**
 * Calls that pictures, frames and event streams load by their address alone. They can carry no header, so a URL token
 * in the query speaks for the caller. Web sockets need no line here: each of them may carry one.
 */
const addressCalls = new Set(['/api/event', '/api/fs/raw', '/api/source-control/picture', '/api/linear/picture', proxiedStreamPath])

export function mayCarryUrlToken(path: string): boolean {
  return addressCalls.has(path)
}

/** Frames without an origin of their own load these. The address holds a secret for them. */
export function holdsGrant(path: string): boolean {
  return path.startsWith('/api/fs/preview/') || path.startsWith(extensionFilesPath)
}

/** People copy the addresses of pictures and pass them on: the token in one must not open a shell, nor a port. */
export function scopeOfAddress(path: string): string | undefined {
  return path === terminalSocketPath || path === portTunnelPath ? terminalTokenScope : undefined
}

/**
 * Calls that come from pages of anywhere: a device that shows a link, and a browser that a service leads back after a sign-in. The
 * secret in the link or address speaks for them, and no cookie goes with it.
 */
const openCalls = new Set(['/api/client-auth/pairing/redeem', '/api/linear/auth/callback', extensionCallbackPath])

export function isForEveryPage(path: string): boolean {
  return openCalls.has(path)
}
