import { isRecord } from '../../lib/is-record'
import { resolvePath } from '../../lib/paths'
import { readJson, writeText } from '../../sessions/browser-storage'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import { readRevert, readRevertMarker } from '../../sessions/sending/revert-marker'
import { readChangeTimes } from './change-times'

// OpenCode doesn't tell when it has put files back. Without that nobody knows whether they have been written in since.

const key = 'morvalen.revertedFiles'
const mostSessions = 50

export type RevertedFiles = {
  /** What the revert that stands now has put back. Those that the agent had made are gone since. */
  files: { path: string; isGone: boolean }[]
  /** When that was, as the disk counts time; missing for a revert from elsewhere. */
  revertedAt?: number
  /** When a revert or its end last wrote files of this session. */
  writtenAt?: number
}

function readNotes(): Record<string, unknown> {
  const notes = readJson(key)
  return isRecord(notes) ? notes : {}
}

export function readRevertedFiles(sessionId: string): RevertedFiles {
  const directory = getDirectoryForSession(sessionId) ?? ''
  const files = (readRevert(sessionId)?.files ?? []).map(({ file, status }) => ({ path: resolvePath(directory, file), isGone: status === 'added' }))
  const note = readNotes()[sessionId]
  if (!isRecord(note) || typeof note.time !== 'number') return { files }
  return { files, writtenAt: note.time, ...(note.messageID === readRevertMarker(sessionId) && { revertedAt: note.time }) }
}

/** Reverts, or ends a revert, and notes when that has written files. */
export async function writeRevertedFiles(sessionId: string, write: () => Promise<void>): Promise<void> {
  const { files } = readRevertedFiles(sessionId)
  await write()
  const written = new Set([...files, ...readRevertedFiles(sessionId).files].map(({ path }) => path))
  const times = await readChangeTimes(getDirectoryForSession(sessionId) ?? '', [...written])
  if (times.size === 0) return
  const { [sessionId]: _former, ...others } = readNotes()
  // All are written at once. What is newer than the oldest was changed by somebody while this was read.
  const note = { messageID: readRevertMarker(sessionId), time: Math.min(...times.values()) }
  writeText(key, JSON.stringify(Object.fromEntries([...Object.entries(others), [sessionId, note]].slice(-mostSessions))))
}
