/*
 * Builds plain snapshots of projects, worktrees and sessions from the app's stores and tells a
 * listener when they change. `readWorkspaceSnapshot` answers one query: it finds the project, then
 * its worktrees, then the sessions in their folders, and joins the loading states on the way.
 * `followSnapshot` repeats such a reading after changes, at intervals, and passes on only what
 * differs from the last one. Linked items are filtered by extension, so the same query can give
 * two extensions different answers.
 */
import { normalizePath, pathBaseName } from '../../lib/paths'
import { useConfigStore } from '../../config/config-store'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { folderInWorktree, listWorktreesOf, type WorktreeRecord } from '../../sessions/worktrees/worktree-records'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import type { WorkspaceQuery } from '../frames/frame-messages'

type State = 'loading' | 'ready' | 'error'

/** What an extension with the right to see sessions is told of projects, worktrees and sessions. */
export function readWorkspaceSnapshot(query: WorkspaceQuery, guestId: string): object {
  const { projects, hasServerSnapshot, serverSnapshotFailed } = useProjectsStore.getState()
  // A failure outweighs a snapshot that came earlier; the projects of that snapshot are still
  // listed.
  const state: State = serverSnapshotFailed ? 'error' : hasServerSnapshot ? 'ready' : 'loading'
  if (query.kind === 'projects') {
    // Until the server has answered, projects already in the store are held back.
    const listed = hasServerSnapshot ? projects : []
    return {
      ...query,
      state,
      projects: listed.map(({ id, label, path }) => ({ id, name: label || pathBaseName(path) || path, directory: path })),
    }
  }
  const project = projects.find(({ id }) => id === query.projectId)
  // A missing project is an error only once the list is ready; before that it may still turn up,
  // so the state stays `loading`.
  if (!project)
    return { ...query, state: state === 'ready' ? 'error' : state, ...(query.kind === 'worktrees' ? { worktrees: [] } : { sessions: [] }) }
  const { availableWorktreesByProject, worktreeDiscoveryByProject } = useSessionUiStore.getState()
  const path = normalizePath(project.path)
  const worktrees = listWorktreesOf(availableWorktreesByProject, path).map(describeWorktree)
  // A project whose worktrees nobody has looked for yet counts as loading.
  const discovery = worktreeDiscoveryByProject.get(path) ?? 'loading'
  if (query.kind === 'worktrees') return { ...query, state: discovery, worktrees }

  const { activeSessions, archivedSessions, status } = useGlobalSessions.getState()
  // Sessions match by exact folder after normalizing: one in a subfolder of the project is not
  // included.
  const folders = new Set([path, ...worktrees.map(({ directory }) => normalizePath(directory))])
  const sessions = [...activeSessions, ...archivedSessions].filter(({ directory }) => folders.has(normalizePath(directory)))
  const listed: State = status === 'ready' || status === 'error' ? status : 'loading'
  // An error outweighs loading: `error` with `loading` gives `error`, and `ready` needs both. The
  // sessions known so far are sent in each case.
  const joined = [discovery, listed].includes('error') ? 'error' : [discovery, listed].includes('loading') ? 'loading' : 'ready'
  return { ...query, state: joined, sessions: sessions.map((session) => describeSession(session, query.projectId, worktrees, guestId)) }
}

/** As its project has it: the folder is the one in which sessions of the project work. */
export function describeWorktree(worktree: WorktreeRecord) {
  const { name, label, branch, worktreeStatus } = worktree
  // Other statuses pass unchanged, also a missing one.
  const status = worktreeStatus === 'not-a-repo' ? 'invalid' : worktreeStatus
  return { directory: folderInWorktree(worktree), name: name || label, branch, status }
}

