/** What is put off within a frame happens once that frame has been painted. */
export function afterPaint(callback: () => void): void {
  requestAnimationFrame(() => setTimeout(callback))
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
