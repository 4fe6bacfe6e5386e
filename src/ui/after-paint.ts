/** What is put off within a frame happens once that frame has been painted. */
export function afterPaint(callback: () => void): void {
  requestAnimationFrame(() => setTimeout(callback))
}

/**
 * Calls when the user comes back to the window, once the reading of what they look at is on its way: for what seldom changes.
 * Answers how to stop.
 */
export function onReturnToWindow(callback: () => void): () => void {
  const later = () => afterPaint(callback)
  window.addEventListener('focus', later)
  return () => window.removeEventListener('focus', later)
}
