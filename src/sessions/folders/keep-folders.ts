import type { FolderState } from '../../contract/session-folders'
import { isVSCodeWebView } from '../../runtime/platform'
import { runtimeFetch } from '../../runtime/request'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerPageHideFlush } from '../../runtime/storage'
import { readStoredDeletions, type StoredFolders, writeStoredDeletions, writeStoredFolders } from './stored-folders'

// Every change of the folders goes to this browser's storage and to the server, a moment later.

const writeDelay = 300
const saveDelay = 250

export type KeptFolders = StoredFolders & { runtimeKey: string }

export function keepFolders(folders: KeptFolders): void {
  writeFoldersSoon(folders)
  if (!isVSCodeWebView()) saveFoldersSoon(folders)
}

// ---- in this browser

let unwritten: KeptFolders | null = null
let writeTimer: ReturnType<typeof setTimeout> | undefined

export function writeFoldersSoon(folders: KeptFolders): void {
  unwritten = folders
  clearTimeout(writeTimer)
  writeTimer = setTimeout(flushFolderWrites, writeDelay)
}

export function flushFolderWrites(): void {
  clearTimeout(writeTimer)
  if (unwritten) writeStoredFolders(unwritten.runtimeKey, unwritten)
  unwritten = null
}

registerPageHideFlush(flushFolderWrites)

// ---- on the server

let saveTimer: ReturnType<typeof setTimeout> | undefined
/** The last change that the server may not have. */
let unsaved: KeptFolders | null = null

export const hasUnsavedFolders = () => unsaved !== null

/** By server, the time of the newest state that it is known to have. */
const newestTimes = new Map<string, number>()

/** A device whose clock is behind must not have its changes taken for old ones. False for a state that a newer one has overtaken. */
export function noteServerFoldersTime(runtimeKey: string, time: number): boolean {
  const newest = Math.max(time, newestTimes.get(runtimeKey) ?? 0)
  newestTimes.set(runtimeKey, newest)
  return time === newest
}

export function cancelFolderSave(): void {
  unsaved = null
  clearTimeout(saveTimer)
}

function saveFoldersSoon(folders: KeptFolders): void {
  clearTimeout(saveTimer)
  unsaved = folders
  const runtime = captureRuntime()
  saveTimer = setTimeout(() => {
    // What fails goes along with the next change: that sends everything again.
    if (runtime.isCurrent() && folders.runtimeKey === runtime.runtimeKey) saveFolders(folders).catch(() => {})
  }, saveDelay)
}

async function saveFolders(folders: KeptFolders): Promise<void> {
  const { runtimeKey, foldersMap, collapsedFolderIds } = folders
  const updatedAt = Math.max(Date.now(), (newestTimes.get(runtimeKey) ?? 0) + 1)
  noteServerFoldersTime(runtimeKey, updatedAt)
  const deletedFolderIds = readStoredDeletions(runtimeKey)
  const sent: FolderState = { foldersMap, collapsedFolderIds: [...collapsedFolderIds], deletedFolderIds, updatedAt }
  const response = await runtimeFetch('/api/session-folders', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ version: 1, ...sent }),
  })
  if (!response.ok) return
  if (unsaved === folders) unsaved = null
  // A folder that was deleted again meanwhile keeps its newer mark.
  const left = Object.entries(readStoredDeletions(runtimeKey)).filter(([id, time]) => time !== deletedFolderIds[id])
  writeStoredDeletions(runtimeKey, Object.fromEntries(left))
}
