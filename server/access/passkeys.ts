/*
 * Runs the WebAuthn ceremonies and keeps the resulting passkeys in a JSON file. A start method
 * creates options through the library and leaves the challenge, page and label in memory under a
 * random request id. The matching finish method takes that entry out, has the browser's answer
 * verified against it and then changes the file. Ceremonies in progress are therefore lost with
 * the process, while the passkeys stay.
 */
import type { AuthenticationResponseJSON, AuthenticatorTransportFuture, RegistrationResponseJSON } from '@simplewebauthn/server'
import { createHash, randomUUID } from 'node:crypto'
import { isIP } from 'node:net'
import { hostname } from 'node:os'
import { z } from 'zod'
import { type Passkey, passkey, type PasskeyCeremony } from '../../src/contract/access'
import { parseUrl } from '../../src/lib/parse-url'
import { HttpFailure } from '../http/failure'
import type { JsonFile } from '../storage/json-file'
import { requireRight } from './rights'

export const passkeyRecord = passkey.extend({
  publicKey: z.string(),
  /** How often it was used, as far as it counts: a copy falls behind. */
  counter: z.number(),
  transports: z.array(z.string()).default([]),
  /** The device that has made it, and that it ends with. Without one somebody who knew the password did, and it ends with that. */
  madeBy: z.string().optional(),
})
export type PasskeyRecord = z.output<typeof passkeyRecord>

/** Where a ceremony takes place. A passkey works only under the host name it was made for, and never under a bare address. */
export type Page = { origin: string; rpID: string }

export function readPage(request: Request): Page | null {
  const url = parseUrl(request.headers.get('origin') ?? `http://${request.headers.get('host') ?? ''}`)
  if (!url || !/^https?:$/.test(url.protocol) || isIP(url.hostname.replace(/^\[|\]$/g, '')) !== 0) return null
  return { origin: url.origin, rpID: url.hostname }
}

/**
 * `label` also tells the two kinds apart: null means signing in, a string means registration, even
 * an empty one. Compare it with null, not by truthiness.
 */
type Ceremony = Page & { challenge: string; label: string | null; expiresAt: number }

/**
 * In milliseconds. It serves both as the timeout given to the browser and as the lifetime of the
 * entry kept here.
 */
const patience = 5 * 60_000
const mostCeremonies = 1000
/** A passkey stands for the password, so its owner has to prove themselves to it. */
const verification = { userVerification: 'required' } as const
/**
 * Loaded when a ceremony first needs it, not at the start of the server. Later calls get the same
 * module from the cache.
 */
const loadLibrary = () => import('@simplewebauthn/server')

export class Passkeys {
  readonly #ceremonies = new Map<string, Ceremony>()

  constructor(
    private readonly file: JsonFile<PasskeyRecord[]>,
    private readonly serverId: string,
  ) {}

  list(): Passkey[] {
    return this.file.value.map(describe)
  }

  usableOn(page: Page | null): PasskeyRecord[] {
    return this.file.value.filter(({ rpID }) => rpID === page?.rpID)
  }

  has(id: string): boolean {
    return this.file.value.some((one) => one.id === id)
  }

  makerOf(id: string): string | undefined {
    return this.file.value.find((one) => one.id === id)?.madeBy
  }

  /** Answers the ids of those that are gone. */
  async remove(isMeant: (passkey: PasskeyRecord) => boolean): Promise<string[]> {
    // The matches are fixed here and then removed by id from the list that the change is handed.
    // Without a match the file is not written.
    const gone = this.file.value.filter(isMeant).map(({ id }) => id)
    if (gone.length > 0) await this.file.change((all) => all.filter(({ id }) => !gone.includes(id)))
    return gone
  }

  /**
   * The user id is the SHA-256 of the server id, so it is the same for all registrations while
   * that id stays. Passkeys already made for this host name are excluded, which lets an
   * authenticator decline to make a second one.
   */
  async startRegistration(page: Page, label: string): Promise<PasskeyCeremony> {
    const { generateRegistrationOptions } = await loadLibrary()
    const options = await generateRegistrationOptions({
      rpName: 'Morvalen',
      rpID: page.rpID,
      userName: `Morvalen on ${hostname()}`,
      userID: new Uint8Array(createHash('sha256').update(this.serverId).digest()),
      excludeCredentials: this.usableOn(page).map(nameCredential),
      authenticatorSelection: { residentKey: 'preferred', ...verification },
      timeout: patience,
    })
    return this.#begin(page, label, options)
  }

