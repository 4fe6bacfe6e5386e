const sideBySide = 4
const waiting: (() => void)[] = []
let running = 0

/** Hundreds of files may be opened at once. The server reads a few at a time, in the order in which they came near the screen. */
export async function inTurn<Result>(ask: () => Promise<Result>): Promise<Result> {
  if (running < sideBySide) running += 1
  else await new Promise<void>((resolve) => waiting.push(resolve))
  try {
    return await ask()
  } finally {
    const next = waiting.shift()
    if (next) next()
    else running -= 1
  }
}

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
