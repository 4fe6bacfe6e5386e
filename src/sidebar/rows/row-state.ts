import { useSyncExternalStore } from 'react'
import { createStore, type StoreApi } from 'zustand'
import { useAwayStore } from '../../config/opencode/away-store'
import { useGitStore } from '../../git/state/git-store'
import { normalizePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useProjectsStore, type ProjectRecord } from '../../sessions/projects/projects-store'
import type { SessionActivityMark } from '../../sessions/lists/session-activity-indicator'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { isSessionSuggestedDone } from '../../sessions/metadata/session-work'
import { useSidebarSelectionStore } from '../../sessions/lists/sidebar-selection-store'
import { useTitleJobsStore } from '../../sessions/operations/title-jobs'
import { useSessionMoveStore } from '../../sessions/operations/session-move-store'
import { branchKey, useBranchPulls } from '../../shell/branch-pulls'
import { useRunningActions } from '../../shell/running-actions'
import { useSessionDisplayModeStore } from '../../shell/session-display-mode-store'
import { getOpenMainSurface } from '../../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { usePendingRequestsStore } from '../../sync/requests/pending-requests-store'
import { useChatCoverStore } from '../../sync/activity/chat-cover-store'
import { useSessionNotificationStore } from '../../sync/activity/session-notification-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { useRemembered } from '../../sync/store-slice'
import { useTurnActivityStore } from '../../sync/activity/turn-activity-store'
import type { PullStatus } from '../../contract/trackers'
import { hasSameFields } from '../model/same-fields'
import { isNestingContext, type SessionRow } from '../model/sidebar-row'
import { useSidebarViewStore, type MenuPlace } from '../../shell/sidebar-view-store'
import { branchOfRow, directoryOfRow, isTrackable } from './row-facts'
import { titleOf, usePendingTitles } from './session-actions'

// A row shows something of sixteen stores, and a subscription to each would be much of what it costs to mount one. So they are
// followed once for all rows: a row has one subscription, and is drawn again only when its own answer differs.

const revision = createStore(() => 0)

/** Answers how to read the slice. Rows look again whenever it changes. */
function follow<State, Slice>(store: Pick<StoreApi<State>, 'getState' | 'subscribe'>, select: (state: State) => Slice): () => Slice {
  store.subscribe((state, previous) => select(state) !== select(previous) && revision.setState((count) => count + 1))
  return () => select(store.getState())
}

const childrenByParent = follow(useGlobalSessions, ({ structure }) => structure.activeChildrenByParentId)
const currentId = follow(useSessionUiStore, (state) => state.currentSessionId)
const activeIds = follow(useSessionStatusStore, (state) => state.activeSessionIds)
const isAway = follow(useAwayStore, (state) => state.isAway)
const requests = follow(usePendingRequestsStore, (state) => state.bySession)
const unseenCounts = follow(useSessionNotificationStore, ({ index }) => index.session.unseenCount)
const unseenFailures = follow(useSessionNotificationStore, ({ index }) => index.session.unseenHasError)
const turnDurations = follow(useTurnActivityStore, (state) => state.settledMs)
const titleJobs = follow(useTitleJobsStore, (state) => state.pending)
const movingIds = follow(useSessionMoveStore, (state) => state.pendingSessionIds)
const pendingTitles = follow(usePendingTitles, (titles) => titles)
const selectedIds = follow(useSidebarSelectionStore, (state) => (state.enabled ? state.selectedIds : undefined))
const searchQuery = follow(useSidebarViewStore, (state) => state.searchQuery)
const editingRowKey = follow(useSidebarViewStore, (state) => state.editingRowKey)
const menuRowKey = follow(useSidebarViewStore, (state) => state.openSidebarMenuKey)
const menuPlace = follow(useSidebarViewStore, (state) => state.menuPlace)
const branchPulls = follow(useBranchPulls, (state) => state.pulls)
const actionFolders = follow(useRunningActions, (state) => state.folders)
const projects = follow(useProjectsStore, (state) => state.projects)
const gitDirectories = follow(useGitStore, (state) => state.directories)
const worktreeDiscoveries = follow(useSessionUiStore, (state) => state.worktreeDiscoveryByProject)
const showsPinnedSection = follow(useSessionDisplayModeStore, (state) => state.showPinnedSection)
const notifiesOnSubtasks = follow(useUIStore, (state) => state.notifyOnSubtasks)
const isChatCovered = follow(useChatCoverStore, (state) => state.isCovered)
/** No page lies over it. */
const isChatShown = follow(useUIStore, (state) => getOpenMainSurface(state) === null)
const tracksWork = follow(useUIStore, (state) => state.sessionWorkEnabled)

/** `read` may only read the slices above. */
function useFollowed<Fields extends object>(read: () => Fields): Fields {
  const remembered = useRemembered<Fields>()
  return useSyncExternalStore(revision.subscribe, () => remembered.read([revision.getState(), read], read, hasSameFields))
}

// ---- what a session is doing

