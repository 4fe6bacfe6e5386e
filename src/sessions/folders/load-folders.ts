import { type FolderState, joinFolderStates, readFolderState } from '../../contract/session-folders'
import { isRecord } from '../../lib/is-record'
import { isVSCodeWebView } from '../../runtime/platform'
import { runtimeFetch } from '../../runtime/request'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { isSameContent } from '../../sync/same-content'
import { keepFolders, noteServerFoldersTime, writeFoldersSoon } from './keep-folders'
import { type SessionFoldersState, useSessionFoldersStore } from './session-folders-store'
import { readStoredDeletions, storedFoldersTime } from './stored-folders'

/** The window's stay at one server. Coming back to it is another one. */
type Visit = { isLoaded: boolean; loading: Promise<void> | null }

let visit: Visit = { isLoaded: false, loading: null }

/** Joins the server's folders with those of this browser, once a visit. After a failure the next call tries again. */
export async function loadFoldersFromServer(): Promise<void> {
  const own = visit
  if (own.isLoaded || isVSCodeWebView()) return
  own.loading ??= readServerFolders(own).catch(() => {}).finally(() => {
    own.loading = null
  })
  await own.loading
}

/** After an absence: no event tells what other devices did to the folders. */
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
  noteServerFoldersTime(runtime.runtimeKey, told.updatedAt)
  joinServerFolders(told, changes)
}

function joinServerFolders(told: FolderState, changesBefore: number): void {
  const folders = useSessionFoldersStore.getState()
  const held = describeHeldFolders(folders)
  const isNewer = folders.changes === changesBefore && told.updatedAt >= held.updatedAt
  const joined = isNewer ? joinFolderStates(told, held) : joinFolderStates(held, told)

  const isSame =
    isSameContent(joined.foldersMap, held.foldersMap) && isSameContent(joined.collapsedFolderIds, held.collapsedFolderIds)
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

registerRuntimeReset('session-folders', () => {
  visit = { isLoaded: false, loading: null }
})
registerRuntimeReset('afterwards', () => void loadFoldersFromServer())
