import { type FolderState, joinFolderStates, readFolderState } from '../../contract/session-folders'
import { isRecord } from '../../lib/is-record'
import { isVSCodeWebView } from '../../runtime/platform'
import { runtimeFetch } from '../../runtime/request'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { isSameContent } from '../../sync/same-content'
import { carryFolderChanges } from './carry-changes'
import { writeFoldersSoon } from './keep-folders'
import { useSessionFoldersStore } from './session-folders-store'
import { readStoredDeletions, storedFoldersTime, writeStoredDeletions } from './stored-folders'

/** The window's stay at one server. Coming back to it is another one. */
type Visit = {
  isLoaded: boolean
  /** What the user's changes here began from: at first what the browser had kept, then what the server has. */
  base: FolderState
  loading: Promise<void> | null
}

function newVisit(): Visit {
  const { runtimeKey, foldersMap, collapsedFolderIds } = useSessionFoldersStore.getState()
  const updatedAt = storedFoldersTime(runtimeKey)
  const base = { foldersMap, collapsedFolderIds: [...collapsedFolderIds], deletedFolderIds: {}, updatedAt }
  return { isLoaded: false, base, loading: null }
}

let visit = newVisit()

/** Joins the server's folders with those of this browser, once a visit. After a failure the next call tries again. */
export async function loadFoldersFromServer(): Promise<void> {
  const own = visit
  if (own.isLoaded || isVSCodeWebView()) return
  own.loading ??= joinServerFolders(own)
    .catch(() => {})
    .finally(() => {
      own.loading = null
    })
  await own.loading
}

/** They were changed here, or another window changed them, or may have done so unseen. */
export async function reloadFoldersFromServer(): Promise<void> {
  // Its answer may be older than the change.
  await visit.loading
  visit.isLoaded = false
  await loadFoldersFromServer()
}

/**
 * A window that slept knows little of what others have done meanwhile. So it never sends its folders as they are, but the newest of
 * the server with its own changes.
 */
async function joinServerFolders(own: Visit): Promise<void> {
  const runtime = captureRuntime()
  const response = await runtimeFetch('/api/session-folders')
  const answer: unknown = response.ok ? await response.json() : null
  if (!isRecord(answer) || own !== visit || !runtime.isCurrent()) return
  own.isLoaded = true
  const held = useSessionFoldersStore.getState()
  if (answer.exists !== true && held.changes === 0) return
  const told = readFolderState(answer)
  const base = { ...own.base, deletedFolderIds: readStoredDeletions(runtime.runtimeKey) }
  const followed = told.updatedAt >= base.updatedAt ? joinFolderStates(told, base) : joinFolderStates(base, told)
  const changed = { foldersMap: held.foldersMap, collapsedFolderIds: [...held.collapsedFolderIds] }
  const joined = carryFolderChanges(own.base, changed, followed)
  own.base = { ...followed, updatedAt: told.updatedAt }

  if (!isSameContent(joined, changed)) {
    useSessionFoldersStore.setState({ foldersMap: joined.foldersMap, collapsedFolderIds: new Set(joined.collapsedFolderIds) })
    writeFoldersSoon(useSessionFoldersStore.getState())
  }
  if (isSameContent(joined, { foldersMap: told.foldersMap, collapsedFolderIds: told.collapsedFolderIds })) return
  // The clock of this device may be behind.
  const sent = { ...followed, ...joined, deletedFolderIds: base.deletedFolderIds, updatedAt: Math.max(Date.now(), told.updatedAt + 1) }
  own.isLoaded = false
  if (!(await saveFolders(runtime.runtimeKey, sent))) return
  own.isLoaded = true
  own.base = sent
}

async function saveFolders(runtimeKey: string, sent: FolderState): Promise<boolean> {
  const response = await runtimeFetch('/api/session-folders', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ version: 1, ...sent }),
  })
  if (!response.ok) return false
  // A folder that was deleted again meanwhile keeps its newer mark.
  const left = Object.entries(readStoredDeletions(runtimeKey)).filter(([id, time]) => time !== sent.deletedFolderIds[id])
  writeStoredDeletions(runtimeKey, Object.fromEntries(left))
  return true
}

const saveDelay = 250
let saveTimer: ReturnType<typeof setTimeout> | undefined

useSessionFoldersStore.subscribe(({ changes }, before) => {
  if (changes <= before.changes) return
  clearTimeout(saveTimer)
  saveTimer = setTimeout(() => void reloadFoldersFromServer(), saveDelay)
})

registerRuntimeReset('caches', () => {
  visit = newVisit()
})
registerRuntimeReset('afterwards', () => void loadFoldersFromServer())
