/**
 * Acts once nothing has been noted for so many milliseconds. One timer serves all notes: where each letter is one, a timer of its own
 * would take longer than all else that the letter brings about.
 */
export function createPauseTimer(pause: number, action: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let notedAt = 0
  const wait = (time: number) => {
    timer = setTimeout(() => {
      const rest = notedAt + pause - performance.now()
      if (rest > 0) return wait(rest)
      timer = undefined
      action()
    }, time)
  }
  return {
    note() {
      notedAt = performance.now()
      if (timer === undefined) wait(pause)
    },
    stop() {
      clearTimeout(timer)
      timer = undefined
    },
  }
}
