/*
 * Opens a menu of recent sessions from a button that the caller provides. Whether it is open lives
 * in the UI store, so other code can open it as well. The list is loaded on the first opening, and
 * the reason for each change decides where the focus goes afterwards.
 */
import { useState, type ReactElement } from 'react'
import { findChatInput } from '../../sessions/chat-scope'
import { useUIStore } from '../../shell/ui-store'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { lateModule, useLateModule } from '../../ui/late-module'

const lateList = lateModule(() => import('./session-switcher-list'))

/**
 * The first truthy value wins: while a finger is at work the chat input isn't looked up, and
 * `true` answers when there is no input.
 */
const findLastFocus = () => isFingerAtWork() || findChatInput() || true

/** The sessions that were used last, without the sidebar. `children` is the button that opens them. */
export function SessionSwitcher({ align = 'start', children }: { align?: 'start' | 'end'; children: ReactElement }) {
  const isOpen = useUIStore((state) => state.isSessionDropdownOpen)
  const setOpen = useUIStore((state) => state.setSessionDropdownOpen)
  // `null` until the module has arrived. The menu waits for it rather than opening empty.
  const list = useLateModule(lateList, isOpen)
  const [isChosen, setChosen] = useState(false)
  const change = (open: boolean, { reason }: { reason: string }) => {
    // Set anew on each change, so a choice made earlier doesn't steer the focus when the menu is
    // later closed in another way.
    setChosen(reason === 'item-press')
    setOpen(open)
  }
  return (
    <DropdownMenu open={isOpen && list !== null} onOpenChange={change} modal={false} disableGlobalShortcuts>
      <DropdownMenuTrigger asChild>{children}</DropdownMenuTrigger>
      <DropdownMenuContent
        align={align}
        sideOffset={6}
        // Whoever chooses a chat writes there, also if they came from a file.
        finalFocus={isChosen ? findLastFocus : undefined}
        className="flex max-h-[60dvh] w-90 max-w-[calc(100vw-2rem)] flex-col gap-0.5"
      >
        {list && <list.SessionSwitcherList />}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
