import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { proveToken } from '../../src/lib/token-proof'
import type { JsonFile } from '../storage/json-file'
import type { Way } from './caller'
import { hashSecret, makeSecret } from './secrets'

const hour = 60 * 60_000
const month = 30 * 24 * hour

/** A browser that has signed in. Only the hashes of its cookie and key are kept. */
export const signInRecord = z.object({
  id: z.string(),
  hash: z.string(),
  /**
   * Browsers send a cookie to every port of its host, so to other people's programs, too. It counts only beside this key, which the page
   * keeps for itself. Guests of a tunnel have none: their host has no other ports.
   */
  keyHash: z.string().optional(),
  /** Of the passkey by which somebody came, if any: it ends with that. */
  passkeyId: z.string().optional(),
  /** The device that has made that passkey. Noted here, as the passkey may be gone before the sign-in. */
  deviceId: z.string().optional(),
  /** Sign-ins of a tunnel's guests count there alone, and the others everywhere else. */
  isGuest: z.boolean(),
  createdAt: z.number(),
  expiresAt: z.number(),
})
export type SignIn = z.output<typeof signInRecord>

/** By which passkey somebody came, and which device has made that. */
export type PasskeyOrigin = Pick<SignIn, 'passkeyId' | 'deviceId'>

export type SignInFile = { password: string | null; signIns: SignIn[] }

export class SignIns {
  /** Messengers open a link to preview it, and never come back with the cookie. */
  readonly #seenGuests = new Set<string>()
  /** The disk had no room for them, and whoever comes to make some must get in. */
  #unwritten: SignIn[] = []

  constructor(
    private readonly file: JsonFile<SignInFile>,
    private readonly onEnd: (id: string) => void,
  ) {}

  get #all(): readonly SignIn[] {
    return [...this.file.value.signIns, ...this.#unwritten]
  }

  /** Answers the cookie's value, the key and for how long they hold; without a time the browser forgets the cookie when it is closed. */
  async begin(
    isTrusted: boolean,
    origin: PasskeyOrigin = {},
    now = Date.now(),
  ): Promise<{ cookie: string; windowKey: string; maxAge?: number }> {
    const lifetime = isTrusted ? month : 12 * hour
    const name = makeSecret()
    const windowKey = `${name}.${this.#sign(name)}`
    const { cookie } = await this.#add({ isGuest: false, keyHash: hashSecret(windowKey), ...origin }, now + lifetime, now)
    return { cookie, windowKey, ...(isTrusted && { maxAge: lifetime / 1000 }) }
  }

  /** Whether the key is one that was given out here since the password is what it is. Its sign-in may be over. */
  isOwnKey(windowKey: string): boolean {
    const [name = '', signature] = windowKey.split('.')
    return signature === this.#sign(name)
  }

  /** Nobody outside knows the hash of the password, which has a salt. */
  #sign(name: string): string {
    return proveToken(this.file.value.password ?? '', name)
  }

  /** Somebody who came by the link of a tunnel. */
  async beginAsGuest(lifetime: number, now = Date.now()): Promise<{ cookie: string; maxAge: number }> {
    return { ...(await this.#add({ isGuest: true }, now + lifetime, now)), maxAge: Math.floor(lifetime / 1000) }
  }

  async #add(kind: Pick<SignIn, 'isGuest' | 'keyHash'> & PasskeyOrigin, expiresAt: number, now: number): Promise<{ cookie: string }> {
    const cookie = makeSecret()
    const signIn = { id: randomUUID(), hash: hashSecret(cookie), ...kind, createdAt: now, expiresAt }
    await this.#change((all) => [...all, signIn]).catch(() => void this.#unwritten.push(signIn))
    return { cookie }
  }

  find(cookie: string, way: Way, windowKey: string | null, now = Date.now()): SignIn | null {
    const hash = hashSecret(cookie)
    const found = this.#all.find((one) => one.hash === hash)
    if (!found || found.expiresAt <= now || found.isGuest !== (way === 'tunnel')) return null
    if (!found.isGuest && (windowKey === null || found.keyHash !== hashSecret(windowKey))) return null
    if (found.isGuest) this.#seenGuests.add(found.id)
    return found
  }

  isValid(id: string, now = Date.now()): boolean {
    return this.#all.some((one) => one.id === id && one.expiresAt > now)
  }

  originOf(id: string): PasskeyOrigin {
    return this.#all.find((one) => one.id === id) ?? {}
  }

  guests(now = Date.now()): SignIn[] {
    return this.#all.filter(({ id, expiresAt }) => this.#seenGuests.has(id) && expiresAt > now)
  }

  /** Ends those that it names, and all whose time is up. */
  async end(isMeant: (signIn: SignIn) => boolean, now = Date.now()): Promise<void> {
    const isOver = (one: SignIn) => one.expiresAt <= now || isMeant(one)
    const drop = (all: SignIn[]) => {
      const ended = all.filter(isOver)
      // Before anything is written: the call that ends its own sign-in is then still answered.
      for (const { id } of ended) this.onEnd(id)
      return ended.length === 0 ? all : all.filter((one) => !ended.includes(one))
    }
    this.#unwritten = drop(this.#unwritten)
    await this.#change(drop)
  }

  #change(update: (signIns: SignIn[]) => SignIn[]): Promise<void> {
    return this.file.change((value) => {
      const signIns = update(value.signIns)
      return signIns === value.signIns ? value : { ...value, signIns }
    })
  }
}
