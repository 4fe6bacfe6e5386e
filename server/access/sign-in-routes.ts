/*
 * Tells a browser whether it is signed in, and turns a password into a session or a device token.
 * Signing in goes through fixed steps: tunnels are refused, a server without a password recognises
 * callers by other means, and otherwise the try is counted, compared and let in. The second room,
 * for those already signed in, ends all sign-ins by password and hands out URL tokens.
 */
import { passwordSignIn, type SessionAuth } from '../../src/contract/access'
import { terminalTokenScope } from '../../src/contract/terminal'
import { answerJson } from '../http/answer-json'
import { arrivalOf, callerOf, describeVisitor } from '../http/arrival'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { giveToken, letIn } from './let-in'
import { clearSessionCookie } from './session-cookie'

const largestBody = 16 * 1024
const fresh = { 'cache-control': 'no-store' }

/** Whether somebody is signed in, and the way in by password. */
export const signInRoom: Room<'authority'> = ({ http }, { authority: access, environment, log }) => {
  http.get('/auth/session', async (context) => {
    const caller = await access.identify(context.req.raw, { allowUrlToken: false })
    if (caller) {
      // A caller of the kind `local` is reported as `disabled`, a client with its scope. Any other
      // kind adds nothing to `authenticated: true`.
      const kind = caller.kind === 'local' ? { disabled: true as const } : caller.kind === 'client' ? { scope: 'client' as const } : {}
      return context.json<SessionAuth>({ authenticated: true, ...kind }, 200, fresh)
    }
    const isTunnel = arrivalOf(context.req.raw).way === 'tunnel'
    // Both reasons can apply at once. A field is present only if it is true, so the page needs to
    // check for its presence alone.
    const reason = {
      ...(isTunnel && { tunnelLocked: true as const }),
      ...(access.password.hash() === null && { noPassword: true as const }),
    }
    return context.json<SessionAuth>({ authenticated: false, error: 'Sign in first.', ...reason }, 401, fresh)
  })

  http.post('/auth/session', async (context) => {
    const { password, ...wish } = await readBody(context.req.raw, passwordSignIn, largestBody)
    const arrival = arrivalOf(context.req.raw)
    const asDevice = wish.issueClientToken ? ` as the device ${JSON.stringify(wish.clientLabel || wish.deviceName || '')}` : ''
    // Only builds the failure; the callers throw it. That keeps `authenticated: false` in all
    // refusals of this call, as in the answer of the GET.
    const refuse = (error: string, more: object = {}) => new HttpFailure(401, error, { authenticated: false, ...more })
    if (arrival.way === 'tunnel') throw refuse('Only a link from the owner of this server lets you in here.', { tunnelLocked: true })
    // Kept for the comparison after `letIn`. If another hash is in place by then, the caller is
    // refused although the password matched the earlier one.
    const hash = access.password.hash()
    if (hash === null) {
      // With no password set, the one that was sent is not looked at. The caller has to be known
      // already, and can only gain a device token here.
      const caller = await access.identify(context.req.raw, { allowUrlToken: false })
      if (!caller) throw refuse('This server has no password to sign in with.')
      // Such a caller has access as it is, so there is nothing to hand out and no session is
      // begun.
      if (!wish.issueClientToken) return answerJson({})
      const given = await giveToken(access, wish, access.deviceOf(caller), caller.ended)
      log.info('access', `${describeVisitor(context.req.raw)} came without a password${asDevice}`)
      return answerJson(given)
    }

    const guesser = access.guesserOf(context.req.raw)
    // Has to come before the slow comparison, so that tries running side by side are counted too.
    // A wrong password throws before `succeed` is reached.
    access.limits.begin(guesser)
    if (!(await access.password.matches(password))) {
      log.warn('access', `${describeVisitor(context.req.raw)} tried a wrong password`)
      throw refuse('This password is wrong.')
    }
    access.limits.succeed(guesser)
    log.info('access', `${describeVisitor(context.req.raw)} signed in${asDevice}`)
    // The desktop application has no key by which a device is known again. It shows its token, and keeps the name it was given.
    const clientLabel = (!wish.dedupeKey && access.formerLabelOf(context.req.raw)) || wish.clientLabel
    const answer = await letIn(context, access, environment.port, { ...wish, clientLabel })
    if (access.password.hash() === hash) return context.json(answer, 200, fresh)
    // The password was changed while it was being compared, and this caller came in after all others had been sent away.
    await access.endByPassword()
    throw refuse('This password is wrong.')
  })
}

/** For whoever is signed in. */
export const signedInRoom: Room<'authority'> = ({ http }, { authority: access, environment }) => {
  http.post('/auth/sign-out-everywhere', async (context) => {
    // The caller's own browser is included, so its cookie for this port is cleared as well.
    await access.endByPassword()
    clearSessionCookie(context, environment.port)
    return context.body(null, 204)
  })

  http.post('/auth/url-token', (context) => {
    const scope = context.req.query('scope')
    // A missing or empty scope passes and is handed on as it is. Of the named ones only the
    // terminal's is known.
    if (scope && scope !== terminalTokenScope) throw new HttpFailure(400, `There are no URL tokens for "${scope}".`)
    return answerJson(access.mintUrlToken(callerOf(context.req.raw), scope))
  })
}
