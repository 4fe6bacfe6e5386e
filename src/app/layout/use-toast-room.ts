import { useEffect, type RefObject } from 'react'
import { useI18n } from '../../i18n/i18n-provider'

/**
 * Messages of the window show over the chat: over a panel they would cover the buttons that whoever has just pressed one there
 * wants next.
 */
export function useToastRoom(chatAreaRef: RefObject<HTMLElement | null>, isCovered: boolean): void {
  const { direction } = useI18n()
  useEffect(() => {
    const area = chatAreaRef.current
    if (!area || isCovered) return
    const { style } = document.documentElement
    const observer = new ResizeObserver(() => {
      const { left, right } = area.getBoundingClientRect()
      style.setProperty('--mv-beside-chat', `${direction === 'rtl' ? left : innerWidth - right}px`)
    })
    observer.observe(area)
    return () => {
      observer.disconnect()
      style.removeProperty('--mv-beside-chat')
    }
  }, [chatAreaRef, direction, isCovered])
}
