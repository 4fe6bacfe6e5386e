import { type RefObject, useEffect, useEffectEvent } from 'react'
import { enterOverlayStack } from './overlay-stack'

/**
 * For what opens inside of a panel: a phone's way back is its Escape. Else it would close the whole panel, or lead to the session before.
 * Answers what to call when it has closed.
 */
export function closeOnBackWhileShown(element: HTMLElement, close: () => void): () => void {
  let leave: (() => void) | null = null
  const setShown = (isShown: boolean) => {
    leave?.()
    leave = isShown ? enterOverlayStack(close, false) : null
  }
  // A panel that is put away keeps what is open in it.
  const observer = new IntersectionObserver((entries) => setShown(entries.at(-1)!.isIntersecting))
  observer.observe(element)
  return () => {
    observer.disconnect()
    setShown(false)
  }
}

export function useCloseOnBack(ref: RefObject<HTMLElement | null>, isInFront: boolean, onClose: () => void): void {
  const close = useEffectEvent(onClose)
  useEffect(() => (isInFront && ref.current ? closeOnBackWhileShown(ref.current, () => close()) : undefined), [ref, isInFront])
}
