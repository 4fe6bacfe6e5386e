import { Hono, type Context, type MiddlewareHandler } from 'hono'
import { routePath } from 'hono/route'
import type { Authority, Log, Room, Routes, Services } from '../services'
import { mayCarryUrlToken } from './address-calls'
import { HttpFailure } from './failure'
import { jsonCompression } from './json-compression'
import { originGuard } from './origin-guard'
import type { OriginRules } from './origin-rules'

export type RoomTable = {
  /** Calls that everybody may make. They are asked before anyone looks at the caller's authority. */
  open: Room[]
  /** All others, in the order in which they are asked. */
  guarded: Room[]
}

/** Every HTTP call of the server: what holds for all of them, then the rooms' own calls. */
export function createApp(services: Services, rules: OriginRules, rooms: RoomTable, socket: Routes['socket']): Hono {
  const http = new Hono()
  const routes: Routes = { http, socket }

  http.onError((error, context) => describeError(error, context, services.log))
  http.notFound(() => new HttpFailure(404, 'There is nothing at this address.').toResponse())

  http.use(jsonCompression(services.environment.port))
  http.use(originGuard(rules))
  for (const enter of rooms.open) enter(routes, services)
  http.use(authorityGuard(services.authority))
  for (const enter of rooms.guarded) enter(routes, services)
  return http
}

function authorityGuard(authority: Authority): MiddlewareHandler {
  return async (context, next) => {
    const allowUrlToken = context.req.method === 'GET' && mayCarryUrlToken(context.req.path)
    if (!(await authority.identify(context.req.raw, { allowUrlToken }))) throw new HttpFailure(401, 'Sign in first.')
    await next()
  }
}

function describeError(error: Error, context: Context, log: Log): Response {
  if (error instanceof HttpFailure) return error.toResponse()
  // The call's pattern, not its address: that may hold a secret.
  if (!context.req.raw.signal.aborted) log.warn('http', `${context.req.method} ${routePath(context)} failed`, error)
  return new HttpFailure(500, 'Something went wrong in the server.').toResponse()
}
