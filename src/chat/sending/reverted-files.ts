import { isRecord } from '../../lib/is-record'
import { resolvePath } from '../../lib/paths'
import { readJson, writeText } from '../../sessions/browser-storage'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import { readRevert, readRevertMarker } from '../../sessions/sending/revert-marker'
import { followEvent } from '../../sync/events/event-followers'
import { readChangeTimes } from './change-times'

// OpenCode doesn't tell when it has put files back. Without that nobody knows whether they have been written in since.

const key = 'morvalen.revertedFiles'
const mostSessions = 50

export type RevertedFiles = {
  /** What the revert that stands now has put back. Those that the agent had made are gone since. */
  files: { path: string; isGone: boolean }[]
  /** False for a revert from elsewhere: nobody here knows when it wrote them. */
  isNoted: boolean
  /** By path: when the last revert here, or its end, has left the file as it was then. */
  writtenAt: ReadonlyMap<string, number>
}

function readNotes(): Record<string, unknown> {
  const notes = readJson(key)
  return isRecord(notes) ? notes : {}
}

export function readRevertedFiles(sessionId: string): RevertedFiles {
  const directory = getDirectoryForSession(sessionId) ?? ''
  const files = (readRevert(sessionId)?.files ?? []).map(({ file, status }) => ({ path: resolvePath(directory, file), isGone: status === 'added' }))
  const note = readNotes()[sessionId]
  if (!isRecord(note) || !isRecord(note.times)) return { files, isNoted: false, writtenAt: new Map() }
  const writtenAt = new Map(Object.entries(note.times).map(([path, time]) => [path, Number(time)]))
  return { files, isNoted: note.messageID === readRevertMarker(sessionId), writtenAt }
}

/** When the last revert of a session had put its files back. */
const endedAt = new Map<string, number>()
followEvent('session.revert.written', ({ sessionID, at }) => void endedAt.set(sessionID, at))

/** In milliseconds. Disks count time a little differently. */
const tolerance = 10

/** Reverts, or ends a revert, and notes when that has written files. */
export async function writeRevertedFiles(sessionId: string, write: () => Promise<void>): Promise<void> {
  const { files } = readRevertedFiles(sessionId)
  endedAt.delete(sessionId)
  await write()
  const paths = new Set([...files, ...readRevertedFiles(sessionId).files].map(({ path }) => path))
  const times = await readChangeTimes(getDirectoryForSession(sessionId) ?? '', [...paths])
  if (times.size === 0) return
  const { [sessionId]: _former, ...others } = readNotes()
  // Somebody may have written into a file since: that is no work of the revert.
  const latest = (endedAt.get(sessionId) ?? Infinity) + tolerance
  const written = [...times].map(([path, time]) => [path, Math.min(time, latest)])
  const note = { messageID: readRevertMarker(sessionId), times: Object.fromEntries(written) }
  writeText(key, JSON.stringify(Object.fromEntries([...Object.entries(others), [sessionId, note]].slice(-mostSessions))))
}
