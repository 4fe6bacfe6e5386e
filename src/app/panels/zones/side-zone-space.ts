export type SideZone = 'left' | 'right'

export type SideZoneSpace = {
  /** Of the row that holds both panels and the chat. */
  rowWidth: number
  /** 0 for a closed panel. */
  leftWidth: number
  rightWidth: number
  /** Null when it is closed: there is nothing to gain from it. */
  sidebarWidth: number | null
  opening: SideZone
}

/** What a chat beside panels needs to stay readable. In panels.css fingers get a little more, for their larger buttons. */
export const leastChatWidth = 350

export function oppositeSide(side: SideZone): SideZone {
  return side === 'left' ? 'right' : 'left'
}

/** What makes way for a panel that opens. One thing is better than two, and the sidebar goes before another panel. */
export function resolveSideZoneSpace(space: SideZoneSpace): { collapseSidebar: boolean; displace: SideZone | null } {
  const { rowWidth, leftWidth, rightWidth, sidebarWidth, opening } = space
  const missing = leastChatWidth - (rowWidth - leftWidth - rightWidth)
  if (missing <= 0) return { collapseSidebar: false, displace: null }
  const opposite = oppositeSide(opening)
  const oppositeWidth = opposite === 'left' ? leftWidth : rightWidth
  if (sidebarWidth !== null && sidebarWidth >= missing) return { collapseSidebar: true, displace: null }
  if (oppositeWidth >= missing) return { collapseSidebar: false, displace: opposite }
  return { collapseSidebar: sidebarWidth !== null, displace: oppositeWidth > 0 ? opposite : null }
}
