import { isIPv6 } from 'node:net'
import { HttpFailure } from '../http/failure'
import type { Arrival } from './caller'

const freeTries = 5
/** Of all who come by one proxy. */
const freeTriesTogether = 50
const minute = 60_000
const longestWait = 15 * minute
/** Somebody who has not tried for so long begins anew. */
const memory = 24 * 60 * minute
const mostAddresses = 10_000

type Entry = { tries: number; last: number; blockedUntil: number }

/** Whoever tries. `known`: a browser or device that was let in before. */
export type Guesser = Pick<Arrival, 'way' | 'address' | 'source'> & { known?: string }

type Limit = { key: string; free: number }

/** Slows down whoever guesses passwords. Those who are signed in notice nothing of it. */
export class GuessLimits {
  readonly #entries = new Map<string, Entry>()

  /** Counts a try before its result is known, so that many at the same time are no way round. */
  begin(guesser: Guesser, now = Date.now()): void {
    const limits = limitsFor(guesser)
    const blockedUntil = Math.max(...limits.map(({ key }) => this.#entries.get(key)?.blockedUntil ?? 0))
    if (blockedUntil > now) {
      const retryAfter = Math.ceil((blockedUntil - now) / 1000)
      throw new HttpFailure(429, 'Too many wrong passwords. Wait a little before you try again.', { code: 'too-many-guesses', retryAfter })
    }
    for (const limit of limits) this.#count(limit, now)
  }

  #count({ key, free }: Limit, now: number): void {
    const { tries, last } = this.#entries.get(key) ?? { tries: 0, last: now }
    const count = now - last > memory ? 1 : tries + 1
    const wait = count < free ? 0 : Math.min(longestWait, minute * 2 ** (count - free))
    // Set anew, so that the first one is always the oldest.
    this.#entries.delete(key)
    this.#entries.set(key, { tries: count, last: now, blockedUntil: now + wait })
    if (this.#entries.size > mostAddresses) this.#entries.delete(this.#entries.keys().next().value!)
  }

  succeed(guesser: Guesser): void {
    const [own, shared] = limitsFor(guesser)
    this.#entries.delete(own.key)
    const entry = shared && this.#entries.get(shared.key)
    // Others may go on guessing.
    if (entry) Object.assign(entry, { tries: entry.tries - 1, blockedUntil: 0 })
  }
}

/** Nobody locks out those who have been here before, nor the neighbours behind the same proxy. As they may be made up, these share a wider limit. */
function limitsFor({ known, source, ...arrival }: Guesser): [own: Limit, ...shared: Limit[]] {
  if (known !== undefined) return [{ key: `known ${known}`, free: freeTries }]
  const key = keyOf(arrival)
  return source === undefined
    ? [{ key, free: freeTries }]
    : [
        { key: `${key} ${source}`, free: freeTries },
        { key: `${key} together`, free: freeTriesTogether },
      ]
}

/** Strangers open as many channels of the relay as they like. A machine has one key for itself. */
function keyOf({ way, address }: Pick<Arrival, 'way' | 'address'>): string {
  if (way === 'relay' || way === 'machine') return way
  // Other accounts of this machine.
  if (address.startsWith('127.')) return '127'
  return networkOf(address)
}

/** Of IPv6 whoever has one address has as many as they like. */
export function networkOf(address: string): string {
  if (!isIPv6(address)) return address
  const [front = '', back] = address.replace(/%.*/, '').split('::')
  const groups = front.split(':').filter(Boolean)
  const missing = back === undefined ? 0 : 8 - groups.length - back.split(':').filter(Boolean).length
  return [...groups, ...Array<string>(missing).fill('0'), ...(back ?? '').split(':')].slice(0, 4).join(':')
}