function describeSession(
  session: SessionRecord,
  projectId: string,
  worktrees: readonly ReturnType<typeof describeWorktree>[],
  guestId: string,
) {
  const { id, title, directory, parentID, time } = session
  // Read ahead of the result because the outcome depends on it: it is told only while the session
  // is idle.
  const activity = readActivity(id, directory)
  // Keeps the items of other extensions from the one that asks; whatever else is added from the
  // metadata needs the same filter.
  const linked = Object.values(readMorvalenMetadata(session).linkedWork ?? {}).filter(({ extensionId }) => extensionId === guestId)
  return {
    id,
    title: title || id,
    projectId,
    directory,
    parentId: parentID ?? null,
    createdAt: time.created,
    updatedAt: time.updated,
    archivedAt: time.archived ?? null,
    worktree: worktrees.find((worktree) => normalizePath(worktree.directory) === normalizePath(directory)) ?? null,
    activity,
    outcome: activity === 'idle' ? (useSessionStatusStore.getState().observedById.get(id)?.outcome ?? null) : null,
    items: linked.map(({ label, data }) => ({ id: label, ...(data !== undefined && { data }) })),
  }
}

/**
 * The first answer that applies wins. Open permissions and questions come before the check of the
 * connection, so they are told even while it is down.
 */
function readActivity(id: string, directory: string): string {
  const folder = getChildStoreRegistry()?.getChild(normalizePath(directory))?.getState()
  if (folder?.permission[id]?.length) return 'waiting-permission'
  if (folder?.form[id]?.length) return 'waiting-question'
  if (!useConfigStore.getState().isConnected) return 'unknown'
  const { statusById, observedById } = useSessionStatusStore.getState()
  const isInvalid = folder?.sessionStatusInvalidated?.[id]
  // Without a status, a session is idle only if there is a reason to think so: its folder's
  // statuses are ready and not invalidated for it, or it has been observed. Otherwise it stays
  // `unknown`.
  const isIdle = (folder?.sessionStatusReady && !isInvalid) || observedById.has(id)
  // The store's own status comes first. The folder's is passed over once it has been invalidated
  // for this session.
  const status =
    statusById.get(id)?.status.type ?? (isInvalid ? undefined : folder?.session_status[id]?.type) ?? (isIdle ? 'idle' : undefined)
  return status === undefined ? 'unknown' : status === 'busy' ? 'running' : status === 'retry' ? 'retrying' : 'idle'
}

/**
 * The stores that `readWorkspaceSnapshot` reads. One that it comes to read in addition belongs
 * here too, or its changes go unnoticed until another store changes.
 */
const stores = [useProjectsStore, useSessionUiStore, useGlobalSessions, useSessionStatusStore, useConfigStore]
const longestDelay = 250

/** Every change anywhere may matter, and each look goes through all sessions of a project: so there is one only now and then. */
export function followSnapshot<Snapshot>(read: () => Snapshot, tell: (snapshot: Snapshot) => void, follow = followWorkspace): () => void {
  let [last, timer] = ['', undefined as ReturnType<typeof setTimeout> | undefined]
  const look = () => {
    // Cleared first, so that a change during the reading or telling can set the next look.
    timer = undefined
    const snapshot = read()
    const text = JSON.stringify(snapshot)
    // Compared as text, so changes that do not reach the snapshot are not told.
    if (text === last) return
    last = text
    tell(snapshot)
  }
  // The listener hears the first snapshot before `followSnapshot` returns.
  look()
  // A running timer is not restarted: changes at 0, 100 and 240 ms lead to one look at 250 ms, and
  // steady changes cannot put it off.
  const stop = follow(() => void (timer ??= setTimeout(look, longestDelay)))
  // Cancels a look that is still waiting as well, so nothing is told after the stop.
  return () => {
    stop()
    clearTimeout(timer)
  }
}

function followWorkspace(listener: () => void): () => void {
  const stops = stores.map((store) => store.subscribe(listener))
  const registry = getChildStoreRegistry()
  const parts = ['permission', 'form', 'sessionStatusReady', 'sessionStatusInvalidated'] as const
  // The state of single folders lies outside the stores above, and only these parts of it call the
  // listener.
  if (registry) stops.push(...parts.map((part) => registry.subscribeAllSelected((state) => state[part], listener)))
  return () => stops.forEach((stop) => stop())
}
