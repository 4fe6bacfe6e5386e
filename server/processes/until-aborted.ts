/** The answer, or the signal's reason when that comes first: some things can't be stopped, and nobody has to wait for them. */
export function untilAborted<Answer>(answer: Promise<Answer>, signal: AbortSignal | undefined): Promise<Answer> {
  if (!signal) return answer
  return new Promise((resolve, reject) => {
    const leave = () => reject(signal.reason as Error)
    if (signal.aborted) leave()
    signal.addEventListener('abort', leave)
    // While it listens, all that the answer holds stays in memory.
    void answer.then(resolve, reject).finally(() => signal.removeEventListener('abort', leave))
  })
}
