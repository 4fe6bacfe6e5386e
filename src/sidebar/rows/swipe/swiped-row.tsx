/*
 * Chooses the buttons for a sidebar row by its kind and hands them to SwipeRevealRow, which does
 * the dragging and the closing. Sessions, projects and worktrees each have a component of their
 * own, because their actions need hooks, and hooks can't be called behind a condition on the kind.
 * An action is a plain object whose run gets findFocus when it is pressed, after the row has been
 * closed. Only the session removals make use of that argument.
 */
import type { ReactNode } from 'react'
import { useWorktreeRemoving } from '../../../git/worktrees/worktree-removals'
import { useI18n } from '../../../i18n/i18n-provider'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import { projectDisplayLabel } from '../../../sessions/lists/list-labels'
import { isUnpinnableSession } from '../../../sessions/lists/pinned-sessions-store'
import { isSessionInWork } from '../../../sessions/metadata/session-work'
import type { WorktreeRecord } from '../../../sessions/worktrees/worktree-records'
import { setEditingProjectId, startSessionRename } from '../../../shell/sidebar-view-store'
import type { FindFocus } from '../../../ui/row-focus'
import { requestSessionRemoval } from '../../dialogs/ask-first'
import { requestWorktreeRemoval } from '../../dialogs/worktree-removal'
import type { SidebarProject } from '../../model/sidebar-group'
import type { SessionRow } from '../../model/sidebar-row'
import { closeProject } from '../../projects/close-project'
import type { RowFrameProps } from '../../sidebar-options'
import { directoryOfRow, useWorkTracking } from '../row-facts'
import { copySessionId, togglePin, toggleWorkState, useShownTitle } from '../session-actions'
import { type RowAction, SwipeRevealRow } from './swipe-reveal-row'

/** Gives sessions, projects and worktrees the buttons that a finger finds below them. */
export function SwipedRow({ row, children }: RowFrameProps) {
  if (row.kind === 'session') return <SwipedSession row={row}>{children}</SwipedSession>
  if (row.kind === 'project-header')
    return (
      <SwipedProject rowKey={row.key} project={row.section.project}>
        {children}
      </SwipedProject>
    )
  // A group without a worktree falls through and is treated as a header without buttons.
  if (row.kind === 'group-header' && row.group.worktree) {
    return (
      <SwipedWorktree rowKey={row.key} name={row.group.label} worktree={row.group.worktree}>
        {children}
      </SwipedWorktree>
    )
  }
  // Such a header is wrapped although it has nothing to reveal: 0 actions give a width of 0, so it
  // can't be dragged, but a tap on it still puts away buttons that show on another row. A
  // show-control stays bare, and a tap on it acts at once.
  const isHeader = row.kind !== 'show-control'
  return isHeader ? (
    <SwipeRevealRow isHeader rowKey={row.key} name="" actions={noActions}>
      {children}
    </SwipeRevealRow>
  ) : (
    children
  )
}

/**
 * Shared by all headers without buttons, so that no draw makes a new array.
 */
const noActions: readonly RowAction[] = []

/**
 * The name goes into the buttons' labels, and useShownTitle lets them follow a rename that is
 * still on its way.
 */
function SwipedSession({ row, children }: { row: SessionRow; children: ReactNode }) {
  return (
    <SwipeRevealRow rowKey={row.key} name={useShownTitle(row.node.session)} actions={useSessionActions(row)}>
      {children}
    </SwipeRevealRow>
  )
}

/**
 * All hooks run before the return for archived rows, so their order holds when a row changes over.
 * SwipeRevealRow uses the icon as the React key, so no two actions of one row may share an icon.
 */
function useSessionActions(row: SessionRow): RowAction[] {
  const { t } = useI18n()
  const { session } = row.node
  const directory = directoryOfRow(row)
  const canTrack = useWorkTracking(row)
  const isInWork = isSessionInWork(session)
  // The mode is fixed while the list is built; findFocus comes only with the press and is passed
  // on to the request.
  const remove = (mode: 'archive' | 'delete') => (findFocus: FindFocus) => requestSessionRemoval(mode, session, { findFocus })
  const always: RowAction[] = [
    { icon: 'delete-bin', label: t('sessions.sidebar.bulkActions.delete'), isDestructive: true, run: remove('delete') },
    { icon: 'pencil', label: t('sessions.sidebar.session.menu.rename'), run: () => startSessionRename(session.id, row.key) },
    { icon: 'file-copy', label: t('sessions.sidebar.session.menu.copyId'), run: () => void copySessionId(session.id) },
  ]
  // Archived rows stop here and offer no archiving, pinning or work mark.
  if (row.archived) return always
  const pin: RowAction = {
    icon: row.pinned ? 'unpin' : 'pushpin',
    label: t(`sessions.sidebar.session.menu.${row.pinned ? 'unpin' : 'pin'}`),
    // The promise can be dropped, because togglePin catches a failed toggle itself and tells it in
    // a toast.
    run: () => void togglePin(session.id, directory),
  }
  const work: RowAction = {
    icon: isInWork ? 'check' : 'eye',
    label: t(`sessions.sidebar.session.work.${isInWork ? 'markDone' : 'track'}`),
    run: () => void toggleWorkState(session, directory),
  }
  // The number of actions sets how far the row opens, at 46 pixels each. With pin and work there
  // are 6, which makes 276 pixels; without both there are 4, which makes 184.
  return [
    { icon: 'inbox-archive', label: t('sessions.sidebar.bulkActions.archive'), run: remove('archive') },
    ...(isUnpinnableSession(session) ? [] : [pin]),
    ...(canTrack ? [work] : []),
    ...always,
  ]
}

function SwipedProject({ rowKey, project, children }: { rowKey: string; project: SidebarProject; children: ReactNode }) {
  const { t } = useI18n()
  const { id: projectId } = project
  const name =
    projectDisplayLabel(
      project,
      useDirectoryStore((state) => state.homeDirectory),
    ) ?? ''
  // Two actions, so a project's row opens by 92 pixels.
  const actions: RowAction[] = [
    { icon: 'pencil', label: t('sessions.sidebar.project.actions.edit'), run: () => setEditingProjectId(projectId) },
    {
      icon: 'close',
      label: t('sessions.sidebar.project.actions.closeProject'),
      isDestructive: true,
      run: () => void closeProject(projectId),
    },
  ]
  return (
    <SwipeRevealRow isHeader {...{ rowKey, name, actions }}>
      {children}
    </SwipeRevealRow>
  )
}

type SwipedWorktreeProps = { rowKey: string; name: string; worktree: WorktreeRecord; children: ReactNode }

function SwipedWorktree({ rowKey, name, worktree, children }: SwipedWorktreeProps) {
  const { t } = useI18n()
  const removal: RowAction = {
    icon: 'delete-bin',
    label: t('sessions.sidebar.group.actions.deleteWorktree'),
    isDestructive: true,
    run: () => void requestWorktreeRemoval(worktree),
  }
  // While the worktree is being removed the button goes, so that nobody asks for it again from
  // here. The width drops from 46 to 0, and a row that was open slides shut.
  const actions = useWorktreeRemoving(worktree.path) ? [] : [removal]
  return (
    <SwipeRevealRow isHeader {...{ rowKey, name, actions }}>
      {children}
    </SwipeRevealRow>
  )
}
