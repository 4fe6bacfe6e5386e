import { type RefObject, useEffect } from 'react'
import { keepKeysAhead } from '../../ui/keys-ahead'
import { isTextEntryTarget } from '../../ui/text-entry'

/** Pages come with a file of their own, and some read from the server before they are drawn. */
const patience = 10_000
const patienceForContent = 3_000
const highlightTime = 1_600

/**
 * Scrolls to the row with this id as soon as it is there, and marks it for a moment. What is written until then is for its field.
 * Whoever scrolls or presses another key meanwhile has gone on and is left alone.
 */
export function useJumpTarget(view: RefObject<HTMLElement | null>, target: string | null, onEnd: () => void): void {
  useEffect(() => {
    const root = view.current
    if (!root || !target) return undefined
    const controller = new AbortController()
    const { signal } = controller
    const end = () => {
      controller.abort()
      onEnd()
    }
    let letKeysGo = () => {}
    // From the settings themselves, which take the focus first when they open, it is still on its way.
    const keepKeys = () => {
      if (!root.contains(document.activeElement) || isTextEntryTarget(document.activeElement)) return
      letKeysGo()
      letKeysGo = keepKeysAhead(end, { isField: true })
    }
    let shown: Element | null = null
    const look = () => {
      const row = root.querySelector<HTMLElement>(`[data-settings-item="${CSS.escape(target)}"]`)
      const control = row?.querySelector<HTMLElement>('button, input, textarea, [role="switch"], [tabindex="0"]')
      if (!row || (row === shown && !control)) return
      shown = row
      showRow(row, root)
      // A card may stand there before what is in it has been read. Some have nothing to press.
      if (!control) return void setTimeout(() => signal.aborted || end(), patienceForContent)
      // On a phone a field would bring up the keyboard, which covers half the page.
      if (!(isTextEntryTarget(control) && matchMedia('(pointer: coarse)').matches)) control.focus({ preventScroll: true })
      end()
    }
    const observer = new MutationObserver(look)
    const timer = setTimeout(end, patience)
    signal.addEventListener('abort', () => {
      observer.disconnect()
      clearTimeout(timer)
      letKeysGo()
    })
    keepKeys()
    root.addEventListener('focusin', keepKeys, { signal })
    onUse(root, end, signal)
    observer.observe(root, { childList: true, subtree: true })
    look()
    return () => controller.abort()
  }, [view, target, onEnd])
}

/** Marks it for a moment, and brings it back into sight when more is drawn above it meanwhile. */
function showRow(row: HTMLElement, root: HTMLElement): void {
  const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'auto' : 'smooth'
  const scroll = () => row.scrollIntoView({ block: 'center', behavior })
  const observer = new MutationObserver(scroll)
  const stop = () => observer.disconnect()
  observer.observe(root, { childList: true, subtree: true })
  const signal = AbortSignal.timeout(highlightTime)
  onUse(root, stop, signal)
  scroll()
  row.setAttribute('data-settings-search-highlight', 'true')
  signal.addEventListener('abort', () => {
    stop()
    row.removeAttribute('data-settings-search-highlight')
  })
}

function onUse(root: HTMLElement, act: () => void, signal: AbortSignal): void {
  for (const type of ['wheel', 'touchmove', 'pointerdown', 'keydown'])
    root.addEventListener(type, act, { capture: true, passive: true, signal })
}
