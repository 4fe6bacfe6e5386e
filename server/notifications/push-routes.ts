/*
 * Exposes the push service over HTTP under `/api/push`. Handlers that take a body read it against
 * a schema of the contract with one shared size limit, then hand it to `push`, which holds the
 * state; nothing is kept here. Subscribing and registering also pass on the caller, because the
 * entry holds only as long as that caller's right.
 */
import { phoneRegistration, phoneUnregistration, pushActivity, pushSubscription, pushUnsubscription } from '../../src/contract/push'
import { answerJson } from '../http/answer-json'
import { callerOf } from '../http/arrival'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'

const largestBody = 16 * 1024
const done = () => new Response(null, { status: 204 })

export const pushRoom: Room = ({ http }, { push }) => {
  http.get('/api/push/key', () => answerJson({ publicKey: push.publicKey }))

  http.post('/api/push/subscriptions', async ({ req }) => {
    const subscription = await readBody(req.raw, pushSubscription, largestBody)
    // Has to come before `subscribe`, which stores the endpoint without looking at it. Sending
    // checks the address once more.
    if (!push.allows(subscription.endpoint)) throw new HttpFailure(400, 'This browser names a push service that can’t be used.')
    await push.subscribe(subscription, callerOf(req.raw))
    return answerJson({ ok: true })
  })

  http.delete('/api/push/subscriptions', async ({ req }) => {
    // An endpoint that nobody subscribed leaves the list as it is and still gets 204, so a
    // repeated call does no harm.
    await push.unsubscribe((await readBody(req.raw, pushUnsubscription, largestBody)).endpoint)
    return done()
  })

  http.get('/api/push/phones', () => answerJson({ reachable: push.phones.areReachable }))

  http.post('/api/push/phones', async ({ req }) => {
    await push.phones.register(await readBody(req.raw, phoneRegistration, largestBody), callerOf(req.raw))
    return answerJson({ ok: true })
  })

  http.delete('/api/push/phones', async ({ req }) => {
    await push.phones.remove((await readBody(req.raw, phoneUnregistration, largestBody)).token)
    return done()
  })

  http.post('/api/push/activity', async ({ req }) => {
    // The window then subscribes anew, as after its user has signed in again.
    if (!push.noteActivity(await readBody(req.raw, pushActivity, largestBody))) throw new HttpFailure(404, 'This device is not subscribed.')
    return done()
  })
}
