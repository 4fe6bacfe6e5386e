import { isIPv6 } from 'node:net'
import { HttpFailure } from '../http/failure'
import type { Arrival } from './caller'

const freeTries = 5
const minute = 60_000
const longestWait = 15 * minute
/** Somebody who has not tried for so long begins anew. */
const memory = 24 * 60 * minute
const mostAddresses = 10_000

type Entry = { tries: number; last: number; blockedUntil: number }

/** Slows down whoever guesses passwords. Those who are signed in notice nothing of it. */
export class GuessLimits {
  readonly #entries = new Map<string, Entry>()

  /** Counts a try before its result is known, so that many at the same time are no way round. */
  begin(arrival: Arrival, now = Date.now()): void {
    const key = keyOf(arrival)
    const { tries, last, blockedUntil } = this.#entries.get(key) ?? { tries: 0, last: now, blockedUntil: 0 }
    if (blockedUntil > now) {
      const retryAfter = Math.ceil((blockedUntil - now) / 1000)
      throw new HttpFailure(429, 'Too many wrong passwords. Wait a little before you try again.', { code: 'too-many-guesses', retryAfter })
    }
    const count = now - last > memory ? 1 : tries + 1
    const wait = count < freeTries ? 0 : Math.min(longestWait, minute * 2 ** (count - freeTries))
    // Set anew, so that the first one is always the oldest.
    this.#entries.delete(key)
    this.#entries.set(key, { tries: count, last: now, blockedUntil: now + wait })
    if (this.#entries.size > mostAddresses) this.#entries.delete(this.#entries.keys().next().value!)
  }

  succeed(arrival: Arrival): void {
    this.#entries.delete(keyOf(arrival))
  }
}

/** Strangers open as many channels of the relay as they like. A machine has one key for itself. */
function keyOf({ way, address }: Arrival): string {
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
