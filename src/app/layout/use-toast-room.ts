import { useEffect, type RefObject } from 'react'
import { useI18n } from '../../i18n/i18n-provider'

/**
 * Messages of the window show over the chat: over a panel they would cover the buttons that whoever has just pressed one there
 * wants next. Where a panel lies over the chat, they keep below its toolbar.
 */
export function useToastRoom(chatAreaRef: RefObject<HTMLElement | null>, isCovered: boolean): void {
  const { direction } = useI18n()
  useEffect(() => {
    const area = chatAreaRef.current
    const { style } = document.documentElement
    if (isCovered) {
      style.setProperty('--mv-toast-top', '6.25rem')
      return () => void style.removeProperty('--mv-toast-top')
    }
    if (!area) return
    const observer = new ResizeObserver(() => {
      const { left, right, width } = area.getBoundingClientRect()
      style.setProperty('--mv-chat-width', `${width}px`)
      style.setProperty('--mv-beside-chat', `${direction === 'rtl' ? left : innerWidth - right}px`)
    })
    observer.observe(area)
    return () => {
      observer.disconnect()
      style.removeProperty('--mv-beside-chat')
      style.removeProperty('--mv-chat-width')
    }
  }, [chatAreaRef, direction, isCovered])
}
