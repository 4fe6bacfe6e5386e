import type { MiddlewareHandler } from 'hono'
import { holdsGrant, isForEveryPage, mayCarryUrlToken } from './address-calls'
import { arrivalOf } from './arrival'
import { HttpFailure } from './failure'
import type { OriginRules } from './origin-rules'

const methods = 'GET, POST, PUT, PATCH, DELETE'
const exposedHeaders = 'content-length, content-range, etag'
const resourcePolicy = 'cross-origin-resource-policy'
const harmlessMethods = new Set(['GET', 'HEAD', 'OPTIONS'])

/** What browsers say of a request that a page of another origin has caused, also by a mere picture. */
const foreignSites = new Set(['cross-site', 'same-site'])

/**
 * Refuses requests that foreign pages send here, and names the allowed origins back to the browser. Pictures come without
 * an origin: for those of allowed pages a URL token speaks, which no other page can have.
 */
export function originGuard(rules: OriginRules, holdsUrlToken: (request: Request) => boolean): MiddlewareHandler {
  return async (context, next) => {
    const host = context.req.header('host') ?? null
    const origin = context.req.header('origin') ?? null
    const { way } = arrivalOf(context.req.raw)
    if (!rules.isKnownHost(host, way)) throw new HttpFailure(403, 'This server is not known by that name.')

    const { method, path } = context.req
    const isForeign = foreignSites.has(context.req.header('sec-fetch-site') ?? '')
    const isOpen = isForEveryPage(path)
    const isGuarded = path.startsWith('/api/') && !holdsGrant(path) && !isOpen
    const isAllowed = (origin !== null && rules.isAllowedOrigin(origin)) || (mayCarryUrlToken(path) && holdsUrlToken(context.req.raw))
    if (isGuarded && isForeign && !isAllowed) throw new HttpFailure(403, 'Pages of this origin may not ask anything here.')

    const isPreflight = method === 'OPTIONS' && context.req.header('access-control-request-method') !== undefined
    if (isPreflight) {
      context.res = new Response(null, { status: 204 })
      context.header('access-control-allow-methods', methods)
      context.header('access-control-allow-headers', context.req.header('access-control-request-headers'))
      context.header('access-control-max-age', '7200')
    } else if (!isOpen && !harmlessMethods.has(method) && !rules.mayChange(origin, host, way)) {
      throw new HttpFailure(403, 'Pages of this origin may not change anything here.')
    } else {
      await next()
    }

    // Older browsers do not say whose page asks. They keep the answer from it all the same.
    if (isGuarded && !context.res.headers.has(resourcePolicy)) context.header(resourcePolicy, isAllowed ? 'cross-origin' : 'same-origin')
    if (isOpen) context.header('access-control-allow-origin', '*')
    // Fonts answer everybody with an asterisk of their own.
    if (context.res.headers.has('access-control-allow-origin')) return
    context.header('vary', 'Origin', { append: true })
    if (origin === null || !rules.isAllowedOrigin(origin)) return
    context.header('access-control-allow-origin', origin)
    context.header('access-control-allow-credentials', 'true')
    context.header('access-control-expose-headers', exposedHeaders)
  }
}
