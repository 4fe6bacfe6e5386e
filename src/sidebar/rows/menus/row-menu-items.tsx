/*
 * Composes the full menu of a session row from shared items and from those that need to know the
 * row: pinning, tracking, moving to a worktree or folder, and opening in the side panel. The
 * directory is worked out once from the row and passed on to the items that act in it. Items that
 * don't apply are left out, not disabled.
 */
import { useGitStore } from '../../../git/state/git-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../../runtime/platform'
import { EnteredMenuItems } from '../../../shell/session-menu'
import { MenuAction } from '../../../kit/rows/menu-action'
import { isInChatDirectory } from '../../../sessions/directories/chat-directories'
import { isUnpinnableSession } from '../../../sessions/lists/pinned-sessions-store'
import { isSessionInWork } from '../../../sessions/metadata/session-work'
import { Icon } from '../../../ui/icons/icon'
import { DropdownMenuSeparator, DropdownMenuSub, DropdownMenuSubContent, DropdownMenuSubTrigger } from '../../../ui/popups/dropdown-menu'
import { getFolderScopesForProject } from '../../folder-scopes'
import type { SessionRow } from '../../model/sidebar-row'
import { directoryOfRow, useWorkTracking } from '../row-facts'
import type { FindFocus } from '../../../ui/row-focus'
import { canOpenInSidePanel, openInSidePanel, togglePin, toggleWorkState } from '../session-actions'
import { FolderMenuItems } from './folder-menu-items'
import { NamingMenuItems, RemovalMenuItems } from './menu-items'
import { WorktreeSubmenu } from './worktree-submenu'

type RowMenuItemsProps = { row: SessionRow; findFocus: FindFocus; onRename(): void }

export function RowMenuItems({ row, findFocus, onRename }: RowMenuItemsProps) {
  const { session } = row.node
  const directory = directoryOfRow(row)
  // Taken as it is, without regard to alwaysShowActions, so tracking stays within reach here when
  // the row leaves out its button.
  const canTrack = useWorkTracking(row)
  // True only when the store holds a definite false. For a directory it doesn't know yet, the
  // comparison is undefined === false, so moving isn't ruled out for lack of data.
  const isOutsideGit = useGitStore(({ directories }) => directories.get(directory ?? '')?.isGitRepo === false)
  // Sub-sessions are excluded because they go along with their parent, and archived rows, folders
  // outside git, the VS Code webview and chat directories have no move either. A directory is
  // still needed: the submenu below checks for it separately.
  const canMove = !session.parentID && !row.archived && !isOutsideGit && !isVSCodeWebView() && !isInChatDirectory(directory)
  // Names the action, not the state: a pinned row gives 'unpin'. The word ends up in the
  // translation keys of label and hint, so both keys must exist for either value.
  const pin = row.pinned ? 'unpin' : 'pin'
  const work = isSessionInWork(session) ? 'markDone' : 'track'
  // The two separators hide by CSS when one directly follows the other. If none of the items
  // between them is drawn, one line remains and not two. The folder submenu needs an owner and a
  // group directory, and shows for rows in the project context that aren't archived.
  return (
    <>
      <NamingMenuItems session={session} onRename={onRename} />
      {!isUnpinnableSession(session) && (
        <MenuAction
          icon={row.pinned ? 'unpin' : 'pushpin'}
          label={`sessions.sidebar.session.menu.${pin}`}
          hint={`sessions.sidebar.session.menuHint.${pin}`}
          onSelect={() => void togglePin(session.id, directory)}
        />
      )}
      {canTrack && (
        <MenuAction
          icon={work === 'track' ? 'eye' : 'check'}
          label={`sessions.sidebar.session.work.${work}`}
          hint={`sessions.sidebar.session.menuHint.${work}`}
          onSelect={() => void toggleWorkState(session, directory)}
        />
      )}
      <EnteredMenuItems session={session} findFocus={findFocus} />
      <DropdownMenuSeparator className="[&+&]:hidden" />
      {directory && canMove && (
        <WorktreeSubmenu session={session} directory={directory} projectId={row.projectId} worktree={row.node.worktree} />
      )}
      {row.ownerKey && row.groupDirectory && !row.archived && row.renderContext === 'project' && (
        <FolderSubmenu sessionId={session.id} ownerKey={row.ownerKey} scopeKey={row.groupDirectory} />
      )}
      {directory && canOpenInSidePanel() && (
        <MenuAction
          icon="chat-4"
          label="sessions.sidebar.session.menu.openInSidePanel"
          hint="sessions.sidebar.session.menuHint.openInSidePanel"
          onSelect={() => openInSidePanel(session, directory)}
        />
      )}
      <DropdownMenuSeparator className="[&+&]:hidden" />
      <RemovalMenuItems session={session} findFocus={findFocus} />
    </>
  )
}

/**
 * Offers the folder items for a single session. The group's directory serves as the scope whose
 * folders are listed, while the owner key yields all scopes of the project, so that the session
 * can be taken out of a folder in any of them.
 */
function FolderSubmenu({ sessionId, ownerKey, scopeKey }: { sessionId: string; ownerKey: string; scopeKey: string }) {
  const { t } = useI18n()
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger title={t('sessions.sidebar.session.menuHint.moveToFolder')}>
        <Icon name="folder" />
        {t('sessions.sidebar.folders.moveToFolder')}
      </DropdownMenuSubTrigger>
      <DropdownMenuSubContent className="min-w-45">
        <FolderMenuItems
          sessionIds={[sessionId]}
          scopeKey={scopeKey}
          scopeKeys={getFolderScopesForProject(ownerKey).map((scope) => scope.scopeKey)}
        />
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  )
}
