import type { MiddlewareHandler } from 'hono'
import { HttpFailure } from './failure'
import type { OriginRules } from './origin-rules'

const methods = 'GET, POST, PUT, PATCH, DELETE'
const exposedHeaders = 'content-length, content-range, etag'
const harmlessMethods = new Set(['GET', 'HEAD', 'OPTIONS'])

/** Refuses requests that foreign pages send here, and names the allowed origins back to the browser. */
export function originGuard(rules: OriginRules): MiddlewareHandler {
  return async (context, next) => {
    const host = context.req.header('host') ?? null
    const origin = context.req.header('origin') ?? null
    if (!rules.isKnownHost(host)) throw new HttpFailure(403, 'This server is not known by that name.')

    const isPreflight = context.req.method === 'OPTIONS' && context.req.header('access-control-request-method') !== undefined
    if (isPreflight) {
      context.res = new Response(null, { status: 204 })
      context.header('access-control-allow-methods', methods)
      context.header('access-control-allow-headers', context.req.header('access-control-request-headers'))
      context.header('access-control-max-age', '7200')
    } else if (!harmlessMethods.has(context.req.method) && !rules.mayChange(origin, host)) {
      throw new HttpFailure(403, 'Pages of this origin may not change anything here.')
    } else {
      await next()
    }

    // Fonts answer everybody with an asterisk of their own.
    if (context.res.headers.has('access-control-allow-origin')) return
    context.header('vary', 'Origin', { append: true })
    if (origin === null || !rules.isAllowedOrigin(origin)) return
    context.header('access-control-allow-origin', origin)
    context.header('access-control-allow-credentials', 'true')
    context.header('access-control-expose-headers', exposedHeaders)
  }
}
