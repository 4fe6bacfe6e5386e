import { Hono, type Context, type MiddlewareHandler } from 'hono'
import { routePath } from 'hono/route'
import { meantServerHeader } from '../../src/contract/meant-server'
import type { Authority } from '../access/caller'
import type { Log } from '../log'
import type { AllServices, AnyRoom, Routes } from '../services'
import { mayCarryUrlToken } from './address-calls'
import { noteCaller } from './arrival'
import { answerWhileValid } from './answer-while-valid'
import { HttpFailure } from './failure'
import { jsonCompression } from './json-compression'
import { originGuard } from './origin-guard'
import type { OriginRules } from './origin-rules'

export type RoomTable = {
  /** Calls that everybody may make. They are asked before anyone looks at the caller's authority. */
  open: AnyRoom[]
  /** All others, in the order in which they are asked. */
  guarded: AnyRoom[]
}

/** Every HTTP call of the server: what holds for all of them, then the rooms' own calls. */
export function createApp(services: AllServices, rules: OriginRules, rooms: RoomTable, socket: Routes['socket']): Hono {
  const http = new Hono()
  const routes: Routes = { http, socket }

  http.onError((error, context) => describeError(error, context, services.log))
  http.notFound(() => new HttpFailure(404, 'There is nothing at this address.').toResponse())

  http.use(async (context, next) => {
    await next()
    context.header('x-content-type-options', 'nosniff')
  })
  http.use(jsonCompression(services.environment.port))
  http.use(originGuard(rules, (request) => services.authority.holdsUrlToken(request)))
  http.use(async ({ req }, next) => {
    const meant = req.header(meantServerHeader)
    if (meant === undefined || services.isNamed(meant)) return next()
    const refusal = new HttpFailure(412, 'This was meant for another server.').toResponse()
    refusal.headers.set(meantServerHeader, services.serverId)
    return refusal
  })
  for (const enter of rooms.open) enter(routes, services)
  http.use(authorityGuard(services.authority))
  for (const enter of rooms.guarded) enter(routes, services)
  return http
}

function authorityGuard(authority: Authority): MiddlewareHandler {
  return async (context, next) => {
    const allowUrlToken = context.req.method === 'GET' && mayCarryUrlToken(context.req.path)
    const caller = await authority.identify(context.req.raw, { allowUrlToken })
    if (!caller) throw new HttpFailure(401, 'Sign in first.', { code: 'signed-out' })
    noteCaller(context.req.raw, caller)
    await answerWhileValid(caller, context, next)
  }
}

/** What the operating system refuses. Calls about files have more words for it. */
const refusals: Record<string, [status: number, sentence: string, fields?: { code: string }]> = {
  ENOSPC: [507, 'The disk of the server is full.', { code: 'disk-full' }],
  EDQUOT: [507, 'The disk of the server is full.', { code: 'disk-full' }],
  EROFS: [507, 'The server cannot write its data.'],
  ENAMETOOLONG: [400, 'This name is too long.', { code: 'name-too-long' }],
}

function describeError(error: Error, context: Context, log: Log): Response {
  if (error instanceof HttpFailure) return error.toResponse()
  const refusal = refusals['code' in error ? String(error.code) : '']
  if (refusal) return new HttpFailure(...refusal).toResponse()
  // The call's pattern, not its address: that may hold a secret.
  if (!context.req.raw.signal.aborted) log.warn('http', `${context.req.method} ${routePath(context)} failed`, error)
  return new HttpFailure(500, 'Something went wrong in the server.', { code: 'server-failed' }).toResponse()
}
