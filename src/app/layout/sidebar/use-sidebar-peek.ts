import {
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
  type AnimationEvent,
  type PointerEvent as ReactPointerEvent,
  type RefObject,
} from 'react'
import { isImeComposing } from '../../../ui/ime-composing'
import { prefersReducedMotion } from '../../../ui/layout-transition'

/** "in": shown over the page, or sliding in. "out": sliding out. */
export type PeekState = false | 'in' | 'out'

export type SidebarPeek = {
  state: PeekState
  animationMs: number
  overlayRef: RefObject<HTMLDivElement | null>
  overlayHandlers: {
    onPointerEnter: (event: ReactPointerEvent) => void
    onPointerLeave: (event: ReactPointerEvent) => void
    onAnimationEnd: (event: AnimationEvent) => void
  }
}

/** How close to the window's edge the pointer rests to ask for the sidebar (px), and for how long (ms). */
const edgeWidth = 6
const openDelay = 120
const closeDelay = 300

/** Shows the closed sidebar over the page while the pointer is at the window's edge or in it. */
export function useSidebarPeek(enabled: boolean, layoutAnimationMs: number): SidebarPeek {
  const [state, setState] = useState<PeekState>(false)
  const animationMs = prefersReducedMotion() ? 0 : layoutAnimationMs
  const overlayRef = useRef<HTMLDivElement>(null)
  const timerRef = useRef<ReturnType<typeof setTimeout> | undefined>(undefined)
  if (!enabled && state) setState(false)

  const stopTimer = useCallback(() => {
    clearTimeout(timerRef.current)
    timerRef.current = undefined
  }, [])
  const close = useCallback(() => {
    stopTimer()
    setState((current) => (current && animationMs > 0 ? 'out' : false))
  }, [animationMs, stopTimer])
  const closeSoon = useCallback(() => {
    const check = () => {
      if (isHeldOpen(overlayRef.current)) timerRef.current = setTimeout(check, closeDelay)
      else close()
    }
    stopTimer()
    timerRef.current = setTimeout(check, closeDelay)
  }, [close, stopTimer])

  useEffect(() => (enabled ? stopTimer : undefined), [enabled, stopTimer])

  useEffect(() => {
    if (!enabled || state !== false) return undefined
    const follow = ({ clientX, pointerType, buttons }: PointerEvent) => {
      const isRightToLeft = document.documentElement.dir === 'rtl'
      const distance = isRightToLeft ? window.innerWidth - clientX : clientX
      if (pointerType !== 'mouse' || buttons !== 0 || distance > edgeWidth) return stopTimer()
      timerRef.current ??= setTimeout(() => {
        timerRef.current = undefined
        setState('in')
      }, openDelay)
    }
    window.addEventListener('pointermove', follow)
    document.documentElement.addEventListener('pointerleave', stopTimer)
    return () => {
      window.removeEventListener('pointermove', follow)
      document.documentElement.removeEventListener('pointerleave', stopTimer)
    }
  }, [enabled, state, stopTimer])

  useEffect(() => {
    if (!enabled || state !== 'in') return undefined
    const isOutside = ({ target }: PointerEvent) => {
      return target instanceof Element && !overlayRef.current?.contains(target) && !isPartOfSidebar(target)
    }
    const closeFromOutside = (event: PointerEvent) => {
      if (isOutside(event)) close()
    }
    // A quick pointer is gone before the sidebar has come under it, and so never leaves it.
    const noticeDistance = (event: PointerEvent) => {
      if (timerRef.current === undefined && isOutside(event)) closeSoon()
    }
    const closeWithEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || isImeComposing(event) || isHeldOpen(overlayRef.current)) return
      event.preventDefault()
      close()
    }
    window.addEventListener('pointermove', noticeDistance)
    window.addEventListener('pointerdown', closeFromOutside, true)
    window.addEventListener('keydown', closeWithEscape)
    document.documentElement.addEventListener('pointerleave', closeSoon)
    return () => {
      window.removeEventListener('pointermove', noticeDistance)
      window.removeEventListener('pointerdown', closeFromOutside, true)
      window.removeEventListener('keydown', closeWithEscape)
      document.documentElement.removeEventListener('pointerleave', closeSoon)
    }
  }, [enabled, state, close, closeSoon])

  const overlayHandlers = useMemo(
    () => ({
      onPointerEnter: () => {
        stopTimer()
        setState((current) => (current === 'out' ? 'in' : current))
      },
      onPointerLeave: closeSoon,
      onAnimationEnd: (event: AnimationEvent) => {
        if (event.target === event.currentTarget) setState((current) => (current === 'out' ? false : current))
      },
    }),
    [closeSoon, stopTimer],
  )
  return { state: enabled && state, animationMs, overlayRef, overlayHandlers }
}

/** A menu of the sidebar is open, something is typed in it, or the pointer is at the buttons over it. */
function isHeldOpen(overlay: HTMLElement | null): boolean {
  if (!overlay) return false
  const isTyping = document.activeElement?.matches('input, textarea, [contenteditable="true"]') && overlay.contains(document.activeElement)
  return Boolean(isTyping) || overlay.querySelector('[data-popup-open]') !== null || document.querySelector('.mv-toggle-bar:hover') !== null
}

/** Menus and dialogs that the sidebar opened lie outside of it in the page, as do the buttons over it. */
function isPartOfSidebar(target: Element): boolean {
  return target.closest('[data-slot$="-content"], [data-slot="dialog-overlay"], .mv-toggle-bar') !== null
}
