/*
 * Shows the buttons at the start of the window: its controls, the app menu, the sidebar toggle and
 * the new chat. Which of them appear follows from the views registered in the layout store, and
 * their form from whether the bar lies over an open sidebar. The toggle also carries a dot when a
 * session is waiting that the user cannot see. The buttons act through shared window actions or a
 * desktop command, so the bar holds no state of its own.
 */
import { useRef, type MouseEvent } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { invokeDesktopCommand } from '../../../runtime/desktop-bridge'
import { useLayoutViews } from '../../../shell/layout-views'
import { getShortcutBinding } from '../../../shell/shortcuts/actions'
import { formatShortcutBinding } from '../../../shell/shortcuts/labels'
import { useUIStore } from '../../../shell/ui-store'
import { WindowControlsSlot } from '../../../shell/window-controls-slot'
import { useIsAwaited } from '../../../sidebar/list/sessions-in-sight'
import { useChatCoverStore } from '../../../sync/activity/chat-cover-store'
import { Button } from '../../../ui/button'
import { mergeClassNames } from '../../../ui/class-names'
import { IconButton } from '../../../ui/icon-button'
import { Icon } from '../../../ui/icons/icon'
import { keepWriter } from '../../../ui/keep-focus'
import { openNewChat, toggleSidebar } from '../../keys/window-actions'
import { useCornerWidth } from '../covered-corners'
import { effectiveSidebarWidth } from './sidebar-width'

/** Lies over the start of the header, or over the top of the sidebar while that is open. */
export function SidebarToggleBar() {
  const { t } = useI18n()
  const isPhone = useUIStore((state) => state.isMobile)
  const hasSidebar = useLayoutViews((state) => state.sidebar !== null)
  // All three must hold: the open flag alone may be set where no sidebar view is registered or on
  // a phone, which has no sidebar frame to lie over.
  const isOverSidebar = useUIStore((state) => state.isSidebarOpen) && hasSidebar && !isPhone
  const sidebarWidth = useUIStore((state) => effectiveSidebarWidth(state.sidebarWidth))
  const hasChat = useLayoutViews((state) => state.chat !== null)
  const hasFrame = useLayoutViews((state) => state.windowControls === null)
  const barRef = useRef<HTMLDivElement>(null)
  useCornerWidth(barRef, 'startButtonsWidth')

  const newSession = t('sessions.sidebar.header.actions.newSession')
  // Over the sidebar the bar may grow no wider than it, so a long label of the new chat button is
  // cut short there. Elsewhere there is no limit.
  return (
    <div ref={barRef} className="mv-toggle-bar app-region-no-drag" style={{ maxWidth: isOverSidebar ? sidebarWidth : undefined }}>
      <WindowControlsSlot side="start" />
      {!hasFrame && <AppMenuButton />}
      {hasSidebar && <SidebarToggle />}
      {hasChat && isOverSidebar && (
        <Button variant="secondary" size="sm" className="min-w-0 shrink px-2" onClick={openNewChat}>
          <Icon name="chat-new" />
          <span className="truncate">{newSession}</span>
        </Button>
      )}
      {hasChat && !isOverSidebar && (
        <IconButton icon="chat-new" label={newSession} className="pointer-coarse:size-touch" onClick={openNewChat} />
      )}
    </div>
  )
}

function SidebarToggle() {
  const { t } = useI18n()
  // A phone keeps its list in a sheet with its own flag, so the pressed state must follow that one
  // there.
  const isOpen = useUIStore((state) => (state.isMobile ? state.isSessionSwitcherOpen : state.isSidebarOpen))
  const shortcut = useUIStore((state) => formatShortcutBinding(getShortcutBinding('toggle_sidebar', state.shortcutOverrides)))
  const isAwaitedElsewhere = useIsAwaited('elsewhere')
  const isChatCovered = useChatCoverStore((state) => state.isCovered)
  // A session waiting in the current chat needs a mark only while something covers that chat. The
  // hook stands first in the condition because it must run on every render.
  const isAwaitedBelow = useIsAwaited('here') && isChatCovered
  // The open list says which one it is.
  const isAwaited = (isAwaitedElsewhere || isAwaitedBelow) && !isOpen
  // When both kinds wait, the one elsewhere names the label. The text is worked out even if
  // nothing waits, but used only with isAwaited.
  const awaited = t(isAwaitedElsewhere ? 'header.actions.openSessionsAwaited' : 'header.actions.openSessionsAwaitedBelow')
  return (
    <IconButton
      icon="layout-left"
      data-sidebar-toggle
      label={isAwaited ? awaited : t('header.actions.openSessionsAria')}
      tooltip={isAwaited ? awaited : t('header.actions.openSessionsWithShortcut', { shortcut })}
      tooltipSide="bottom"
      aria-pressed={isOpen}
      className={mergeClassNames(
        'relative aria-pressed:text-foreground pointer-coarse:size-touch',
        isAwaited && 'after:absolute after:end-1 after:top-1 after:size-2 after:rounded-full after:bg-warning',
        isAwaited && 'pointer-coarse:after:end-[8px] pointer-coarse:after:top-[8px]',
      )}
      onMouseDown={keepWriter}
      onClick={toggleSidebar}
    />
  )
}

/** The menu that other windows have in their frame. The shell shows it below the button. */
function AppMenuButton() {
  const { t, locale } = useI18n()
  // The corner is measured at the click, since the button moves with what stands before it. A
  // button with its left edge at 8 and its lower edge at 36 sends x 8 and y 36, counted from the
  // viewport's corner. If the command fails, the click simply has no effect.
  const open = ({ currentTarget }: MouseEvent) => {
    const { left, bottom } = currentTarget.getBoundingClientRect()
    invokeDesktopCommand('desktop_show_app_menu', { x: left, y: bottom, locale }).catch(() => {})
  }
  const [label, tooltip] = [t('header.actions.openAppMenuAria'), t('header.actions.openAppMenu')]
  return <IconButton icon="menu-2" {...{ label, tooltip }} tooltipSide="bottom" onClick={open} />
}
