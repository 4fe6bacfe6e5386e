/** What is put off within a frame happens once that frame has been painted. */
export function afterPaint(callback: () => void): void {
  requestAnimationFrame(() => setTimeout(callback))
}

/** Settles once what has just changed is on screen. In a window that nobody sees there are no frames. */
export function untilPainted(): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, 100)
    afterPaint(() => {
      clearTimeout(timer)
      resolve()
    })
  })
}

/** In milliseconds. By then the reading of what somebody looks at has mostly ended. */
const headStart = 250

/**
 * Calls a moment after the user has come back to the window: for what seldom changes, and would slow down the reading of what they
 * look at. Answers how to stop.
 */
export function onReturnToWindow(callback: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const later = () => {
    clearTimeout(timer)
    timer = setTimeout(callback, headStart)
  }
  window.addEventListener('focus', later)
  return () => {
    clearTimeout(timer)
    window.removeEventListener('focus', later)
  }
}
