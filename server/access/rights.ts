import { setMaxListeners } from 'node:events'
import { HttpFailure } from '../http/failure'
import type { Caller, Holder } from './caller'

/** Tells everything that is open for somebody when their right ends. */
export class Rights {
  readonly #ends = new Map<string, AbortController>()

  callerOf({ kind, id }: Holder, way: Caller['way']): Caller {
    const mark = markOf({ kind, id })
    const end = this.#ends.get(mark) ?? new AbortController()
    // A window has dozens of calls, streams and sockets open.
    if (!this.#ends.has(mark)) setMaxListeners(0, end.signal)
    this.#ends.set(mark, end)
    return { kind, id, way, ended: end.signal }
  }

  end(holder: Holder): void {
    const end = this.#ends.get(markOf(holder))
    this.#ends.delete(markOf(holder))
    end?.abort()
  }
}

/**
 * What lets people in is written down for nobody whose right has ended. Asked in the change of the file itself: it may have waited for
 * others, and whoever ends a right then looks there for all that it has made.
 */
export function requireRight(ended: AbortSignal | undefined): void {
  if (ended?.aborted) throw new HttpFailure(401, 'Sign in first.', { code: 'signed-out' })
}

const markOf = ({ kind, id }: Holder) => `${kind} ${id}`
