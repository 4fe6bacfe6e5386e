import { useLayoutEffect, type RefObject } from 'react'
import { usePopupActions, type PopupActions } from './popup-open-state'

let openMenus = 0

/** Marks the page while a menu is open, and closes the menu when the window loses the focus. The headless root fills the answer. */
export function useOpenMenuTracking(isOpen: boolean): RefObject<PopupActions | null> {
  const actionsRef = usePopupActions(isOpen)
  useLayoutEffect(() => {
    if (!isOpen) return
    const close = () => actionsRef.current?.close()
    openMenus += 1
    document.documentElement.classList.add('mv-menu-open')
    window.addEventListener('blur', close)
    return () => {
      window.removeEventListener('blur', close)
      openMenus -= 1
      if (openMenus === 0) document.documentElement.classList.remove('mv-menu-open')
    }
  }, [isOpen, actionsRef])
  return actionsRef
}
