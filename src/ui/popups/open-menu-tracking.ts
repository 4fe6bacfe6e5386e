import { useLayoutEffect, type RefObject } from 'react'
import { usePopupActions, type PopupActions } from './popup-open-state'

const openMenus = new Set<() => void>()
const openPopovers = new Set<() => void>()

/** Popovers, too. */
export function closeMenus(): void {
  for (const close of [...openMenus, ...openPopovers]) close()
}

/** A popover closes with the menus, but stays while the user looks something up in another window. The headless root fills the answer. */
export function useOpenPopoverTracking(isOpen: boolean): RefObject<PopupActions | null> {
  const actionsRef = usePopupActions(isOpen)
  useLayoutEffect(() => {
    if (!isOpen) return
    const close = () => actionsRef.current?.close()
    openPopovers.add(close)
    return () => void openPopovers.delete(close)
  }, [isOpen, actionsRef])
  return actionsRef
}

/** Marks the page while a menu is open, and closes the menu when the window loses the focus. The headless root fills the answer. */
export function useOpenMenuTracking(isOpen: boolean): RefObject<PopupActions | null> {
  const actionsRef = usePopupActions(isOpen)
  useLayoutEffect(() => {
    if (!isOpen) return
    const close = () => actionsRef.current?.close()
    openMenus.add(close)
    document.documentElement.classList.add('mv-menu-open')
    window.addEventListener('blur', close)
    return () => {
      window.removeEventListener('blur', close)
      openMenus.delete(close)
      if (openMenus.size === 0) document.documentElement.classList.remove('mv-menu-open')
    }
  }, [isOpen, actionsRef])
  return actionsRef
}
