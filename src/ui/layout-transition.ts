// While the sidebar or a panel slides open or shut, every list in the page changes its width on every frame. Code that
// measures waits here until the movement is over.

/** What an animated change of the layout takes, and its curve. */
export const layoutTransitionMs = 200
export const layoutTransitionEasing = 'cubic-bezier(0.2, 0, 0, 1)'

/** On the root element while a transition runs. */
const markAttribute = 'data-layout-transition'

let isActive = false
let endTimer: ReturnType<typeof setTimeout> | undefined
let frame = 0
const waiting = new Set<() => void>()
const startListeners = new Set<() => void>()

/** Says that the layout is about to move for `duration` ms. A further call while it moves starts the wait anew. */
export function markLayoutTransition(duration = layoutTransitionMs): void {
  if (typeof document === 'undefined') return
  clearTimeout(endTimer)
  cancelAnimationFrame(frame)
  isActive = true
  document.documentElement.setAttribute(markAttribute, '')
  for (const listener of startListeners) listener()
  const wait = prefersReducedMotion() ? 0 : Math.max(0, duration)
  frame = requestAnimationFrame(() => {
    endTimer = setTimeout(() => {
      frame = requestAnimationFrame(endTransition)
    }, wait)
  })
}

function endTransition(): void {
  isActive = false
  document.documentElement.removeAttribute(markAttribute)
  const callbacks = [...waiting]
  waiting.clear()
  for (const callback of callbacks) callback()
}

export function isLayoutTransitionActive(): boolean {
  return isActive
}

/** Calls back before the first picture of each movement. Answers how to stop. */
export function onLayoutTransitionStart(listener: () => void): () => void {
  startListeners.add(listener)
  return () => void startListeners.delete(listener)
}

/** Calls back once when the layout has come to rest: at once when nothing moves. */
export function whenLayoutTransitionEnds(callback: () => void): void {
  if (isActive) waiting.add(callback)
  else callback()
}

export function cancelLayoutTransitionWait(callback: () => void): void {
  waiting.delete(callback)
}

/** Kept, because a glide asks in every frame. */
let reducedMotion: MediaQueryList | undefined

/** True when the system asks for less motion: animated changes of the layout then take 0 ms. */
export function prefersReducedMotion(): boolean {
  reducedMotion ??= globalThis.matchMedia?.('(prefers-reduced-motion: reduce)')
  return reducedMotion?.matches ?? false
}
