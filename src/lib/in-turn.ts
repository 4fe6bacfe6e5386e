/** Does one thing after the other, in the order of the calls. What fails is its caller's affair: the next one begins all the same. */
export function oneAtATime(): <Result>(work: () => Result | Promise<Result>) => Promise<Result> {
  let last: Promise<unknown> = Promise.resolve()
  return (work) => {
    const run = last.then(work)
    last = run.catch(() => {})
    return run
  }
}

/** Does what has the same key one after the other. Other keys don't wait for it. */
export function oneAtATimeByKey(): <Result>(key: string, work: () => Result | Promise<Result>) => Promise<Result> {
  const lasts = new Map<string, Promise<unknown>>()
  return (key, work) => {
    const run = (lasts.get(key) ?? Promise.resolve()).then(work)
    const ended = run.catch(() => {})
    lasts.set(key, ended)
    void ended.then(() => lasts.get(key) === ended && lasts.delete(key))
    return run
  }
}

/** Does so many things side by side. The others wait, in the order of the calls. */
export function fewAtATime(most: number): <Result>(work: () => Promise<Result>) => Promise<Result> {
  const waiting: (() => void)[] = []
  let running = 0
  return async (work) => {
    if (running < most) running += 1
    else await new Promise<void>((resolve) => waiting.push(resolve))
    try {
      return await work()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else running -= 1
    }
  }
}
