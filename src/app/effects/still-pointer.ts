const types = ['pointermove', 'mousemove'] as const

/**
 * Safari tells of a move whenever something has scrolled under a mouse at rest. In a list that took the row away from whoever went
 * through it by keys, and a growing answer waited for a hand that seemed to set out. Answers how to stop.
 */
export function ignoreStillPointer(): () => void {
  const listening = new AbortController()
  for (const type of types) {
    let [x, y] = [NaN, NaN]
    const stopIfStill = (event: MouseEvent) => {
      // What the program sends itself has no place.
      if (!event.isTrusted) return
      if (event.clientX === x && event.clientY === y) event.stopImmediatePropagation()
      ;[x, y] = [event.clientX, event.clientY]
    }
    window.addEventListener(type, stopIfStill, { capture: true, signal: listening.signal })
  }
  return () => listening.abort()
}
