import { normalizeCandidatePath } from '../lib/paths'
import type { SessionPatch } from '../runtime/opencode/events'
import type { SessionRecord } from '../runtime/opencode/records'
import { isSameContent } from './same-content'

// What every holder of session lists agrees on: where a session lives, and which of two records of it counts.

/** The folder of the session, else that of its project. */
export function resolveSessionDirectory(session: Pick<SessionRecord, 'directory' | 'project'>): string | null {
  return normalizeCandidatePath(session.directory) ?? normalizeCandidatePath(session.project?.worktree)
}

/** The new record, with what it leaves open taken from the held one. The new record itself when it lacks nothing. */
export function mergeSessionRecords(incoming: SessionRecord, held: SessionRecord | undefined): SessionRecord {
  if (!held) return incoming
  const filled: Partial<SessionRecord> = {}
  if (!normalizeCandidatePath(incoming.directory) && normalizeCandidatePath(held.directory)) filled.directory = held.directory

  const [projectID, heldProjectID] = [projectIdOf(incoming), projectIdOf(held)]
  // What is known of another project says nothing about this one.
  if (!projectID || !heldProjectID || projectID === heldProjectID) {
    if (held.project && !incoming.project?.worktree) {
      const given = Object.entries(incoming.project ?? {}).filter(([, value]) => value)
      filled.project = { ...held.project, ...Object.fromEntries(given) }
    } else if (incoming.project && !incoming.project.id && held.project?.id) {
      filled.project = { ...incoming.project, id: held.project.id }
    }
    if (!incoming.projectID && held.projectID) filled.projectID = held.projectID
  }
  return Object.keys(filled).length > 0 ? { ...incoming, ...filled } : incoming
}

function projectIdOf({ projectID, project }: SessionRecord): string | undefined {
  return projectID || project?.id
}

// ---- comparing

/** Records that were read from local storage and that no server has confirmed yet, each with what events have told since. */
const storedRecords = new WeakMap<SessionRecord, readonly SessionPatch[]>()

export function markAsStored(session: SessionRecord): SessionRecord {
  storedRecords.set(session, [])
  return session
}

/** Undefined for a record of the server. */
export function patchesSinceStored(session: SessionRecord): readonly SessionPatch[] | undefined {
  return storedRecords.get(session)
}

/** A patch confirms only its own fields: the others of a stored record are as old as they were. */
export function passOnStoredMark(held: SessionRecord, patch: SessionPatch, patched: SessionRecord): SessionRecord {
  const earlier = storedRecords.get(held)
  if (earlier) storedRecords.set(patched, [...earlier, patch])
  return patched
}

/** Whether lists that hold one record need not change for the other. The server's record always replaces a stored one. */
export function isSameSessionRecord(held: SessionRecord, next: SessionRecord): boolean {
  if (held === next) return true
  if (storedRecords.has(held) && !storedRecords.has(next)) return false
  return held.time.updated === next.time.updated && isSameButForActivity(held, next)
}

/** What changes with every message, and what is compared by itself. No list shows a session's cost. */
const passingFields: ReadonlySet<string> = new Set<keyof SessionRecord>(['cost', 'tokens', 'time', 'directory', 'project'])

function isSameButForActivity(held: SessionRecord, next: SessionRecord): boolean {
  const isSame = (field: string) => {
    return passingFields.has(field) || isSameContent(held[field as keyof SessionRecord], next[field as keyof SessionRecord])
  }
  return (
    held.time.created === next.time.created &&
    held.time.archived === next.time.archived &&
    resolveSessionDirectory(held) === resolveSessionDirectory(next) &&
    Object.keys(held).every(isSame) &&
    Object.keys(next).every((field) => field in held || isSame(field))
  )
}

export function isSameSessionList(held: readonly SessionRecord[], next: readonly SessionRecord[]): boolean {
  return held.length === next.length && held.every((session, index) => isSameSessionRecord(session, next[index]!))
}

/** The session was only used: neither its place nor anything a list shows of it changed. */
export function isOnlyActivityTimeChange(held: SessionRecord, next: SessionRecord): boolean {
  const merged = mergeSessionRecords(next, held)
  return merged.time.updated !== held.time.updated && isSameButForActivity(held, merged)
}

// ---- order

export function sessionActivityTime({ time }: SessionRecord): number {
  return Number.isFinite(time.updated) ? time.updated : Number.isFinite(time.created) ? time.created : 0
}

/** The session that was used last comes first. */
export function compareByActivity(one: SessionRecord, other: SessionRecord): number {
  const byTime = sessionActivityTime(other) - sessionActivityTime(one)
  return byTime !== 0 ? byTime : one.id < other.id ? 1 : one.id > other.id ? -1 : 0
}
