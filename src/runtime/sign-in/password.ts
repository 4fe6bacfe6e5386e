import { z } from 'zod'
import { type PasswordSignIn, signedIn, tooManyTries } from '../../contract/access'
import { callServer } from '../call-server'
import { runtimeFetch } from '../request'

export type SignInAnswer =
  | { kind: 'signed-in'; clientToken: string | null }
  | { kind: 'refused' }
  | { kind: 'limited'; retryAfter: number }
  | { kind: 'failed' }
  | { kind: 'unreachable' }

/** The password goes as it was typed. Never fails. */
export async function signInWithPassword(body: PasswordSignIn): Promise<SignInAnswer> {
  try {
    const response = await runtimeFetch('/auth/session', {
      method: 'POST',
      credentials: 'include',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
    const answer: unknown = await response.json().catch(() => null)
    if (response.ok) return { kind: 'signed-in', clientToken: signedIn.safeParse(answer).data?.clientToken?.trim() || null }
    if (response.status === 401) return { kind: 'refused' }
    if (response.status === 429) return { kind: 'limited', retryAfter: tooManyTries.safeParse(answer).data?.retryAfter ?? 60 }
    return { kind: 'failed' }
  } catch (error) {
    console.warn('Failed to submit UI password:', error)
    return { kind: 'unreachable' }
  }
}

/** Ends the sessions of all browsers, this one's too. */
export async function signOutEverywhere(): Promise<void> {
  await callServer('/auth/sign-out-everywhere', z.unknown(), { method: 'POST', failure: 'Could not sign out.' })
}