  /** `ended`: of whoever makes it. */
  async finishRegistration(requestId: string, response: unknown, madeBy?: string, ended?: AbortSignal): Promise<Passkey> {
    // Uses up the challenge before anything is verified, so a failed attempt has to begin again
    // with a new start call.
    const { challenge, origin, rpID, label } = this.#end(requestId, (one) => one.label !== null)
    const { verifyRegistrationResponse } = await loadLibrary()
    const { registrationInfo } = await verifyRegistrationResponse({
      response: response as RegistrationResponseJSON,
      expectedChallenge: challenge,
      expectedOrigin: origin,
      expectedRPID: rpID,
    }).catch(refuse)
    if (!registrationInfo) return refuse()
    const { id, publicKey, counter, transports = [] } = registrationInfo.credential
    const record: PasskeyRecord = {
      id,
      label: label || 'This device',
      rpID,
      createdAt: Date.now(),
      publicKey: Buffer.from(publicKey).toString('base64url'),
      counter,
      transports,
      madeBy,
    }
    // Verification took several awaits, in which the maker's right may have ended, so it is
    // checked right before the new list is returned. A record with the same id is replaced, not
    // doubled.
    await this.file.change((all) => {
      requireRight(ended)
      return [...all.filter((one) => one.id !== id), record]
    })
    return describe(record)
  }

  async startSignIn(page: Page): Promise<PasskeyCeremony> {
    const { generateAuthenticationOptions } = await loadLibrary()
    const allowCredentials = this.usableOn(page).map(nameCredential)
    return this.#begin(
      page,
      null,
      await generateAuthenticationOptions({ rpID: page.rpID, allowCredentials, timeout: patience, ...verification }),
    )
  }

  /** Rejects unless it is answered by a passkey that was made here; answers which. */
  async finishSignIn(requestId: string, response: unknown): Promise<PasskeyRecord> {
    const { challenge, origin, rpID } = this.#end(requestId, (one) => one.label === null)
    const answer = response as AuthenticationResponseJSON
    // The id comes from the browser, but `rpID` comes from the kept ceremony. A passkey made for
    // another host name is thus refused before any signature is looked at.
    const held = this.file.value.find((one) => one.id === answer.id && one.rpID === rpID)
    if (!held) return refuse()
    const { verifyAuthenticationResponse } = await loadLibrary()
    const { verified, authenticationInfo } = await verifyAuthenticationResponse({
      response: answer,
      expectedChallenge: challenge,
      expectedOrigin: origin,
      expectedRPID: rpID,
      credential: { id: held.id, publicKey: new Uint8Array(Buffer.from(held.publicKey, 'base64url')), counter: held.counter },
    }).catch(refuse)
    if (!verified) refuse()
    // The library refuses a counter that has not grown, unless it is zero on both sides: with 7
    // stored, another 7 fails. The next comparison depends on this value being saved.
    const use = { counter: authenticationInfo.newCounter, lastUsedAt: Date.now() }
    // Mapping leaves the list as it is if the passkey was removed meanwhile, so signing in can't
    // bring it back.
    await this.file.change((all) => all.map((one) => (one.id === held.id ? { ...one, ...use } : one)))
    // The record as it was before this use, with the old counter. Its id, label and maker, which
    // the route reads, are not touched by the change.
    return held
  }

  #begin({ origin, rpID }: Page, label: string | null, options: { challenge: string }): PasskeyCeremony {
    const requestId = randomUUID()
    // A `Map` keeps the order of insertion and the ids are new each time, so its first key is the
    // oldest ceremony. The 1001st entry pushes out the first.
    this.#ceremonies.set(requestId, { origin, rpID, label, challenge: options.challenge, expiresAt: Date.now() + patience })
    // Strangers may begin as many as they like. The oldest make room.
    if (this.#ceremonies.size > mostCeremonies) this.#ceremonies.delete(this.#ceremonies.keys().next().value!)
    return { requestId, optionsJSON: { ...options } }
  }

  /** Each challenge is good for one answer. */
  #end(requestId: string, isMeant: (ceremony: Ceremony) => boolean): Ceremony {
    // Taken out before it is checked, so an expired answer or one of the wrong kind uses it up
    // too. No await lies between reading and deleting, so two answers at once can't both get it.
    const ceremony = this.#ceremonies.get(requestId)
    this.#ceremonies.delete(requestId)
    if (ceremony && isMeant(ceremony) && ceremony.expiresAt > Date.now()) return ceremony
    throw new HttpFailure(400, 'This took too long. Start again.', { code: 'too-late' })
  }
}

/**
 * Gives the same answer for whatever went wrong. Returning `never` lets it serve as a `catch`
 * handler without changing the type of the awaited result.
 */
function refuse(): never {
  throw new HttpFailure(401, 'This passkey was not accepted.', { code: 'passkey-refused' })
}

const nameCredential = ({ id, transports }: PasskeyRecord) => ({ id, transports: transports as AuthenticatorTransportFuture[] })

/**
 * Drops by name what must not leave the server. A field added to `passkeyRecord` passes through to
 * the answers unless it is listed here as well, and the compiler won't complain.
 */
function describe({ publicKey: _key, counter: _counter, transports: _transports, madeBy: _maker, ...record }: PasskeyRecord): Passkey {
  return record
}
