/*
 * Draws a box over an editor and tells its owner when to take it away, holding no open state of
 * its own. A pointer press outside ends in onClose, while Escape within the box ends in onEscape,
 * which useCloseOnBack gets as well.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react'
import { mergeClassNames } from '../../../ui/class-names'
import { useCloseOnBack } from '../../../ui/dialogs/use-close-on-back'

type EditorOverlayProps = {
  /** Somebody presses elsewhere. */
  onClose: () => void
  onEscape: () => void
  className?: string
  children: ReactNode
}

/** Openers of an overlay carry it: they close it themselves. */
export const overlayOpener = { 'data-editor-overlay-opener': '' }

/** A small box over the top of an editor. */
export function EditorOverlay({ onClose, onEscape, className, children }: EditorOverlayProps) {
  const rootRef = useRef<HTMLDivElement>(null)
  useCloseOnBack(rootRef, true, onEscape)
  // Calls the onClose of the latest render, so the listener below is added once and still never
  // runs an old callback.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    const closeFromOutside = ({ target }: PointerEvent) => {
      const isOutside = target instanceof Element && !rootRef.current?.contains(target)
      if (isOutside && !target.closest('[data-editor-overlay-opener]')) close()
    }
    // In the capture phase, so that an element which stops the event on its way up cannot keep the
    // press from being noticed.
    document.addEventListener('pointerdown', closeFromOutside, true)
    return () => document.removeEventListener('pointerdown', closeFromOutside, true)
  }, [])
  return (
    <div
      ref={rootRef}
      data-editor-overlay=""
      className={mergeClassNames('absolute start-3 top-2 z-20 max-w-[calc(100%-1.5rem)]', className)}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        event.stopPropagation()
        onEscape()
      }}
    >
      {children}
    </div>
  )
}
