import type { HttpBindings } from '@hono/node-server'
import type { MiddlewareHandler } from 'hono'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'

const compress = promisify(gzip)
const smallestWorthwhile = 1400

/**
 * Compresses JSON answers on their way over a network. A browser on this machine gets them plain: copying the bytes
 * takes less time than packing and unpacking them.
 */
export function jsonCompression(port: number): MiddlewareHandler<{ Bindings: Partial<HttpBindings> }> {
  return async (context, next) => {
    await next()
    const { res: answer, req: request } = context
    if (!answer.body || !answer.headers.get('content-type')?.startsWith('application/json')) return
    if (answer.headers.has('content-encoding')) return
    if (isOnThisMachine(context.env?.incoming?.socket.remoteAddress, request.header('host'), port)) return
    context.header('vary', 'Accept-Encoding', { append: true })
    if (!/\bgzip\b/.test(request.header('accept-encoding') ?? '')) return

    const plain = new Uint8Array(await context.res.arrayBuffer())
    const isWorthwhile = plain.length >= smallestWorthwhile
    const headers = new Headers(context.res.headers)
    headers.delete('content-length')
    if (isWorthwhile) headers.set('content-encoding', 'gzip')
    const body = isWorthwhile ? await compress(plain, { level: 5 }) : plain
    const status = context.res.status
    // Cleared first: a second answer would inherit the headers of the first.
    context.res = undefined
    context.res = new Response(body, { status, headers })
  }
}

/** A forwarded port leads here from this machine too, but names another port than ours. */
function isOnThisMachine(remoteAddress: string | undefined, host: string | undefined, port: number): boolean {
  const isLoopback = remoteAddress === '127.0.0.1' || remoteAddress === '::1' || remoteAddress === '::ffff:127.0.0.1'
  return isLoopback && /^(localhost|127\.0\.0\.1|\[::1\]):/.test(host ?? '') && host?.endsWith(`:${port}`) === true
}