export type SessionStatus = {
  /** The one thing to notice first. */
  mark: SessionActivityMark | 'moving' | 'renaming' | null
  isCurrent: boolean
  isWorking: boolean
  hasPermission: boolean
  /** Also a page that waits for an answer. */
  hasForm: boolean
  /** The length of the session's last turn is known. */
  isTimed: boolean
}

/** `withDescendants`: what its sub-sessions ask counts as its own, because they don't show themselves. */
export function useSessionStatusMarks(session: SessionRecord, withDescendants = true): SessionStatus {
  return useFollowed(() => readStatus(session, withDescendants))
}

function readStatus(session: SessionRecord, withDescendants: boolean): SessionStatus {
  const { id, parentID } = session
  const waiting = requests().size === 0 ? [] : listAsking(session, withDescendants).flatMap((member) => requests().get(member) ?? [])
  const hasPermission = waiting.some(({ permissions }) => permissions.length > 0)
  const hasForm = waiting.some(({ forms, pages }) => forms.length + pages.length > 0)
  const isCurrent = currentId() === id
  const isAtWork = (sessionId: string) => !isAway() && activeIds().has(sessionId)
  const isWorking = isAtWork(id)
  const sideId = readMorvalenMetadata(session).btwSessionID
  const findMark = () => {
    for (const { target } of titleJobs().values()) if (target.sessionID === id) return 'renaming'
    if (movingIds().has(id)) return 'moving'
    if (hasPermission || hasForm) return 'asking'
    if (isWorking || (sideId && isAtWork(sideId))) return 'running'
    if (!unseenCounts()[id] || (isCurrent && !isChatCovered()) || (parentID && !notifiesOnSubtasks())) return null
    return unseenFailures()[id] ? 'failed' : 'unread'
  }
  return { mark: findMark(), isCurrent: isCurrent && isChatShown(), isWorking, hasPermission, hasForm, isTimed: turnDurations().has(id) }
}

/** The sessions whose requests show at this one. Its side conversation has no row of its own. */
function listAsking(session: SessionRecord, withDescendants: boolean): string[] {
  const family = new Set([session.id])
  // Grows while it is walked.
  if (withDescendants) for (const id of family) for (const child of childrenByParent().get(id) ?? []) family.add(child)
  const sideId = readMorvalenMetadata(session).btwSessionID
  return sideId ? [...family, sideId] : [...family]
}

// ---- all that its row shows

export type RowState = SessionStatus & {
  title: string
  /** What is searched for. */
  query: string
  /** Undefined: nothing is being selected. */
  isSelected: boolean | undefined
  isEditing: boolean
  menuPlace: MenuPlace | null
  showsPin: boolean
  looksDone: boolean
  /** An action of the project runs in the session's folder, and the project's header doesn't tell so here. */
  runsAction: boolean
  project: ProjectRecord | undefined
  /** Of the session's branch. */
  pull: PullStatus | null
  /** Git has not said yet whether the session's folder has a branch. */
  awaitsGit: boolean
}

/** A session elsewhere than in the project's own folder works in a worktree, perhaps one that is yet to be found. */
function awaitsGit(projectPath: string, directory: string): boolean {
  const git = gitDirectories().get(projectPath)
  if (!git || !git.isGitRepo || directory === projectPath) return !git
  return !['ready', 'error'].includes(worktreeDiscoveries().get(projectPath) ?? 'loading')
}

function readPull(row: SessionRow): PullStatus | null {
  const [directory, branch] = [directoryOfRow(row), branchOfRow(row)]
  return (directory && branch && branchPulls()[branchKey({ directory, branch })]?.pull) || null
}

export function useRowState(row: SessionRow): RowState {
  return useFollowed(() => {
    const {
      key,
      renderContext,
      node: { session, worktree },
    } = row
    const status = readStatus(session, !(row.expanded && isNestingContext(renderContext)))
    const isInZone = renderContext === 'mixed-compact' || renderContext === 'timeline-mixed'
    // Among the pinned sessions the header above says it.
    const isAmongPinned = isInZone && showsPinnedSection()
    const project = projects().find(({ id }) => id === row.projectId)
    return {
      ...status,
      title: pendingTitles()[session.id] ?? titleOf(session),
      query: searchQuery(),
      isSelected: selectedIds()?.has(session.id),
      isEditing: editingRowKey() === key,
      menuPlace: menuRowKey() === key ? menuPlace() : null,
      showsPin: row.pinned && !isAmongPinned && status.mark !== 'moving' && status.mark !== 'renaming',
      looksDone: !status.isWorking && isSessionSuggestedDone(session) && tracksWork() && isTrackable(row),
      runsAction: isInZone && actionFolders() !== '' && actionFolders().split('\n').includes(normalizePath(session.directory)),
      project,
      pull: readPull(row),
      // Worktrees are looked for again whenever one changes.
      awaitsGit: project !== undefined && !worktree && awaitsGit(normalizePath(project.path), normalizePath(session.directory)),
    }
  })
}
