/*
 * Menu items for naming, archiving, restoring and deleting a session and for removing its
 * worktree, plus a hook that tells why a session can't be moved. The items take the session record
 * itself and no sidebar row, so they work wherever a record is at hand. Each decides from that
 * record and the stores whether it shows. Removal is asked for through dialogs, while restoring
 * starts at once.
 */
import { useWorktreeRemoving } from '../../../git/worktrees/worktree-removals'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import type { SessionRecord } from '../../../runtime/opencode/records'
import { MenuAction, MenuItemHint } from '../../../kit/rows/menu-action'
import { isArchived } from '../../../sessions/lists/session-lists'
import { resolveSessionDirectory } from '../../../sync/session-records'
import { useAiRenameAction } from '../../../sessions/operations/session-title'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { findWorktreeOf } from '../../../sessions/worktrees/find-worktree'
import { useSessionMoving } from '../../../sessions/operations/session-move-store'
import type { SessionMenuItemProps } from '../../../shell/session-menu'
import { useSessionStatusStore } from '../../../sync/activity/session-status-store'
import { Icon } from '../../../ui/icons/icon'
import { DropdownMenuItem } from '../../../ui/popups/dropdown-menu'
import { Spinner } from '../../../ui/spinner'
import { requestSessionRemoval } from '../../dialogs/ask-first'
import { isMovingTreeAtWork } from '../descendants'
import { restoreSession } from '../restore-session'
import { copySessionId } from '../session-actions'

// The items that the menus of rows and tabs have in common.

export function NamingMenuItems({ session, onRename }: { session: SessionRecord; onRename(): void }) {
  return (
    <>
      <MenuAction
        icon="pencil"
        label="sessions.sidebar.session.menu.rename"
        hint="sessions.sidebar.session.menuHint.rename"
        onSelect={onRename}
      />
      <AiRenameMenuItem session={session} />
      <MenuAction
        icon="file-copy"
        label="sessions.sidebar.session.menu.copyId"
        hint="sessions.sidebar.session.menuHint.copyId"
        onSelect={() => void copySessionId(session.id)}
      />
    </>
  )
}

function AiRenameMenuItem({ session }: { session: SessionRecord }) {
  // An empty directory becomes null before it reaches the rename hook, so the hook has one value
  // for "no directory" and not two.
  const { t } = useI18n()
  // The items are only there while their menu is open.
  const { pending, disabled, hint, run } = useAiRenameAction(session.id, session.directory || null, true)
  return (
    <MenuItemHint hint={hint}>
      <DropdownMenuItem disabled={disabled} onSelect={run}>
        {pending ? <Spinner /> : <Icon name="ai-generate-2" />}
        {t('sessions.aiRename.action')}
      </DropdownMenuItem>
    </MenuItemHint>
  )
}

/** Why the session can't be moved now; nothing when it can. */
export function useMoveObstacle(session: SessionRecord): TranslationKey | undefined {
  const isMoving = useSessionMoving(session.id)
  // Hands the whole status state over, so the check uses the very snapshot that the store passes
  // in. It also covers companions: an idle session whose subagent is active in the same directory
  // counts as busy. The result is a boolean, so other status changes don't redraw the menu.
  const isBusy = useSessionStatusStore((state) => isMovingTreeAtWork(session, state))
  // Moving comes first: a session that is both moving and busy gives the reason that it is already
  // on its way.
  if (isMoving) return 'sessions.sidebar.session.moveToWorktree.tooltipMoving'
  return isBusy ? 'sessions.sidebar.session.moveToWorktree.tooltipBusy' : undefined
}

export function RemovalMenuItems({ session, findFocus }: SessionMenuItemProps) {
  return (
    <>
      <ArchiveRestoreMenuItem session={session} findFocus={findFocus} />
      <MenuAction
        variant="destructive"
        icon="delete-bin"
        label="sessions.sidebar.bulkActions.delete"
        hint="sessions.sidebar.session.menuHint.delete"
        onSelect={() => requestSessionRemoval('delete', session, { findFocus })}
      />
      <WorktreeRemovalMenuItem session={session} />
    </>
  )
}

/** When the work is done, session and folder go together. */
function WorktreeRemovalMenuItem({ session }: { session: SessionRecord }) {
  // The selector takes nothing from the state it is given. The subscription is there to repeat the
  // lookup when the session store changes.
  const worktree = useSessionUiStore(() => findWorktreeOf(resolveSessionDirectory(session)))
  // Called with undefined when there is no worktree, because hooks have to run in the same order
  // on every render and can't wait for the return below.
  const isRemoving = useWorktreeRemoving(worktree?.path)
  // An archived session gets no such item, even if its directory still belongs to a worktree.
  if (!worktree || isArchived(session)) return null
  // Works on the worktree found at render time; the dialog's code is loaded only once the item is
  // chosen.
  const remove = async () => {
    const { requestWorktreeRemoval } = await import('../../dialogs/worktree-removal')
    await requestWorktreeRemoval(worktree)
  }
  return (
    <MenuAction
      variant="destructive"
      icon="git-branch"
      label="sessions.sidebar.group.actions.deleteWorktree"
      hint="sessions.sidebar.session.menuHint.removeWorktree"
      disabled={isRemoving}
      onSelect={() => void remove()}
    />
  )
}

function ArchiveRestoreMenuItem({ session, findFocus }: SessionMenuItemProps) {
  // One place in the menu, three outcomes: archive for a session that isn't archived, restore for
  // an archived one without a parent, and nothing for an archived sub-session.
  if (!isArchived(session)) {
    return (
      <MenuAction
        icon="inbox-archive"
        label="sessions.sidebar.bulkActions.archive"
        hint="sessions.sidebar.session.menuHint.archive"
        onSelect={() => requestSessionRemoval('archive', session, { findFocus })}
      />
    )
  }
  // A sub-session comes back only with its parent.
  if (session.parentID) return null
  // No dialog and no findFocus here, unlike archiving: restoring begins right away.
  return (
    <MenuAction
      icon="inbox-unarchive"
      label="sessions.sidebar.bulkActions.restore"
      hint="sessions.sidebar.session.menuHint.restore"
      onSelect={() => void restoreSession(session)}
    />
  )
}
