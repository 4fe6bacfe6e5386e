import { fewAtATime } from '../../lib/in-turn'

/** Hundreds of files may be opened at once. The server reads a few at a time, in the order in which they came near the screen. */
export const inTurn = fewAtATime(4)

let drawn = Promise.resolve()

/** Diffs that arrive together are drawn one after the other: the first is seen sooner, and whoever scrolls needn't wait for all. */
export function inOwnFrame(): Promise<void> {
  const own = drawn
  // In a window that nobody sees there are no frames.
  drawn = own.then(() => new Promise((resolve) => {
    const timer = setTimeout(resolve, 100)
    requestAnimationFrame(() => setTimeout(() => {
      clearTimeout(timer)
      resolve()
    }))
  }))
  return own
}
