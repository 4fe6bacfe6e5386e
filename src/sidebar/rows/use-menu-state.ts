/*
 * Derives each menu's place from one shared key, so opening one menu closes the other.
 */
import { useEffect, useState } from 'react'
import { setOpenSidebarMenuKey, useSidebarViewStore } from '../sidebar-view-store'
import type { MenuPlace } from './action-menu'

/** The sidebar has one menu open at a time, and keeps its row mounted. */
export function useSidebarMenuState(menuKey: string): { place: MenuPlace | null; setPlace(place: MenuPlace | null): void } {
  const isOpen = useSidebarViewStore(({ openSidebarMenuKey }) => openSidebarMenuKey === menuKey)
  const [lastPlace, setLastPlace] = useState<MenuPlace>('button')
  // A row that unmounts or changes its key takes its open menu along.
  useEffect(() => () => closeMenu(menuKey), [menuKey])
  return {
    place: isOpen ? lastPlace : null,
    setPlace(place) {
      if (!place) return closeMenu(menuKey)
      setLastPlace(place)
      setOpenSidebarMenuKey(menuKey)
    },
  }
}

function closeMenu(menuKey: string): void {
  // By now another menu may hold the key, and closing this one must not close that.
  if (useSidebarViewStore.getState().openSidebarMenuKey === menuKey) setOpenSidebarMenuKey(null)
}
