import { useEffect, type RefObject } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { ContextZone } from '../../shell/context-panel/context-surfaces'
import { setSheetInsets } from '../../ui/dialogs/sheet-root'
import { useToastPlace } from '../../ui/toast-place'

/**
 * Messages of the window and sheets show over the chat: over a panel they would cover the buttons that whoever has just pressed one there
 * wants next. Where a panel lies over the chat, they keep below its toolbar.
 */
export function useToastRoom(chatAreaRef: RefObject<HTMLElement | null>, coveringZone: ContextZone | null): void {
  const { direction } = useI18n()
  const isCovered = coveringZone !== null
  useEffect(() => {
    if (isCovered) useToastPlace.setState({ top: '6.25rem' })
    return () => useToastPlace.setState({ top: undefined })
  }, [isCovered])

  const isBesidePanels = coveringZone === null || coveringZone === 'bottom'
  useEffect(() => {
    const area = chatAreaRef.current
    if (!area || !isBesidePanels) return
    const observer = new ResizeObserver(() => {
      const { left, right, width } = area.getBoundingClientRect()
      setSheetInsets(left, innerWidth - right)
      useToastPlace.setState({ width, beside: `${direction === 'rtl' ? left : innerWidth - right}px` })
    })
    // When one panel closes as another opens, the chat moves and keeps its size.
    for (const part of area.parentElement?.children ?? []) observer.observe(part)
    return () => {
      observer.disconnect()
      setSheetInsets(0, 0)
      useToastPlace.setState({ width: undefined, beside: undefined })
    }
  }, [chatAreaRef, direction, isBesidePanels])
}
