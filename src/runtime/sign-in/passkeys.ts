/*
 * Manages the passkeys of the server's user, and registers or signs in with one. Both ceremonies
 * take the same path: the server starts one and gives options, the browser turns them into a
 * credential, and the server checks it under the same `requestId`. They share one abort
 * controller, so a new ceremony ends the one before it.
 */
import { z } from 'zod'
import {
  passkeyCeremony,
  passkeyList,
  passkeyRegistered,
  passkeyStatus,
  signedIn,
  type ClientRequest,
  type Passkey,
  type PasskeyStatus,
} from '../../contract/access'
import { callServer } from '../call-server'
import type { GivenToken } from '../hosts/doubles'
import { captureRuntime } from '../runtime-guard'
import { keepWindowKey } from '../window-key'

// Passkeys: the browser keeps them, and the server knows their public half. The browser speaks the server's JSON itself.

export const defaultPasskeyStatus: PasskeyStatus = { enabled: false, hasPasskeys: false, passkeyCount: 0, rpID: null }

/** Whether this page can use passkeys at all. Browsers offer them only over https and on this device. */
export function arePasskeysSupported(): boolean {
  // `typeof` keeps this from throwing where the class doesn't exist. The two parse functions are
  // asked for separately because some browsers know passkeys but not these newer helpers, which
  // the ceremonies depend on.
  return (
    isSecureContext &&
    typeof PublicKeyCredential === 'function' &&
    typeof PublicKeyCredential.parseRequestOptionsFromJSON === 'function' &&
    typeof PublicKeyCredential.parseCreationOptionsFromJSON === 'function'
  )
}

export function readPasskeyStatus(): Promise<PasskeyStatus> {
  return callServer('/auth/passkey/status', passkeyStatus)
}

export async function listPasskeys(): Promise<Passkey[]> {
  return (await callServer('/auth/passkey', passkeyList)).passkeys
}

export async function removePasskey(id: string): Promise<void> {
  // The id is escaped so that a character such as `/` can't change the path. Whatever the server
  // answers is accepted, as nothing is read from it.
  await callServer(`/auth/passkey/${encodeURIComponent(id)}`, z.unknown(), { method: 'DELETE' })
}

// ---- ceremonies: the browser asks the person, one question at a time

let running: AbortController | null = null

export function cancelPasskeyCeremony(): void {
  running?.abort()
  running = null
}

/** The person has closed the browser's question, or the window has taken it back. */
export function isPasskeyCeremonyCancelled(error: unknown): boolean {
  return error instanceof DOMException && (error.name === 'NotAllowedError' || error.name === 'AbortError')
}

async function perform<Answer>(ceremony: (signal: AbortSignal) => Promise<Answer>): Promise<Answer> {
  // Has to come before the new controller is set, or it would abort the ceremony that is just
  // starting.
  cancelPasskeyCeremony()
  const own = (running = new AbortController())
  try {
    return await ceremony(own.signal)
  } finally {
    // A ceremony that was replaced gets here after its successor has begun. Clearing `running`
    // without this check would leave the successor beyond the reach of `cancelPasskeyCeremony`.
    if (running === own) running = null
  }
}

export function registerPasskey(): Promise<Passkey> {
  return perform(async (signal) => {
    // The name the passkey is registered under; an empty user agent falls back to the fixed text.
    const label = navigator.userAgent || 'This device'
    const { requestId, optionsJSON } = await callServer('/auth/passkey/register/start', passkeyCeremony, {
      method: 'POST',
      body: { label },
      signal,
    })
    const publicKey = PublicKeyCredential.parseCreationOptionsFromJSON(optionsJSON as unknown as PublicKeyCredentialCreationOptionsJSON)
    const response = toJson(await navigator.credentials.create({ publicKey, signal }))
    // Carries no signal: once the browser has made the credential, cancelling doesn't abort this
    // last request.
    return (await callServer('/auth/passkey/register/finish', passkeyRegistered, { method: 'POST', body: { requestId, response } })).passkey
  })
}

/** Answers the token that was asked for with `issueClientToken`. */
export function signInWithPasskey(client: ClientRequest & { trustDevice: boolean }): Promise<GivenToken> {
  // Captured before the first wait, so that it stands for the server on which the sign-in began.
  const runtime = captureRuntime()
  return perform(async (signal) => {
    const { requestId, optionsJSON } = await callServer('/auth/passkey/authenticate/start', passkeyCeremony, { method: 'POST', signal })
    const publicKey = PublicKeyCredential.parseRequestOptionsFromJSON(optionsJSON as unknown as PublicKeyCredentialRequestOptionsJSON)
    const response = toJson(await navigator.credentials.get({ publicKey, signal }))
    const call = { method: 'POST', body: { requestId, response, ...client } }
    const { clientToken, proof, windowKey } = await callServer('/auth/passkey/authenticate/finish', signedIn, call)
    // The person may take long to answer; if the window has changed server meanwhile, the key
    // belongs to the old one and is not kept.
    if (runtime.isCurrent()) keepWindowKey(windowKey)
    return { clientToken: clientToken?.trim() || null, challenge: client.challenge, proof }
  })
}

function toJson(credential: Credential | null): unknown {
  // `create` and `get` may answer null. The error's name makes `isPasskeyCeremonyCancelled` treat
  // this like a question the person has closed.
  if (!(credential instanceof PublicKeyCredential)) throw new DOMException('The browser has made no passkey.', 'NotAllowedError')
  return credential.toJSON()
}
