import type { HttpBindings } from '@hono/node-server'
import type { Context, Next } from 'hono'
import type { Caller } from '../access/caller'
import { HttpFailure } from './failure'

/** The call that ended the right may still be on its way with its last bytes. */
const patience = 1_000

/**
 * Cuts off what is going out or still coming in when the caller's right ends. Only a call that has come in whole is still
 * answered, since it may be the one that ended the right; but it reads nothing more.
 */
export async function answerWhileValid({ ended }: Caller, context: Context, next: Next): Promise<void> {
  const { incoming, outgoing } = (context.env ?? {}) as Partial<HttpBindings>
  let isAnswering = false
  const cut = () => {
    if (isAnswering && !outgoing?.writableEnded) outgoing?.destroy()
    else if (!incoming?.complete) setTimeout(() => incoming?.complete || outgoing?.destroy(), patience).unref()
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
  throw new HttpFailure(401, 'Sign in first.', { code: 'signed-out' })
}
