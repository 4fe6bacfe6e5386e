import { useSyncExternalStore } from 'react'

const listeners = new Set<() => void>()
let isHeld = false

function follow(event: Event): void {
  // The pointer tells, too: the key may have gone down or up in another window.
  const next = 'shiftKey' in event && event.shiftKey === true
  if (next === isHeld) return
  isHeld = next
  for (const listener of listeners) listener()
}

const events = ['keydown', 'keyup', 'pointermove'] as const

function subscribe(listener: () => void): () => void {
  if (listeners.size === 0) {
    for (const name of events) window.addEventListener(name, follow, { capture: true, passive: true })
    window.addEventListener('blur', follow)
  }
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    for (const name of events) window.removeEventListener(name, follow, { capture: true })
    window.removeEventListener('blur', follow)
    isHeld = false
  }
}

/** True while the Shift key is down. */
export function useShiftHeld(): boolean {
  return useSyncExternalStore(subscribe, () => isHeld)
}
