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
import { readStoredDeletions, type StoredFolders, writeStoredDeletions } from './stored-folders'

/** The window's stay at one server. Coming back to it is another one. */
type Visit = {
  isLoaded: boolean
  loading: Promise<void> | null
}

const newVisit = (): Visit => ({ isLoaded: false, loading: null })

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
  const { foldersMap, collapsedFolderIds, ...marks } = readFolderState(answer)
  const told = { foldersMap, collapsedFolderIds }
  const store = useSessionFoldersStore.getState()
  const held = { foldersMap: store.foldersMap, collapsedFolderIds: [...store.collapsedFolderIds] }
  const deletedFolderIds = readStoredDeletions(runtime.runtimeKey)
  // A server that has lost its folders gets them back.
  const followed = joinFolderStates({ ...told, ...marks }, { ...store.base, deletedFolderIds, updatedAt: 0 })
  const joined = carryFolderChanges(store.base, held, followed)

  if (!isSameContent(joined, held)) adopt({ ...joined, collapsedFolderIds: new Set(joined.collapsedFolderIds) })
  if (!isSameContent(store.base, told)) adopt({ base: told })
  if (!isSameContent(joined, told)) {
    // The clock of this device may be behind.
    const sent = { ...joined, deletedFolderIds, updatedAt: Math.max(Date.now(), marks.updatedAt + 1) }
    if (!(await saveFolders(runtime.runtimeKey, sent)) || own !== visit) return
    adopt({ base: joined })
  }
  own.isLoaded = true
}

function adopt(folders: Partial<StoredFolders>): void {
  useSessionFoldersStore.setState(folders)
  writeFoldersSoon(useSessionFoldersStore.getState())
}

/** False also where the server had newer ones by then: to these it adds only the folders that they lack. */
async function saveFolders(runtimeKey: string, sent: FolderState): Promise<boolean> {
  const response = await runtimeFetch('/api/session-folders', {
    method: 'POST',
    isRepeatable: true,
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ version: 1, ...sent }),
  })
  if (!response.ok) return false
  // A folder that was deleted again meanwhile keeps its newer mark.
  const left = Object.entries(readStoredDeletions(runtimeKey)).filter(([id, time]) => time !== sent.deletedFolderIds[id])
  writeStoredDeletions(runtimeKey, Object.fromEntries(left))
  return readFolderState(await response.json()).updatedAt === sent.updatedAt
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
