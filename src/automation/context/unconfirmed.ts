import { randomId } from '../../lib/random-id'
import { getRuntimeKey } from '../../runtime/endpoint'

const unconfirmed = new Map<string, { id: string; at: number }>()
const mostKept = 50
/** In milliseconds. Whoever writes the same later means something new: the former one may be done, or say something else by now. */
const longestRepetition = 5 * 60_000

/**
 * Gives something new its id, and rejects as `send` does. The server may have taken it all the same, with only the answer lost: so the same
 * words get the same id when they are sent again, and are no second entry.
 */
export async function sendWithId<Result>(words: unknown, send: (id: string) => Promise<Result>): Promise<Result> {
  const key = JSON.stringify([getRuntimeKey(), words])
  const former = unconfirmed.get(key)
  const id = former && Date.now() - former.at < longestRepetition ? former.id : randomId()
  unconfirmed.delete(key)
  try {
    return await send(id)
  } catch (error) {
    unconfirmed.set(key, { id, at: Date.now() })
    if (unconfirmed.size > mostKept) unconfirmed.delete(unconfirmed.keys().next().value!)
    throw error
  }
}
