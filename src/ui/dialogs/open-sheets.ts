import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { enterOverlayStack } from './overlay-stack'
import { sheetRoot } from './sheet-root'

// What all open sheets of the page share: their order, and what the rest of the page is told.

/** How long the panel slides (popups.css says it too). */
const slideMs = 200

const openSheets: (() => void)[] = []

export function isTopSheet(close: () => void): boolean {
  return openSheets.at(-1) === close
}

let overflowBefore = ''

/** The page behind does not scroll while a sheet lies over it. */
function enterSheet(close: () => void): () => void {
  if (openSheets.length === 0) {
    // Dialogs that opened before stay behind the sheet, and those that open later lie above it (popups.css).
    document.body.append(sheetRoot())
    overflowBefore = document.body.style.overflow
    document.body.style.overflow = 'hidden'
    document.documentElement.classList.add('mv-sheet-open')
  }
  openSheets.push(close)
  const leaveOverlays = enterOverlayStack(close)
  return () => {
    leaveOverlays()
    openSheets.splice(openSheets.indexOf(close), 1)
    if (openSheets.length > 0) return
    document.body.style.overflow = overflowBefore
    document.documentElement.classList.remove('mv-sheet-open')
  }
}

/**
 * Reference for the layer of a sheet, which lies above all that is open. Dialogs come later in the page than the place of the
 * sheets, so they and the other sheets go a step down (popups.css); and they have hidden that place from assistive technology.
 */
export function coverWhatIsOpen(layer: HTMLElement | null): (() => void) | undefined {
  if (!layer) return
  const root = sheetRoot()
  const isHidden = root.ariaHidden
  const open = document.querySelectorAll<HTMLElement>('#mobile-overlay-root > *, #mobile-overlay-root ~ [data-base-ui-portal]')
  const below = [...open].filter((portal) => !portal.contains(layer))
  const sink = (steps: number) => {
    for (const { style } of below) style.setProperty('--mv-steps-down', String(Number(style.getPropertyValue('--mv-steps-down')) + steps))
  }
  root.ariaHidden = null
  sink(1)
  return () => {
    sink(-1)
    // The headless dialogs leave this mark on what lies outside of an open one.
    if (root.hasAttribute('data-base-ui-inert')) root.ariaHidden = isHidden
  }
}

/** Enters a sheet while it is open. `close` stays the same and always calls the latest `onClose`. */
export function useOpenSheet(isOpen: boolean, onClose: () => void): { close: () => void; isSettled: boolean } {
  const [isSettled, setSettled] = useState(false)
  const onCloseRef = useRef(onClose)
  const [close] = useState(() => () => onCloseRef.current())

  useLayoutEffect(() => {
    onCloseRef.current = onClose
  })

  useLayoutEffect(() => {
    if (!isOpen) return
    const leave = enterSheet(close)
    window.dispatchEvent(new Event('mv:mobile-overlay-opened'))
    return () => {
      leave()
      window.dispatchEvent(new Event('mv:mobile-overlay-closed'))
    }
  }, [isOpen, close])

  useEffect(() => {
    if (!isOpen) return
    const timer = setTimeout(() => setSettled(true), slideMs + 50)
    return () => {
      clearTimeout(timer)
      setSettled(false)
    }
  }, [isOpen])

  return { close, isSettled }
}
