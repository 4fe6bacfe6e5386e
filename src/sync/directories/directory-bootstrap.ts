/*
 * Reads one folder's sessions into its store while a second task, which the queue tracks by
 * itself, reads the statuses among other things. The two may finish in either order, so both
 * filter the statuses: one by what is known of other folders, the other by the merged session
 * list. A run may be outdated after any wait, which is why isCurrent is asked again before results
 * are written or failures reported. A failure is first checked against the file system, since a
 * refusal there makes a more useful error.
 */
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { pause } from '../../lib/pause'
import { normalizePath } from '../../lib/paths'
import { getRuntimeApis } from '../../runtime/apis'
import { isFileSystemError } from '../../runtime/files/files-api'
import { opencodeClient } from '../../runtime/opencode/client'
import { isVSCodeWebView } from '../../runtime/platform'
import type { BootstrapRun } from './bootstrap-queue'
import type { ChildStore, ChildStoreState } from './child-store'
import type { ChildStoreRegistry } from './child-store-registry'
import { dropSessionData } from '../events/event-reducer'
import { GlobalSyncState } from '../global-sync-state'
import { initializeDirectory } from './initialize-directory'
import { mergeListedSessions } from './merge-listed-sessions'
import { getMessageLoader } from '../messages/message-loader'
import { compareIds, sortedSearch } from '../messages/message-order'
import { neighbour } from '../neighbours'
import { fetchSessionsReconciled } from '../reconciled-fetch'
import { withoutKeys } from '../same-content'
import { listAllSessionPages } from './session-pages'
import { applyAuthoritativeSessionStatuses } from '../activity/session-status-store'

const pageSize = 500
/** The editor host may start before its OpenCode has found the folder's sessions. */
const emptyListRetries = 5
const emptyListPause = 2_000

/** Fills the folder's store from the server. Rejects when that is not possible. */
export async function runDirectoryBootstrap(registry: ChildStoreRegistry, run: BootstrapRun): Promise<void> {
  const { directory, isCurrent } = run
  const store = registry.getChild(directory)
  for (let attempt = 1; store && isCurrent(); attempt++) {
    // Not awaited: the sessions need not wait for it, and its failure reaches the queue through
    // the promise, not through this function's own rejection.
    const initialization = initialize(registry, store, run)
    run.trackInitialization(initialization)
    try {
      await readSessions(store, run)
    } catch {
      if (isCurrent()) throw await explainFailure(directory)
      return
    }
    if (!isCurrent()) return
    if (store.getState().session.length > 0 || !isVSCodeWebView()) break
    // Attempts 1 to 5 each end in a pause of 2 seconds; an empty sixth gives up, which leaves the
    // empty list standing without an error.
    if (attempt > emptyListRetries) {
      console.warn(`[bootstrap] sessions empty for ${directory} after ${attempt} attempts; giving up`)
      break
    }
    console.warn(`[bootstrap] sessions empty for ${directory} after attempt ${attempt}; retrying in 2s`)
    await pause(emptyListPause)
    if (isCurrent()) store.setState({ status: 'loading' })
  }
  if (isCurrent()) neighbour('adoptAuthoritativeSessionDirectory')?.()
}

async function initialize(registry: ChildStoreRegistry, store: ChildStore, { directory, isCurrent }: BootstrapRun): Promise<void> {
  const set = (change: Partial<ChildStoreState>) => {
    if (!isCurrent()) return
    if (!change.session_status) return store.setState(change)
    // Filtered before both writes, so that the store and the status store get the same map.
    const statuses = withoutForeignSessions(registry, directory, change.session_status)
    store.setState({ ...change, session_status: statuses })
    applyAuthoritativeSessionStatuses(
      directory,
      statuses,
      store.getState().session.map(({ id }) => id),
    )
  }
  try {
    await initializeDirectory({ directory, store, global: GlobalSyncState.getState(), isStale: () => !isCurrent(), set })
  } catch {
    if (isCurrent()) throw await explainFailure(directory)
  }
}

/** OpenCode names the sessions at work in all folders. */
function withoutForeignSessions(
  registry: ChildStoreRegistry,
  directory: string,
  statuses: ChildStoreState['session_status'],
): ChildStoreState['session_status'] {
  const index = neighbour('sessionIndex')
  // The index decides where it knows the session; other stores are searched only for ids it lacks.
  // An id unknown to both counts as this folder's.
  const isForeign = (id: string) => {
    const known = index?.find(id)
    if (known) return normalizePath(known.directory) !== directory
    return [...registry.children].some(([other, store]) => other !== directory && sortedSearch(store.getState().session, id).found)
  }
  return withoutKeys(statuses, Object.keys(statuses).filter(isForeign))
}

async function readSessions(store: ChildStore, { directory, isCurrent }: BootstrapRun): Promise<void> {
  // Taken before the request goes out: with 7 here and an event that makes it 8 while pages load,
  // the merge still gets 7 and can tell the newer change.
  const baseline = store.getState().sessionRevision
  const listed = await fetchSessionsReconciled(store, () => {
    return listAllSessionPages((options) => opencodeClient.listSessionsPage(options), {
      directory,
      pageSize,
      // Sessions of a space are in no other list.
      findRest: async () => (spaceIdOfDirectory(directory) ? null : (neighbour('sessionIndex')?.findInFolder(directory) ?? null)),
    })
  })
  if (!isCurrent()) return
  const active = listed.filter(({ id, time }) => id && time.archived === undefined).sort((one, other) => compareIds(one.id, other.id))
  // Read after the listing has arrived, so that events applied meanwhile are in it; no await
  // follows before the write, so none can slip in between.
  const state = store.getState()
  const { sessions, rootCount } = mergeListedSessions(active, state.session, { ...state, baseline })
  const isGone = (id: string) => !sortedSearch(sessions, id).found
  // If the store holds a, b and c and the merge yields a, c and d, only b is gone: its messages
  // are invalidated and its data dropped.
  const gone = state.session.flatMap(({ id }) => (isGone(id) ? id : []))
  for (const sessionID of gone) getMessageLoader()?.invalidateSession({ directory, sessionID })
  const data = dropSessionData(state, gone)
  store.setState({
    ...data,
    // The statuses may have come first and name sessions of other folders.
    session_status: withoutKeys(data.session_status, Object.keys(data.session_status).filter(isGone)),
    session: sessions,
    sessionTotal: rootCount,
    sessionListSource: 'authoritative',
  })
}

/** The operating system may refuse access to the folder: the user can do something about that. */
async function explainFailure(directory: string): Promise<Error> {
  try {
    await getRuntimeApis()?.files?.listDirectory(directory)
  } catch (error) {
    // Only a refusal by the system replaces the general error, which stands when the listing
    // works, fails otherwise or cannot be tried.
    if (isFileSystemError(error) && error.reason === 'os-permission') return error
  }
  return new Error(`Directory bootstrap failed for ${directory}`)
}
