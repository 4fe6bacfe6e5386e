import { z } from 'zod'
import { normalizeCandidatePath } from '../lib/paths'
import { isMiniChatWindow } from '../runtime/platform'
import { readJson, writeText } from '../runtime/browser-storage'
import { runtimeMemoryKey } from './worktrees/persisted-worktrees'
import { emptyDraft, type NewSessionDraft } from './session-ui-store'
import type { WorktreeMetadata, WorktreesByProject } from './worktrees/worktree-records'

// What a window remembers of each server, so that it comes back to the same chat: in memory for a switch and back, in
// local storage for the next visit.

/** What the window showed when it was last at a server. */
export type RuntimeSessionMemory = {
  sessionId: string | null
  directory: string | null
  draft: NewSessionDraft
  worktreeMetadata: ReadonlyMap<string, WorktreeMetadata>
  availableWorktreesByProject: WorktreesByProject
}

const memories = new Map<string, RuntimeSessionMemory>()

export function readRuntimeMemory(runtimeKey?: string): RuntimeSessionMemory | undefined {
  return memories.get(runtimeMemoryKey(runtimeKey))
}

/** Fields that the change does not name stay. */
export function changeRuntimeMemory(change: Partial<RuntimeSessionMemory>, runtimeKey?: string): void {
  const key = runtimeMemoryKey(runtimeKey)
  const blank = { sessionId: null, directory: null, draft: emptyDraft, worktreeMetadata: new Map(), availableWorktreesByProject: new Map() }
  memories.set(key, { ...blank, ...memories.get(key), ...change })
}

// ---- the last session of each server, over reloads

type PersistedSession = { sessionId: string; directory: string | null; updatedAt: number }

const sessionsKey = 'mv.sessions.last'
const keptRuntimes = 20

const storedSessions = z.object({ version: z.literal(1), runtimes: z.record(z.string(), z.unknown()) })
const storedSession = z.object({
  sessionId: z.string().min(1),
  directory: z.string().min(1).nullable().catch(null),
  updatedAt: z.number().catch(0),
})

function readPersistedSessions(): Record<string, PersistedSession> {
  const stored = storedSessions.safeParse(readJson(sessionsKey))
  return Object.fromEntries(
    Object.entries(stored.data?.runtimes ?? {}).flatMap(([key, value]) => {
      const session = storedSession.safeParse(value)
      return key && session.success ? [[key, session.data] as const] : []
    }),
  )
}

/** Windows side by side each come back to their own, or to their new session; one that has shown nothing yet goes on with the newest. */
const ownKey = (runtimeKey?: string) => `${sessionsKey}.${runtimeMemoryKey(runtimeKey)}`

export function readPersistedSession(runtimeKey?: string): PersistedSession | null {
  const own = readJson(ownKey(runtimeKey), 'sessionStorage')
  if (own !== undefined) return storedSession.safeParse(own).data ?? null
  return readPersistedSessions()[runtimeMemoryKey(runtimeKey)] ?? null
}

/** Null forgets it. What other windows have shown stays. */
export function writePersistedSession(session: Pick<PersistedSession, 'sessionId' | 'directory'> | null): void {
  // The main window begins with what it showed itself.
  if (isMiniChatWindow()) return
  const own = readPersistedSession()
  const shown = session && { ...session, updatedAt: Date.now() }
  writeText(ownKey(), JSON.stringify(shown), 'sessionStorage')
  const { [runtimeMemoryKey()]: newest, ...others } = readPersistedSessions()
  const runtimes = Object.entries(others)
    .sort(([, one], [, other]) => other.updatedAt - one.updatedAt)
    .slice(0, keptRuntimes - 1)
  const next = shown ?? (newest?.sessionId === own?.sessionId ? null : newest)
  if (next) runtimes.push([runtimeMemoryKey(), next])
  writeText(sessionsKey, JSON.stringify({ version: 1, runtimes: Object.fromEntries(runtimes) }))
}

/** The next visit doesn't begin with this session. What another window has shown since stays. */
export function forgetPersistedSession(sessionId: string | null): void {
  if (readPersistedSession()?.sessionId === sessionId) writePersistedSession(null)
}

// ---- where sessions live, for those that no list names

const directoriesKey = 'mv.sessions.directories'
const keptDirectories = 500

/** By server, the sessions with their folders, the newest last. */
const storedDirectories = z.record(z.string(), z.array(z.tuple([z.string(), z.string()])).catch([])).catch({})

function readDirectories(): Record<string, [sessionId: string, directory: string][]> {
  return storedDirectories.parse(readJson(directoriesKey))
}

export function rememberSessionDirectory(sessionId: string, directory: string | null | undefined): void {
  const folder = normalizeCandidatePath(directory)
  if (!folder) return
  const stored = readDirectories()
  const held = stored[runtimeMemoryKey()] ?? []
  if (held.some(([id, known]) => id === sessionId && known === folder)) return
  const own = [...held.filter(([id]) => id !== sessionId), [sessionId, folder]].slice(-keptDirectories)
  writeText(directoriesKey, JSON.stringify({ ...stored, [runtimeMemoryKey()]: own }))
}

/** `runtime`: what this window remembers itself. */
export function getRememberedSessionDirectory(sessionId: string): { runtime: string | null; persisted: string | null } {
  const memory = readRuntimeMemory()
  const own = readDirectories()[runtimeMemoryKey()]
  return {
    runtime: memory?.sessionId === sessionId ? memory.directory : null,
    persisted: own?.find(([id]) => id === sessionId)?.[1] ?? null,
  }
}
