import type { HttpBindings } from '@hono/node-server'
import type { Context, Next } from 'hono'
import type { Caller } from '../services'
import { HttpFailure } from './failure'

/**
 * Cuts off what is still coming in or going out when the caller's right ends. Only a call that has come in whole is still
 * answered, since it may be the one that ended the right; but it reads nothing more.
 */
export async function answerWhileValid({ ended }: Caller, context: Context, next: Next): Promise<void> {
  const { incoming, outgoing } = (context.env ?? {}) as Partial<HttpBindings>
  let isAnswering = false
  const cut = () => {
    if (isAnswering || !incoming?.complete) outgoing?.destroy()
  }
  if (outgoing) {
    ended.addEventListener('abort', cut, { once: true })
    outgoing.once('close', () => ended.removeEventListener('abort', cut))
  }
  await next()
  isAnswering = true
  if (!ended.aborted || context.req.method !== 'GET') return
  await context.res.body?.cancel()
  // Cleared first: the refusal would inherit its headers.
  context.res = undefined
  throw new HttpFailure(401, 'Sign in first.')
}
