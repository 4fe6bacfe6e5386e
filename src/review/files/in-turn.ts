import { fewAtATime } from '../../lib/in-turn'
import { untilPainted } from '../../ui/after-paint'

/** Hundreds of files may be opened at once. The server reads a few at a time, in the order in which they came near the screen. */
export const inTurn = fewAtATime(4)

let drawn = Promise.resolve()

/** Diffs that arrive together are drawn one after the other: the first is seen sooner, and whoever scrolls needn't wait for all. */
export function inOwnFrame(): Promise<void> {
  const own = drawn
  drawn = own.then(untilPainted)
  return own
}
