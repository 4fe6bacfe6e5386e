import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { enterOverlayStack } from './overlay-stack'

// What all open sheets of the page share: their place in it, their order, and what the rest of the page is told.

/** How long the panel slides (popups.css says it too). */
const slideMs = 200

/** The place of the sheets. The composer watches its children to know whether one is open. */
export function sheetRoot(): HTMLElement {
  const existing = document.getElementById('mobile-overlay-root')
  if (existing) return existing
  const root = document.createElement('div')
  root.id = 'mobile-overlay-root'
  document.body.append(root)
  return root
}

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
  }
  openSheets.push(close)
  const leaveOverlays = enterOverlayStack(close)
  return () => {
    leaveOverlays()
    openSheets.splice(openSheets.indexOf(close), 1)
    if (openSheets.length === 0) document.body.style.overflow = overflowBefore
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
