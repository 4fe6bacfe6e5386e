import { isRecord } from '../../lib/is-record'
import { resolvePath } from '../../lib/paths'
import { opencodeClient } from '../../runtime/opencode/client'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readJson, writeText } from '../../runtime/browser-storage'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import { readRevert, readRevertMarker } from '../../sessions/sending/revert-marker'
import { followEvent, followStream } from '../../sync/events/event-followers'
import { mostFiles, readChangeTimes } from './change-times'

// OpenCode doesn't tell when it has put files back. Without that nobody knows whether they have been written in since.

const key = 'morvalen.revertedFiles'
const mostSessions = 50

export type RevertedFiles = {
  /** What the revert that stands now has put back. Those that the agent had made are gone since. */
  files: { path: string; isGone: boolean }[]
  /** False for a revert that this browser has not heard of when it wrote them. */
  isNoted: boolean
  /** By path: when the last revert, or its end, has left the file as it was then. */
  writtenAt: ReadonlyMap<string, number>
}

function readNotes(): Record<string, unknown> {
  const notes = readJson(key)
  return isRecord(notes) ? notes : {}
}

function readTimes(note: unknown): Map<string, number> | null {
  if (!isRecord(note) || !isRecord(note.times)) return null
  return new Map(Object.entries(note.times).map(([path, time]) => [path, Number(time)]))
}

/** What earlier reverts have written stays known: one that is narrower leaves the other files alone. */
function writeNote(sessionId: string, messageID: string | undefined, written: Iterable<readonly [path: string, time: number]>): void {
  const { [sessionId]: former, ...others } = readNotes()
  const times = readTimes(former) ?? new Map<string, number>()
  for (const [path, time] of written) {
    times.delete(path)
    times.set(path, time)
  }
  const note = { messageID, times: Object.fromEntries([...times].slice(-mostFiles)) }
  writeText(key, JSON.stringify(Object.fromEntries([...Object.entries(others), [sessionId, note]].slice(-mostSessions))))
}

function listFiles(sessionId: string, revert: SessionRecord['revert'] | null): RevertedFiles['files'] {
  const directory = getDirectoryForSession(sessionId) ?? ''
  return (revert?.files ?? []).map(({ file, status }) => ({ path: resolvePath(directory, file), isGone: status === 'added' }))
}

export function readRevertedFiles(sessionId: string): RevertedFiles {
  const files = listFiles(sessionId, readRevert(sessionId))
  const note = readNotes()[sessionId]
  const writtenAt = readTimes(note)
  if (!isRecord(note) || !writtenAt) return { files, isNoted: false, writtenAt: new Map() }
  return { files, isNoted: note.messageID === readRevertMarker(sessionId), writtenAt }
}

/** In milliseconds. Disks count time a little differently. */
const tolerance = 10

/** When the last revert of a session had put its files back. */
const endedAt = new Map<string, number>()

/**
 * The files of reverts that this window has seen begin: they are written again when the revert ends or moves. What happened
 * during an outage is not known, and a file that is wrongly taken for the revert's work would be overwritten without a question.
 */
const standing = new Map<string, string[]>()
followStream(({ type }) => type === 'connected' && standing.clear())
followEvent('session.revert.committed', ({ sessionID }) => void standing.delete(sessionID))

// Also what another browser takes back or restores is no work of somebody who writes.
followEvent('session.revert.written', ({ sessionID, at, revert }) => {
  endedAt.set(sessionID, at)
  const paths = listFiles(sessionID, revert).map(({ path }) => path)
  const written = [...(standing.get(sessionID) ?? []), ...paths]
  standing.set(sessionID, paths)
  if (written.length > 0)
    writeNote(
      sessionID,
      revert?.messageID,
      written.map((path) => [path, at + tolerance]),
    )
})

/** Also knows the reverts that this browser has not heard of. They stand in the log of their session, which may be long. Null: it can't be read. */
export async function readLoggedReverts(sessionId: string): Promise<RevertedFiles | null> {
  const log = await opencodeClient.listReverts(sessionId, getDirectoryForSession(sessionId)).catch(() => null)
  if (!log) return null
  const written = new Map<string, number>()
  let [paths, messageID]: [string[], string | undefined] = [[], undefined]
  for (const { at, revert } of log) {
    const next = revert === 'committed' ? [] : listFiles(sessionId, revert).map(({ path }) => path)
    if (revert !== 'committed') for (const path of [...paths, ...next]) written.set(path, at + tolerance)
    paths = next
    messageID = revert === 'committed' ? undefined : revert?.messageID
  }
  writeNote(sessionId, messageID, written)
  return readRevertedFiles(sessionId)
}

/** Reverts, or ends a revert, and notes when that has written files: the event may not come, or not in time. */
export async function writeRevertedFiles(sessionId: string, write: () => Promise<void>): Promise<void> {
  const { files } = readRevertedFiles(sessionId)
  endedAt.delete(sessionId)
  await write()
  const paths = new Set([...files, ...readRevertedFiles(sessionId).files].map(({ path }) => path))
  const times = await readChangeTimes(getDirectoryForSession(sessionId) ?? '', [...paths])
  if (times.size === 0) return
  // Somebody may have written into a file since: that is no work of the revert.
  const latest = (endedAt.get(sessionId) ?? Infinity) + tolerance
  writeNote(
    sessionId,
    readRevertMarker(sessionId),
    [...times].map(([path, time]) => [path, Math.min(time, latest)]),
  )
}
