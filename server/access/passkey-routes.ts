/*
 * Connects the passkey ceremonies to HTTP, in one room for signing in and one for managing
 * passkeys. A ceremony takes two calls: `start` hands out options with a request id, `finish`
 * brings that id back with the browser's answer. The page is worked out from the request at the
 * start and kept with the ceremony, so `finish` verifies against that one. Signing in by passkey
 * also needs a password to be set, since a passkey stands in for it.
 */
import { passkeyLabel, passkeyRegistration, passkeySignIn, type PasskeyStatus } from '../../src/contract/access'
import { answerJson } from '../http/answer-json'
import { arrivalOf, callerOf, describeVisitor } from '../http/arrival'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { letIn } from './let-in'
import { type Page, readPage } from './passkeys'

const largestBody = 64 * 1024

/** The relay doesn't tell which page asks, and through a tunnel nobody signs in. A passkey made there would never be of use. */
function pageOf(request: Request): Page | null {
  const { way } = arrivalOf(request)
  return way === 'relay' || way === 'tunnel' ? null : readPage(request)
}

/**
 * For calls that make no sense without a page. The status call uses `pageOf` directly, because
 * there a missing page is an ordinary answer.
 */
function requirePage(request: Request): Page {
  const page = pageOf(request)
  if (!page)
    throw new HttpFailure(
      400,
      'Passkeys need a page with a name, such as localhost. They don’t work at a bare address, through a tunnel or the relay.',
      {
        code: 'passkey-page',
      },
    )
  return page
}

/** The way in by passkey, for whoever is not signed in. */
export const passkeySignInRoom: Room<'authority'> = ({ http }, { authority: access, environment, log }) => {
  const hasPassword = () => access.password.hash() !== null

  http.get('/auth/passkey/status', ({ req }) => {
    const page = pageOf(req.raw)
    // Without a page no record matches, so the answer has a count of 0 and a null `rpID` instead
    // of an error.
    const { length } = access.passkeys.usableOn(page)
    const status = { enabled: hasPassword(), hasPasskeys: length > 0, passkeyCount: length, rpID: page?.rpID ?? null }
    return answerJson(status satisfies PasskeyStatus)
  })

  http.post('/auth/passkey/authenticate/start', async ({ req }) => {
    const page = requirePage(req.raw)
    if (!hasPassword() || access.passkeys.usableOn(page).length === 0)
      throw new HttpFailure(404, 'There is no passkey to sign in with here.')
    return answerJson(await access.passkeys.startSignIn(page))
  })

  http.post('/auth/passkey/authenticate/finish', async (context) => {
    const { requestId, response, ...wish } = await readBody(context.req.raw, passkeySignIn, largestBody)
    // Asked again although `start` did so: the password may have been removed between the two
    // calls.
    if (!hasPassword() || !pageOf(context.req.raw)) throw new HttpFailure(404, 'There is no passkey to sign in with here.')
    const guesser = access.guesserOf(context.req.raw)
    // Begun before the answer is verified. `finishSignIn` throws when it refuses, so `succeed` is
    // reached by a real sign-in only.
    access.limits.begin(guesser)
    const passkey = await access.passkeys.finishSignIn(requestId, response)
    access.limits.succeed(guesser)
    log.info('access', `${describeVisitor(context.req.raw)} signed in by the passkey ${JSON.stringify(passkey.label)}`)
    const answer = await letIn(context, access, environment.port, wish, { passkeyId: passkey.id, deviceId: passkey.madeBy })
    // The list is read anew because `letIn` was awaited. The answer goes out only if the passkey
    // still exists by now.
    if (access.passkeys.list().some(({ id }) => id === passkey.id)) return context.json(answer, 200, { 'cache-control': 'no-store' })
    // It was removed meanwhile, and this caller came in after all others had been sent away.
    await access.removePasskey(passkey.id)
    throw new HttpFailure(401, 'This passkey was not accepted.', { code: 'passkey-refused' })
  })
}

/** The passkeys themselves, for whoever is signed in. */
export const passkeysRoom: Room<'authority'> = ({ http }, { authority: access, log }) => {
  http.get('/auth/passkey', () => answerJson({ passkeys: access.passkeys.list() }))
  http.delete('/auth/passkey/:id', async (context) => {
    await access.removePasskey(context.req.param('id'), callerOf(context.req.raw))
    log.info('access', `${describeVisitor(context.req.raw)} removed a passkey`)
    return context.body(null, 204)
  })

  http.post('/auth/passkey/register/start', async ({ req }) => {
    // Checked before the body is read, so a server without a password answers 409 whatever was
    // sent. A missing page is noticed last, with 400.
    if (access.password.hash() === null) throw new HttpFailure(409, 'Set a password for the interface first.', { code: 'passkey-password' })
    const { label } = await readBody(req.raw, passkeyLabel, largestBody)
    return answerJson(await access.passkeys.startRegistration(requirePage(req.raw), label))
  })
  http.post('/auth/passkey/register/finish', async ({ req }) => {
    const { requestId, response } = await readBody(req.raw, passkeyRegistration, largestBody)
    const caller = callerOf(req.raw)
    // One caller serves two purposes: its device becomes the maker of the passkey, and its `ended`
    // signal stops the record from being written if the right ends during verification.
    const passkey = await access.passkeys.finishRegistration(requestId, response, access.deviceOf(caller), caller.ended)
    log.info('access', `${describeVisitor(req.raw)} added the passkey ${JSON.stringify(passkey.label)}`)
    return answerJson({ passkey })
  })
}
