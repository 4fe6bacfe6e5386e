/*
 * Draws one session as a tab with its icon, status, title, menu and close button. `TabShape` and
 * `CloseTabButton` stand apart because the strip also builds its loose tab from them. Mouse and
 * keyboard lead to the same few actions: showing the session, pinning its tab, opening the menu,
 * and closing. While the strip passes an `editor`, that takes the place of the title and the
 * controls.
 */
import { memo, useRef, useState, type ComponentProps, type KeyboardEvent, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { SessionRecord } from '../../runtime/opencode/records'
import { isChatDirectoryPath } from '../../sessions/directories/chat-directories'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { resolveSessionDirectory } from '../../sync/session-records'
import { useSessionTabsStore } from '../../sessions/lists/session-tabs-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { findFirstHalf } from '../../ui/double-click'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { ownEvents, placeOfContextMenu } from '../../kit/rows/action-menu'
import { recoverFocus, type FindFocus } from '../../ui/row-focus'
import { useSessionStatusMarks } from '../rows/row-state'
import { showSession, useShownTitle } from '../rows/session-actions'
import { StatusGlyph } from '../rows/session-status'
import type { MenuPlace } from '../../shell/sidebar-view-store'
import { SessionMenu } from './session-menu'
import type { HeaderCommands } from './tab-menu-items'
import { closeSessionTab } from './tab-navigation'

/**
 * Relies on the strip giving `tabindex="0"` to just the active tab or the loose one.
 * `CloseTabButton` and `SessionTab` use it to find a place for the focus when their own is gone.
 */
export const findActiveTab: FindFocus = () => document.querySelector<HTMLElement>('.session-tabs-scroll [role="tab"][tabindex="0"]')

/** The list of tabs names its tabs: between them stand buttons, which are none. */
export const sessionTabId = (id: string) => `session-tab-${id}`

/** The tab of what is on screen without being in the list: a new session, or one that isn't loaded yet. */
export const looseId = 'loose'

type TabShapeProps = ComponentProps<'div'> & { isActive: boolean }

export function TabShape({ isActive, className, ...props }: TabShapeProps) {
  const colors = isActive
    ? 'bg-selection text-selection-foreground'
    : 'text-muted-foreground hover:bg-hover hover:text-foreground active:bg-active'
  return <div data-active={isActive} className={mergeClassNames('session-tab app-region-no-drag', colors, className)} {...props} />
}

export function CloseTabButton({ title, isActive, onClose }: { title: string; isActive: boolean; onClose(): void }) {
  const { t } = useI18n()
  // Closing takes the focused button away with its tab. The finder is passed rather than an
  // element, because the tab to focus may be a different one after `onClose`.
  const close = () => {
    onClose()
    recoverFocus(findActiveTab)
  }
  return (
    <IconButton
      icon="close"
      label={t('header.sessionTabs.closeTab')}
      aria-label={t('header.sessionTabs.closeTabAria', { title })}
      tooltipSide="bottom"
      tabIndex={isActive ? 0 : -1}
      className="mv-row-action"
      onClick={close}
    />
  )
}

type SessionTabProps = {
  session: SessionRecord
  /** The Tab key stops at one tab of the strip; arrows lead to the others. */
  isTabStop: boolean
  hasOtherTabs: boolean
  commands: HeaderCommands
  /** The field, while the title is edited. */
  editor: ReactNode
}

/**
 * `memo` spares a tab the render when its props are unchanged. The strip passes `editor` as `null`
 * to tabs other than the current one, so editing a title doesn't touch them; `commands` has to
 * keep its identity for this to work.
 */
export const SessionTab = memo(function SessionTab({ session, isTabStop, hasOtherTabs, commands, editor }: SessionTabProps) {
  const { t } = useI18n()
  const title = useShownTitle(session)
  const { mark, isCurrent } = useSessionStatusMarks(session)
  const wantsAttention = mark === 'unread' || mark === 'failed' || mark === 'asking'
  // The selector gives a boolean, so a tab renders again only when it becomes the preview or stops
  // being it.
  const isPreview = useSessionTabsStore((state) => state.previewTabId === session.id)
  const [menuPlace, setMenuPlace] = useState<MenuPlace | null>(null)
  const tabRef = useRef<HTMLDivElement>(null)
  // The ref is empty once this tab has been removed, for example after closing it from its own
  // menu; then the active tab takes the focus.
  const findFocus = () => tabRef.current ?? findActiveTab()
  // The menu isn't rendered beside the editor, and a leftover place would open it again when
  // editing ends. Setting state while rendering makes React start over at once, and as `menuPlace`
  // is then `null`, it happens just once.
  if (editor && menuPlace) setMenuPlace(null)

  const pin = () => useSessionTabsStore.getState().pinTab(session.id)
  const handleKey = (event: KeyboardEvent) => {
    const { key } = event
    // Leaves shortcuts with a modifier alone, and the Enter that confirms text in an input method.
    // Shift isn't among them, since Shift+F10 opens the menu below.
    if (event.ctrlKey || event.metaKey || event.altKey || isImeComposing(event)) return
    if (key === 'Enter' || key === ' ' || key === 'F2') {
      // What a double click does: a second press keeps the tab.
      if (key === 'Enter' && isCurrent) pin()
      showSession(session)
      // Comes after `showSession`, because the strip puts the editor only into the tab of the
      // current session.
      if (key === 'F2') commands.startRename(session.id)
    } else if (key === 'ContextMenu' || (key === 'F10' && event.shiftKey)) setMenuPlace('button')
    else return
    // Reached only by keys that were handled here. The others return before it, and the strip's
    // own handler still gets them with their default intact.
    event.preventDefault()
  }

  // The title is hidden rather than removed during editing, so `tabRef` stays filled and the id
  // that the tab list refers to still exists. A click for which `findFirstHalf` finds something
  // doesn't show the session again.
  return (
    <TabShape
      isActive={isCurrent}
      data-controls-open={menuPlace !== null}
      onClick={(event) => !findFirstHalf(event) && showSession(session)}
      onDoubleClick={pin}
      // The middle button would begin to scroll, or paste.
      onMouseDown={(event) => event.button === 1 && event.preventDefault()}
      onAuxClick={(event) => event.button === 1 && closeSessionTab(session.id)}
      onContextMenu={(event) => setMenuPlace(placeOfContextMenu(event))}
    >
      {editor && <span className="flex grow ps-2.5">{editor}</span>}
      <div
        ref={tabRef}
        id={sessionTabId(session.id)}
        hidden={Boolean(editor)}
        role="tab"
        aria-selected={isCurrent}
        tabIndex={isTabStop ? 0 : -1}
        title={title}
        className="session-tab-title"
        onKeyDown={handleKey}
      >
        <span className="session-tab-project grid w-4 shrink-0 place-items-center">
          <SessionTabDirectoryIcon directory={resolveSessionDirectory(session)} />
        </span>
        {mark && <StatusGlyph mark={mark} className="shrink-0" />}
        <bdi className={mergeClassNames('truncate', isPreview && 'pe-0.5 italic', wantsAttention && 'text-foreground')}>{title}</bdi>
      </div>
      {!editor && (
        <div className="session-tab-controls" {...ownEvents}>
          <SessionMenu
            {...{ session, commands, hasOtherTabs }}
            label={t('common.labelled', { label: t('header.sessionTabs.tabMenuAria'), value: title })}
            place={menuPlace}
            onPlaceChange={setMenuPlace}
            findFocus={findFocus}
            tabIndex={isCurrent ? 0 : -1}
            className="mv-row-action session-tab-menu"
          />
          <CloseTabButton title={title} isActive={isCurrent} onClose={() => closeSessionTab(session.id)} />
        </div>
      )}
    </TabShape>
  )
})

/**
 * A chat directory goes before a project: even if a project is found for it, the chat icon is
 * shown. Without a project, other directories get the folder.
 */
function SessionTabDirectoryIcon({ directory }: { directory: string | null }) {
  const home = useDirectoryStore((state) => state.homeDirectory)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  // Looked up inside the selector, so the icon renders again only when the project found is a
  // different object.
  const project = useProjectsStore(({ projects }) => findProjectForDirectory(projects, worktrees, directory)?.project)
  if (project && !isChatDirectoryPath(directory, home)) return <ProjectIcon project={project} />
  return <Icon name={isChatDirectoryPath(directory, home) ? 'chat-4' : 'folder'} className="size-3.5 text-muted-foreground" />
}
