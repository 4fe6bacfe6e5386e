const anchorings = new WeakMap<Element, AbortController>()
const frames = 3

/** Opening a session can change the list above its row. For a few frames the row is held under the pointer. */
export function anchorSelectedRowScroll(clicked: Element): void {
  const row = clicked.closest('[data-session-row]')
  const container = row?.closest('.overlay-scrollbar-container')
  if (!row || !container) return
  anchorings.get(container)?.abort()
  const anchoring = new AbortController()
  anchorings.set(container, anchoring)
  const { signal } = anchoring
  for (const name of ['wheel', 'touchstart']) container.addEventListener(name, () => anchoring.abort(), { passive: true, signal })

  const { top } = row.getBoundingClientRect()
  const hold = (framesLeft: number) => {
    if (signal.aborted || !row.isConnected || framesLeft === 0) return anchoring.abort()
    const shift = row.getBoundingClientRect().top - top
    if (Math.abs(shift) > 0.5) container.scrollTop += shift
    requestAnimationFrame(() => hold(framesLeft - 1))
  }
  requestAnimationFrame(() => hold(frames))
}
