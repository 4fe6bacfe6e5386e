import { Hono } from 'hono'
import { createHash, timingSafeEqual } from 'node:crypto'
import { HttpFailure } from '../../http/failure'
import type { AgentRoutes } from '../kernel'
import { ApiError } from './errors'

const userName = 'opencode'
const unusableName = /^(ENAMETOOLONG|ERR_INVALID_ARG_VALUE)$/
const closedDisk = /^(ENOSPC|EDQUOT|EROFS)$/

/** Routes that let in only who may call, and answer every failure in the published form. */
export function createRoutes(secret: string | null): AgentRoutes {
  const routes = new Hono()
  routes.use('*', async (context, next) => {
    const { headers, url } = context.req.raw
    if (secret === null) refuseForeignPages(headers, new URL(url).host)
    else if (!isAuthorized(headers.get('authorization'), secret)) {
      throw new ApiError('UnauthorizedError', 'The user name or the password is wrong')
    }
    await next()
  })
  routes.notFound((context) => context.json({ message: `There is no ${context.req.method} ${context.req.path}` }, 404))
  routes.onError((error) => {
    if (error instanceof ApiError) return error.toResponse()
    if (error instanceof HttpFailure) return new ApiError('InvalidRequestError', error.message).toResponse()
    const code = 'code' in error ? String(error.code) : ''
    if (unusableName.test(code)) return new ApiError('InvalidRequestError', 'No file can have this name').toResponse()
    if (closedDisk.test(code))
      return new ApiError('ServiceUnavailableError', 'Nothing can be written: the disk is full or read-only').toResponse()
    console.error(error)
    return new ApiError('UnknownError', 'The agent failed to answer. Its output has the details.').toResponse()
  })
  return routes
}

/**
 * A page in the user's browser can reach every port of this machine. Without a password, what comes from another site or
 * under a foreign name for this address is turned away.
 */
function refuseForeignPages(headers: Headers, host: string): void {
  const name = host.replace(/:\d+$/, '')
  const origin = headers.get('origin')
  const isLocal = name === 'localhost' || name === '127.0.0.1' || name === '[::1]'
  if (isLocal && (origin === null || origin === `http://${host}`)) return
  throw new ApiError('ForbiddenError', 'Only programs on this machine may call the agent')
}

function isAuthorized(header: string | null, secret: string): boolean {
  const given = /^Basic (.+)$/i.exec(header ?? '')?.[1]
  if (!given) return false
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(Buffer.from(given, 'base64').toString()), digest(`${userName}:${secret}`))
}
