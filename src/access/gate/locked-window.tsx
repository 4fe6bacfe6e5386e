import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { PlainTitleBar } from '../../shell/plain-title-bar'
import { keepKeysAhead } from '../../ui/keys-ahead'
import { useShortcutSuspension } from '../../ui/shortcut-suspension'
import './locked-window.css'

/** Of the heading inside. */
export const lockTitleId = 'mv-lock-title'

/** A screen over everything else in the window, which rests below it and is as it was when the screen goes. */
export function LockedWindow({ children }: { children: ReactNode }) {
  const ref = useRef<HTMLDivElement>(null)
  useShortcutSuspension(true)
  // What is typed before there is a field for the password is for no other. From the second time on the field is there at once.
  useLayoutEffect(() => (ref.current?.contains(document.activeElement) ? undefined : keepKeysAhead()), [])
  useLayoutEffect(() => (ref.current ? restBelow(ref.current) : undefined), [])
  return createPortal(
    <div ref={ref} role="dialog" aria-modal="true" aria-labelledby={lockTitleId} className="mv-locked-window bg-background text-foreground">
      <PlainTitleBar />
      <div className="m-auto flex w-full max-w-88 flex-col gap-6 p-6">{children}</div>
    </div>,
    document.body,
  )
}

/** Dialogs, menus and notices lie beside the workspace, and new ones may still open there. */
function restBelow(screen: HTMLElement): () => void {
  const rested = new Set<HTMLElement>()
  const rest = () => {
    for (const element of document.body.children) {
      if (element === screen || !(element instanceof HTMLElement) || element.inert) continue
      element.inert = true
      rested.add(element)
    }
  }
  const observer = new MutationObserver(rest)
  observer.observe(document.body, { childList: true })
  rest()
  document.documentElement.dataset.locked = 'true'
  // Dialogs below would take an Escape here for theirs, and a press for one beside them. They listen further out than React.
  const listening = new AbortController()
  for (const event of ['keydown', 'keyup', 'pointerdown', 'mousedown', 'click', 'focusin', 'focusout']) {
    document.documentElement.addEventListener(event, (sent) => sent.stopPropagation(), { signal: listening.signal })
  }
  return () => {
    listening.abort()
    observer.disconnect()
    delete document.documentElement.dataset.locked
    for (const element of rested) element.inert = false
  }
}
