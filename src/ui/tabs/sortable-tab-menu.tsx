import { useState, type ReactElement, type ReactNode } from 'react'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '../popups/context-menu'
import { tabIdOfTarget } from './sortable-tab-item'
import { useLastShown } from '../use-last-shown'

type TabMenuAreaProps = {
  /** The items of a tab's menu; nothing for a tab without one. Without the function no tab has one. */
  menuOf?: (id: string) => ReactNode
  /** The strip. */
  children: ReactElement
}

/** Gives every tab of a strip its context menu. There is only one at a time, so a strip of many tabs costs no more. */
export function TabMenuArea({ menuOf, children }: TabMenuAreaProps) {
  const [openId, setOpenId] = useState<string | null>(null)
  const shownId = useLastShown(openId)
  return (
    <ContextMenu
      disabled={!menuOf}
      open={openId !== null}
      onOpenChange={(isOpen, { event }) => {
        const id = isOpen ? tabIdOfTarget(event.target) : null
        setOpenId(id !== null && menuOf?.(id) ? id : null)
      }}
    >
      <ContextMenuTrigger render={children} />
      <ContextMenuContent className="w-[13rem]">{shownId !== null && menuOf?.(shownId)}</ContextMenuContent>
    </ContextMenu>
  )
}
