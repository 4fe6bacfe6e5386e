/*
 * Hands out random tokens that stand for a caller, and finds that caller again by the token itself
 * or by an address signed with it. They are held in memory, so they end with the process. Signed
 * addresses go through `find` as well, so expiry and the caller's end count for both.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { UrlToken } from '../../src/contract/access'
import { urlTokenParameter } from '../../src/contract/url-token'
import { nameOfToken, signAddress } from '../../src/lib/signed-address'
import type { Caller } from './caller'

const lifetime = 60 * 60_000

/** Short-lived tokens for addresses that can't carry a header. They speak for the caller who asked for them. */
export class UrlTokens {
  readonly #callers = new Map<string, { caller: Caller; scope: string; expiresAt: number }>()

  mint(caller: Caller, scope = '', now = Date.now()): UrlToken {
    // Expired entries are removed only here; until then `find` refuses them by their time.
    for (const [token, entry] of this.#callers) if (entry.expiresAt <= now) this.#callers.delete(token)
    const token = randomBytes(32).toString('base64url')
    const expiresAt = now + lifetime
    this.#callers.set(token, { caller, scope, expiresAt })
    return { token, expiresAt }
  }

  find(token: string, scope = '', now = Date.now()): Caller | null {
    const entry = this.#callers.get(token)
    return entry && entry.scope === scope && entry.expiresAt > now && !entry.caller.ended.aborted ? entry.caller : null
  }

  /** Of an address that was signed with one of them. */
  findSigner(path: string, query: URLSearchParams): Caller | null {
    const shown = query.get(urlTokenParameter) ?? ''
    const token = [...this.#callers.keys()].find((one) => shown.startsWith(`${nameOfToken(one)}.`))
    // The signature can't cover itself, so its own parameter is left out.
    const signed = [...query].filter(([name]) => name !== urlTokenParameter)
    // Looked up with the default scope: a token minted for another one doesn't count here.
    return token !== undefined && isSame(signAddress(token, path, signed), shown) ? this.find(token) : null
  }
}

function isSame(expected: string, shown: string): boolean {
  const [one, other] = [Buffer.from(expected), Buffer.from(shown)]
  // `timingSafeEqual` throws on unequal lengths, so these are compared first.
  return one.length === other.length && timingSafeEqual(one, other)
}
