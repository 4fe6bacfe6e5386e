/** A hand gets to what it is going for in this time, and presses it in as much again. */
const reachingTime = 700

/** Answers whether mouse or finger is about to press something in the node. A hand that goes on across the text is not, nor is one at rest. */
export function watchAim(node: HTMLElement, signal: AbortSignal): () => boolean {
  let control: Element | null = null
  let [aimedAt, movedAt] = [-Infinity, -Infinity]
  const note = ({ type, target, timeStamp }: PointerEvent) => {
    const reached = (target as Element).closest('button, a, summary, [aria-expanded]')
    // A hand that lies on the mouse is never quite still: its small moves must not hold the view for longer, nor again and again.
    if (type === 'pointerdown' || (reached && reached !== control) || timeStamp - movedAt > 2 * reachingTime) aimedAt = timeStamp
    control = reached
    movedAt = timeStamp
  }
  node.addEventListener('pointermove', note, { passive: true, signal })
  node.addEventListener('pointerdown', note, { passive: true, signal })
  // What is pressed elsewhere, such as the way to the end, works at once.
  node.addEventListener('mouseleave', () => (aimedAt = -Infinity), { signal })
  return () => performance.now() - aimedAt < reachingTime || Boolean(control?.matches(':active'))
}
