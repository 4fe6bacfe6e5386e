/*
 * Puts together the entries of a session's menu in the header: naming, what applies to the session
 * on screen, closing tabs, and removal. Entries that need the header itself, such as the rename
 * field or the choice of a project, go through `HeaderCommands`; the tabs are closed directly.
 * `MoveMenuItem` decides for itself which kind of move fits, if there is one.
 */
import { useGitStore } from '../../git/state/git-store'
import { useI18n } from '../../i18n/i18n-provider'
import type { SessionRecord } from '../../runtime/opencode/records'
import { isVSCodeWebView } from '../../runtime/platform'
import { EnteredMenuItems } from '../../shell/session-menu'
import { MenuAction } from '../../kit/rows/menu-action'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { isArchived } from '../../sessions/lists/session-lists'
import { resolveSessionDirectory } from '../../sync/session-records'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../ui/popups/dropdown-menu'
import { NamingMenuItems, RemovalMenuItems, useMoveObstacle } from '../rows/menus/menu-items'
import { WorktreeSubmenu } from '../rows/menus/worktree-submenu'
import { Icon } from '../../ui/icons/icon'
import type { FindFocus } from '../../ui/row-focus'
import { showSession } from '../rows/session-actions'
import { closeOtherSessionTabs, closeSessionTab } from './tab-navigation'

/** What a menu asks the header for. */
export type HeaderCommands = { startRename(sessionId: string): void; chooseProjectFor(session: SessionRecord): void }

export type SessionTabMenuItemsProps = {
  session: SessionRecord
  commands: HeaderCommands
  findFocus: FindFocus
  /** Left out where the menu belongs to no tab. */
  hasOtherTabs?: boolean
}

export function SessionTabMenuItems({ session, commands, findFocus, hasOtherTabs }: SessionTabMenuItemsProps) {
  const { t } = useI18n()
  // Compared inside the selector, so switching between two other sessions doesn't render this menu
  // again.
  const isActive = useSessionUiStore((state) => state.currentSessionId === session.id)
  // The session has to be on screen first, because the field appears in the tab of the current
  // session.
  const rename = () => {
    showSession(session)
    commands.startRename(session.id)
  }
  // `hasOtherTabs` has three states: `undefined` leaves out both entries for closing, `false`
  // offers closing this tab, and `true` also the others. Moving is offered only for an active root
  // session that isn't archived, and not inside VS Code.
  return (
    <>
      <NamingMenuItems session={session} onRename={rename} />
      <DropdownMenuSeparator />
      {isActive && (
        <>
          <EnteredMenuItems session={session} findFocus={findFocus} />
          {!session.parentID && !isArchived(session) && !isVSCodeWebView() && <MoveMenuItem session={session} commands={commands} />}
          <DropdownMenuSeparator />
        </>
      )}
      {hasOtherTabs !== undefined && (
        <>
          <DropdownMenuItem onSelect={() => closeSessionTab(session.id)}>
            <Icon name="close" />
            {t('header.sessionTabs.closeTab')}
          </DropdownMenuItem>
          {hasOtherTabs && (
            <MenuAction
              icon="close-circle"
              label="header.sessionTabs.closeOtherTabs"
              hint="sessions.sidebar.session.menuHint.closeOtherTabs"
              onSelect={() => closeOtherSessionTabs(session)}
            />
          )}
          <DropdownMenuSeparator />
        </>
      )}
      <RemovalMenuItems session={session} findFocus={findFocus} />
    </>
  )
}

/** A chat moves into a project; a session of a project into one of its worktrees. */
function MoveMenuItem({ session, commands }: Pick<SessionTabMenuItemsProps, 'session' | 'commands'>) {
  const directory = resolveSessionDirectory(session)
  // Doubles as the hint: where there is an obstacle, its text replaces the usual one and the entry
  // is disabled, so the user can read why.
  const obstacle = useMoveObstacle(session)
  const hasProjects = useProjectsStore(({ projects }) => projects.length > 0)
  // Only a clear `false` counts. While nothing is known about the directory the result is
  // `undefined`, and the entry isn't held back.
  const isOutsideGit = useGitStore(({ directories }) => directories.get(directory ?? '')?.isGitRepo === false)
  const isChat = isInChatDirectory(directory)
  // Worktrees need Git, so a project session outside a repository has nowhere to move. A chat
  // does, since it goes into a project's directory. The hooks stand above this return because
  // React needs them to run in the same order on each render.
  if (!directory || !hasProjects || (isOutsideGit && !isChat)) return null
  if (!isChat) return <WorktreeSubmenu session={session} directory={directory} />
  return (
    <MenuAction
      icon="folder-shared"
      label="sessions.moveChatToProject.menu"
      hint={obstacle ?? 'sessions.moveChatToProject.hint'}
      disabled={obstacle !== undefined}
      onSelect={() => commands.chooseProjectFor(session)}
    />
  )
}
