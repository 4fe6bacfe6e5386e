import { portTunnelPath } from '../../src/contract/browser-control'
import { extensionCallbackPath, extensionFilesPath } from '../../src/contract/extensions'
import { sentFilePath } from '../../src/contract/opencode'
import { proxiedStreamPath } from '../../src/contract/realtime-proxy'
import { terminalSocketPath, terminalTokenScope } from '../../src/contract/terminal'

/**
 * Calls that pictures, frames and event streams load by their address alone. They can carry no header, so a URL token
 * in the query speaks for the caller. Web sockets need no line here: each of them may carry one.
 */
const streams = new Set(['/api/event', proxiedStreamPath])
const pictures = new Set(['/api/fs/raw', '/api/source-control/picture', '/api/linear/picture', sentFilePath])

export function mayCarryUrlToken(path: string): boolean {
  return streams.has(path) || needsSignature(path)
}

/** People copy these addresses, and agents read them: no token stands there, but its signature for this address alone. */
export function needsSignature(path: string): boolean {
  return pictures.has(path)
}

/** Frames without an origin of their own load these. The address holds a secret for them. */
export function holdsGrant(path: string): boolean {
  return path.startsWith('/api/fs/preview/') || path.startsWith(extensionFilesPath)
}

/** What opens most streams must not open a shell, nor a port. */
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
