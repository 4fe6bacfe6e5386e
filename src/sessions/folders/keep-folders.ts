import { registerPageHideFlush } from '../../runtime/storage'
import { type StoredFolders, writeStoredFolders } from './stored-folders'

// The folders go to this browser's storage a moment after each change. To the server they go by load-folders.ts.

const writeDelay = 300

export type KeptFolders = StoredFolders & { runtimeKey: string }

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
