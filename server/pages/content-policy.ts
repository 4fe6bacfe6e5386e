import { createHash } from 'node:crypto'
import { packageConnections } from '../../src/contract/extension-policy'
import { reachedOriginsQuery, webOrigin } from '../../src/contract/extensions'

const anywhere = '* data: blob:'

/**
 * What a page may load and run. Of the scripts written into the page exactly these run: their hashes are taken from
 * the page itself. Connections go anywhere, because a window can work with any server the person adds.
 */
function contentPolicyFor(page: string): string {
  const rules = {
    'default-src': "'self'",
    'script-src': ["'self'", "'wasm-unsafe-eval'", ...inlineScriptHashes(page)].join(' '),
    'worker-src': "'self' blob:",
    'style-src': "'self' 'unsafe-inline'",
    'font-src': "'self' data: blob: http: https:",
    'img-src': anywhere,
    'media-src': anywhere,
    'frame-src': anywhere,
    'connect-src': "'self' data: blob: http: https: ws: wss:",
    'object-src': "'none'",
    'base-uri': "'self'",
    'form-action': "'self'",
    'frame-ancestors': "'self'",
  }
  return Object.entries(rules)
    .map(([name, sources]) => `${name} ${sources}`)
    .join('; ')
}

export function ownPageHeaders(page: string): Record<string, string> {
  return {
    'content-security-policy': contentPolicyFor(page),
    // A foreign page that opens ours in a window keeps no hold of it.
    'cross-origin-opener-policy': 'same-origin',
    // Browsers run all ports of a host in one process, unless one asks for its own: a project's page that hangs would hold ours up.
    'origin-agent-cluster': '?1',
  }
}

/**
 * The host of the agent's pages states its policy itself. Only headers can add that it never has our origin, and can close what
 * no content policy covers: WebRTC, and looking up or connecting to a host in advance. Not every browser knows the empty allowlist.
 */
export function pageHostHeaders(page: string): Record<string, string> {
  return {
    'content-security-policy': `${statedPolicy(page)}; sandbox allow-scripts allow-forms; frame-ancestors 'self'`,
    'connection-allowlist': '()',
    'x-dns-prefetch-control': 'off',
  }
}

/**
 * The pages in it come from the server, each with a policy of its own (server/extensions/package-files.ts). One that the application has
 * put together inherits from here instead, and the address of its host names what it may reach.
 */
export function extensionHostHeaders(page: string, { searchParams }: URL): Record<string, string> {
  const reached = searchParams.get(reachedOriginsQuery)
  const origins = reached?.split(' ').filter((text) => webOrigin.safeParse(text).success) ?? []
  return {
    'content-security-policy': `${statedPolicy(page)}; sandbox allow-scripts; frame-ancestors 'self'`,
    ...(reached !== null && { 'connection-allowlist': packageConnections(origins), 'x-dns-prefetch-control': 'off' }),
  }
}

function statedPolicy(page: string): string {
  return /http-equiv="Content-Security-Policy"\s+content="([^"]+)"/.exec(page)?.[1] ?? "default-src 'none'"
}

function inlineScriptHashes(page: string): string[] {
  const scripts = [...page.matchAll(/<script\b([^>]*)>([\s\S]*?)<\/script\s*>/gi)]
  const inline = scripts.filter(([, attributes = '']) => !/\ssrc\s*=/i.test(attributes))
  return inline.map(([, , text = '']) => `'sha256-${createHash('sha256').update(text).digest('base64')}'`)
}
