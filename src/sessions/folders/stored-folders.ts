import {
  type FolderDeletionMarks,
  type FoldersMap,
  type FolderState,
  readDeletionMarks,
  readFoldersMap,
  readFolderState,
  readTexts,
} from '../../contract/session-folders'
import { isRecord } from '../../lib/is-record'
import { readJson, readText, removeText, writeText } from '../../runtime/browser-storage'

// The folders of each server as this browser knows them.

const foldersKey = 'mv.sessions.folders'
const collapseKey = 'mv.sessions.folderCollapse'
const baseKey = 'mv.sessions.folderBase'
const deletionsKey = 'mv.sessions.folderDeletions'
const indexKey = `${foldersKey}.v2.index`

const keyFor = (base: string, runtimeKey: string) => `${base}.v2:${encodeURIComponent(runtimeKey)}`

export type StoredFolders = {
  foldersMap: FoldersMap
  collapsedFolderIds: ReadonlySet<string>
  /** As the server had them when it was last asked. Where the others differ from it, the user has changed them here. */
  base: Pick<FolderState, 'foldersMap' | 'collapsedFolderIds'>
}

export function readStoredFolders(runtimeKey: string): StoredFolders {
  claimUnversionedFolders(runtimeKey)
  const foldersMap = readFoldersMap(readJson(keyFor(foldersKey, runtimeKey)))
  const collapsedFolderIds = readTexts(readJson(keyFor(collapseKey, runtimeKey)))
  const base = readJson(keyFor(baseKey, runtimeKey))
  return {
    foldersMap,
    collapsedFolderIds: new Set(collapsedFolderIds),
    base: isRecord(base) ? readFolderState(base) : { foldersMap, collapsedFolderIds },
  }
}

export function writeStoredFolders(runtimeKey: string, { foldersMap, collapsedFolderIds, base }: StoredFolders): void {
  writeText(keyFor(foldersKey, runtimeKey), JSON.stringify(foldersMap))
  writeText(keyFor(collapseKey, runtimeKey), JSON.stringify([...collapsedFolderIds]))
  writeText(keyFor(baseKey, runtimeKey), JSON.stringify(base))
  writeIndex(enterRuntime(readIndex(), runtimeKey, Date.now()))
}

// ---- what was deleted, until the server knows it

export function readStoredDeletions(runtimeKey: string): FolderDeletionMarks {
  return readDeletionMarks(readJson(keyFor(deletionsKey, runtimeKey)))
}

export function writeStoredDeletions(runtimeKey: string, marks: FolderDeletionMarks): void {
  const key = keyFor(deletionsKey, runtimeKey)
  if (Object.keys(marks).length > 0) writeText(key, JSON.stringify(marks))
  else removeText(key)
}

// ---- which servers there are

type FolderStorageIndex = {
  version: 2
  /** A server has taken over what was stored before there were several. */
  legacyClaimed: boolean
  /** The server whose folders were written last comes first. */
  runtimes: { runtimeKey: string; updatedAt: number }[]
}

function readIndex(): FolderStorageIndex {
  const stored = readJson(indexKey)
  if (!isRecord(stored) || stored.version !== 2 || !Array.isArray(stored.runtimes)) {
    return { version: 2, legacyClaimed: false, runtimes: [] }
  }
  const runtimes = stored.runtimes.filter((entry): entry is FolderStorageIndex['runtimes'][number] => {
    return isRecord(entry) && typeof entry.runtimeKey === 'string' && Number.isFinite(entry.updatedAt)
  })
  return { version: 2, legacyClaimed: stored.legacyClaimed === true, runtimes }
}

function writeIndex(index: FolderStorageIndex): void {
  writeText(indexKey, JSON.stringify(index))
}

function enterRuntime(index: FolderStorageIndex, runtimeKey: string, updatedAt: number): FolderStorageIndex {
  const others = index.runtimes.filter((entry) => entry.runtimeKey !== runtimeKey)
  return { ...index, runtimes: [{ runtimeKey, updatedAt }, ...others] }
}

/** Folders from before they were kept by server go to the first server that asks. */
function claimUnversionedFolders(runtimeKey: string): void {
  const index = readIndex()
  if (index.legacyClaimed) return
  const bases = [foldersKey, collapseKey]
  const isCopied = bases.every((base) => {
    const text = readText(base)
    return text === null || writeText(keyFor(base, runtimeKey), text)
  })
  if (!isCopied) return
  writeIndex(enterRuntime({ ...index, legacyClaimed: true }, runtimeKey, 0))
  if (readIndex().legacyClaimed) for (const base of bases) removeText(base)
}
