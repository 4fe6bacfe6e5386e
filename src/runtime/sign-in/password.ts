/*
 * Signs in with a password and turns each outcome, even a lost connection, into a value the caller
 * can switch on; also ends all sessions. The request is made directly rather than through
 * `callServer`, because the status code decides the answer.
 */
import { z } from 'zod'
import { type PasswordSignIn, signedIn, tooManyTries } from '../../contract/access'
import { callServer } from '../call-server'
import type { GivenToken } from '../hosts/doubles'
import { runtimeFetch } from '../request'
import { captureRuntime } from '../runtime-guard'
import { keepWindowKey } from '../window-key'

export type SignInAnswer =
  | ({ kind: 'signed-in' } & GivenToken)
  | { kind: 'refused' }
  | { kind: 'limited'; retryAfter: number }
  | { kind: 'failed' }
  | { kind: 'unreachable' }

/** The password goes as it was typed. Never fails. */
export async function signInWithPassword(body: PasswordSignIn): Promise<SignInAnswer> {
  const runtime = captureRuntime()
  try {
    const response = await runtimeFetch('/auth/session', {
      method: 'POST',
      credentials: 'include',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
    // A body that isn't JSON becomes null, so that the status still decides and the catch below
    // isn't reached.
    const answer: unknown = await response.json().catch(() => null)
    if (response.ok) {
      // The status alone makes it a sign-in: if the body has another form, the fields are
      // undefined and the token is null.
      const { clientToken, proof, windowKey } = signedIn.safeParse(answer).data ?? {}
      if (runtime.isCurrent()) keepWindowKey(windowKey)
      return { kind: 'signed-in', clientToken: clientToken?.trim() || null, challenge: body.challenge, proof }
    }
    if (response.status === 401) return { kind: 'refused' }
    // Without a usable number in the answer, 60 stands in.
    if (response.status === 429) return { kind: 'limited', retryAfter: tooManyTries.safeParse(answer).data?.retryAfter ?? 60 }
    return { kind: 'failed' }
  } catch (error) {
    console.warn('Failed to submit UI password:', error)
    return { kind: 'unreachable' }
  }
}

/** Ends the sessions of all browsers, this one's too. */
export async function signOutEverywhere(): Promise<void> {
  await callServer('/auth/sign-out-everywhere', z.unknown(), { method: 'POST' })
}
