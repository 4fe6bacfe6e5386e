/*
 * Draws the header of a group of sessions in the list. A group with a space is handed to
 * `SpaceGroupHeader`; the others get a plain header, which serves both worktrees and the archive
 * and tells them apart by whether `worktree` is set. The worktree's progress, its trouble and its
 * removal are drawn by small components of their own, so their hooks run only for groups that have
 * a worktree.
 */
import { memo, useRef } from 'react'
import { useWorktreeRemoving } from '../../../git/worktrees/worktree-removals'
import { useWorktreeBootstrapPending } from '../../../sessions/worktrees/worktree-bootstrap'
import { useI18n } from '../../../i18n/i18n-provider'
import { isPathWithin } from '../../../lib/paths'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'
import { folderInWorktree, type WorktreeRecord } from '../../../sessions/worktrees/worktree-records'
import { BranchIcon } from '../../../kit/rows/branch-icon'
import { useBranchPull } from '../../../shell/branch-pulls'
import { mergeClassNames } from '../../../ui/class-names'
import { IconButton } from '../../../ui/icon-button'
import { Icon } from '../../../ui/icons/icon'
import { useShiftHeld } from '../../../ui/shift-held'
import type { GroupRow } from '../../model/sidebar-row'
import { useRowFocus } from '../../../ui/row-focus'
import { useSidebarOptions } from '../../sidebar-options'
import { openDraft, toggleRow } from '../sidebar-actions'
import { HiddenActivity } from './collapsed-activity-icon'
import { HeaderButton, HeaderCount, HeaderRow } from './header-parts'
import { SpaceGroupHeader } from './space-group-header'

/** Heads the sessions of a worktree or an isolated space, or the archived ones. */
export const SidebarGroupSection = memo(function SidebarGroupSection({ row }: { row: GroupRow }) {
  // The choice lies in this thin component so that the hooks of each kind of header stay in a
  // component of their own.
  const { space } = row.group
  return space ? <SpaceGroupHeader row={row} space={space} /> : <PlainGroupHeader row={row} />
})

function PlainGroupHeader({ row }: { row: GroupRow }) {
  const { t } = useI18n()
  const { group, projectId, collapsed } = row
  const { label, worktree, directory } = group
  const { hideDirectoryControls } = useSidebarOptions()
  // Hooks can't be skipped, so a group without a worktree calls this with null for both folder and
  // branch.
  const pull = useBranchPull(worktree ? directory : null, worktree?.branch ?? null)
  const rowRef = useRef<HTMLDivElement>(null)
  const { onFocus, onBlur } = useRowFocus(rowRef)
  const isRemoving = useWorktreeRemoving(directory ?? '')
  const chatDirectory = useChatDirectory()
  // The chat's folder may lie deeper in the worktree: with the worktree at /w/fix, a chat in
  // /w/fix/src marks this group, too.
  const isWorkplace = worktree !== null && isPathWithin(chatDirectory, directory)
  // An empty group has nothing to open, and one that is forced open must stay so. Both lose the
  // chevron, and a click on them does nothing.
  const canToggle = !row.empty && !row.forceExpanded
  // The archive has no actions, and a worktree loses its own while it is being removed, so nobody
  // starts a session in a folder that is going away.
  const actions = worktree && !isRemoving && (
    <>
      {!hideDirectoryControls && <WorktreeGroupDeleteButton label={label} worktree={worktree} />}
      <IconButton
        icon="add"
        label={t('sessions.sidebar.group.actions.newSessionAria', { label })}
        className="mv-row-action"
        onClick={() => openDraft({ selectedProjectId: projectId, directoryOverride: folderInWorktree(worktree) })}
      />
    </>
  )
  return (
    <HeaderRow ref={rowRef} className="text-muted-foreground" {...{ actions, onFocus, onBlur }}>
      <HeaderButton
        glyph={worktree ? <BranchIcon pull={pull} /> : <Icon name="archive" className="size-3.5" />}
        collapsed={canToggle ? collapsed : undefined}
        title={group.description ?? undefined}
        onClick={() => canToggle && toggleRow(row)}
      >
        <bdi className={`truncate font-medium ${isWorkplace ? 'text-foreground' : ''}`}>{label}</bdi>
        {isWorkplace && (
          <span
            role="img"
            aria-label={t('sessions.sidebar.group.workplace')}
            title={t('sessions.sidebar.group.workplace')}
            // A dot would look like an unread answer.
            className="h-3 w-0.5 shrink-0 rounded-full bg-primary"
          />
        )}
        {worktree && <WorktreeState worktree={worktree} isRemoving={isRemoving} />}
        {collapsed && !group.isArchivedBucket && <HiddenActivity nodes={group.sessions} />}
        {!row.forceExpanded && <HeaderCount count={group.sessions.length} />}
      </HeaderButton>
    </HeaderRow>
  )
}

/**
 * The order of the checks decides: work in progress hides a warning, and removal gives the label
 * even if the worktree is still being set up.
 */
function WorktreeState({ worktree, isRemoving }: { worktree: WorktreeRecord; isRemoving: boolean }) {
  const { t } = useI18n()
  const isSettingUp = useWorktreeBootstrapPending(worktree.path)
  if (isRemoving || isSettingUp || worktree.isBeingSetUp || worktree.worktreeStatus === 'pending') {
    const label = t(`sessions.sidebar.group.${isRemoving ? 'removing' : 'settingUp'}`)
    return <Icon name="loader-4" aria-label={label} className="size-3.5 animate-spin" />
  }
  // Any other status that is left, a missing one included, shows the warning.
  if (worktree.worktreeStatus === 'ready') return null
  return <Icon name="alert" aria-label={t('sessions.sidebar.group.needsAttention')} className="size-3.5 text-warning" />
}

/** With Shift the branch goes, too, and nothing is asked unless work would be lost. */
function WorktreeGroupDeleteButton({ label, worktree }: { label: string; worktree: WorktreeRecord }) {
  const { t } = useI18n()
  // The held key changes label and colour before the click, so the user sees what the click will
  // do.
  const isShiftHeld = useShiftHeld()
  return (
    <IconButton
      icon="delete-bin"
      label={t(`sessions.sidebar.group.actions.${isShiftHeld ? 'deleteWorktreeAndBranch' : 'deleteWorktree'}`)}
      aria-label={t(`sessions.sidebar.group.actions.${isShiftHeld ? 'deleteGroupAndBranchAria' : 'deleteGroupAria'}`, { label })}
      className={mergeClassNames('mv-row-action', isShiftHeld && 'text-error hover:text-error')}
      onClick={async ({ shiftKey }) => {
        // The dialog's code is loaded at the first click. `shiftKey` is taken from the event
        // before this wait.
        const { requestWorktreeRemoval } = await import('../../dialogs/worktree-removal')
        // Either sign of Shift is enough: the state at the last render or the key as the click
        // itself reports it.
        await requestWorktreeRemoval(worktree, { skipIfSafe: isShiftHeld || shiftKey })
      }}
    />
  )
}
