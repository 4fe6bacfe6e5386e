import { type FolderState, joinFolderStates, readFolderState } from '../../contract/session-folders'
import { isRecord } from '../../lib/is-record'
import { isVSCodeWebView } from '../../runtime/platform'
import { runtimeFetch } from '../../runtime/request'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { isSameContent } from '../../sync/same-content'
import { hasUnsavedFolders, keepFolders, noteServerFoldersTime, writeFoldersSoon } from './keep-folders'
import { type SessionFoldersState, useSessionFoldersStore } from './session-folders-store'
import { readStoredDeletions, storedFoldersTime } from './stored-folders'

/** The window's stay at one server. Coming back to it is another one. */
type Visit = {
  isLoaded: boolean
  /** The window's folders are those of the server, with its own changes, and no more those that the browser had kept. */
  hasJoined: boolean
  loading: Promise<void> | null
}

const newVisit = (): Visit => ({ isLoaded: false, hasJoined: false, loading: null })

let visit = newVisit()

/** Joins the server's folders with those of this browser, once a visit. After a failure the next call tries again. */
export async function loadFoldersFromServer(): Promise<void> {
  const own = visit
  if (own.isLoaded || isVSCodeWebView()) return
  own.loading ??= readServerFolders(own)
    .catch(() => {})
    .finally(() => {
      own.loading = null
    })
  await own.loading
}

/** Another window changed them, or may have done so unseen. */
export function reloadFoldersFromServer(): Promise<void> {
  visit.isLoaded = false
  return loadFoldersFromServer()
}

async function readServerFolders(own: Visit): Promise<void> {
  const runtime = captureRuntime()
  const { changes } = useSessionFoldersStore.getState()
  const response = await runtimeFetch('/api/session-folders')
  const answer: unknown = response.ok ? await response.json() : null
  if (!isRecord(answer) || own !== visit || !runtime.isCurrent()) return
  own.isLoaded = true
  if (answer.exists !== true) return
  const told = readFolderState(answer)
  // An answer may have set out before this window's last change arrived there.
  const isCurrent = noteServerFoldersTime(runtime.runtimeKey, told.updatedAt)
  joinServerFolders(told, isCurrent && changes === useSessionFoldersStore.getState().changes, own.hasJoined)
  own.hasJoined = true
}

function joinServerFolders(told: FolderState, isCurrent: boolean, hasJoined: boolean): void {
  const folders = useSessionFoldersStore.getState()
  const held = describeHeldFolders(folders)
  // The time in the storage is that of all windows of this browser.
  const isNewer = isCurrent && !hasUnsavedFolders() && (hasJoined || told.updatedAt >= held.updatedAt)
  const joined = isNewer ? joinFolderStates(told, held) : joinFolderStates(held, told)

  const isSame = isSameContent(joined.foldersMap, held.foldersMap) && isSameContent(joined.collapsedFolderIds, held.collapsedFolderIds)
  if (!isSame) {
    useSessionFoldersStore.setState({ foldersMap: joined.foldersMap, collapsedFolderIds: new Set(joined.collapsedFolderIds) })
  }
  // Folders that never reached the server, because it was away or the page was closed, do so now.
  if (!isSameContent(joined.foldersMap, told.foldersMap)) keepFolders(useSessionFoldersStore.getState())
  else if (!isSame) writeFoldersSoon(useSessionFoldersStore.getState())
}

function describeHeldFolders({ runtimeKey, foldersMap, collapsedFolderIds }: SessionFoldersState): FolderState {
  return {
    foldersMap,
    collapsedFolderIds: [...collapsedFolderIds],
    deletedFolderIds: readStoredDeletions(runtimeKey),
    updatedAt: storedFoldersTime(runtimeKey),
  }
}

registerRuntimeReset('caches', () => {
  visit = newVisit()
})
registerRuntimeReset('afterwards', () => void loadFoldersFromServer())
