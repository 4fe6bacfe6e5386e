/*
 * Keeps the worktree lists of several servers in one stored JSON record, keyed by runtime. Reading
 * validates layer by layer, so a damaged runtime, project entry or worktree is dropped without
 * losing its neighbours. Writing starts from that same cleaned reading, replaces the current
 * server's part and cuts the record to the most recently updated ones.
 */
import { z } from 'zod'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { readJson, writeText } from '../../runtime/browser-storage'
import type { WorktreeRecord, WorktreesByProject } from './worktree-records'

// The worktrees of each server's projects as they were last seen: the sidebar groups sessions by them before git was asked.

const storageKey = 'mv.sessions.worktrees'
const version = 2
const keptRuntimes = 10

const storedWorktree = z.looseObject({
  path: z.string().min(1),
  name: z.string(),
  branch: z.string(),
  projectDirectory: z.string(),
})
/**
 * A missing or malformed time counts as 0, which makes that runtime the first to go when there are
 * too many.
 */
const storedRuntime = z.object({ updatedAt: z.number().catch(0), entries: z.array(z.unknown()) })
const storedRecord = z.object({ version: z.literal(version), runtimes: z.record(z.string(), z.unknown()) })

type Entry = [project: string, worktrees: WorktreeRecord[]]
type StoredWorktrees = { version: 2; runtimes: Record<string, { updatedAt: number; entries: Entry[] }> }

/** The name under which things are remembered for a server. */
export function runtimeMemoryKey(runtimeKey: string = getRuntimeKey()): string {
  return runtimeKey.trim() || 'default'
}

export function readPersistedWorktrees(runtimeKey?: string): WorktreesByProject {
  // For an unknown server this is `new Map(undefined)`, an empty map.
  return new Map(readRecord().runtimes[runtimeMemoryKey(runtimeKey)]?.entries)
}

/** Other servers' lists stay as they are; of many servers the ones used last are kept. */
export function writePersistedWorktrees(worktrees: WorktreesByProject): void {
  const stored = readRecord()
  // The fresh time sorts this server to the front, so with eleven runtimes the one written longest
  // ago falls out.
  const own = { updatedAt: Date.now(), entries: [...worktrees].filter(([, list]) => list.length > 0) }
  const runtimes = Object.entries({ ...stored.runtimes, [runtimeMemoryKey()]: own })
    .sort(([, one], [, other]) => other.updatedAt - one.updatedAt)
    .slice(0, keptRuntimes)
  writeText(storageKey, JSON.stringify({ ...stored, runtimes: Object.fromEntries(runtimes) }))
}

function readRecord(): StoredWorktrees {
  const stored = storedRecord.safeParse(readJson(storageKey))
  // An unreadable record or one of another version reads as empty, and the next write replaces it.
  if (!stored.success) return { version, runtimes: {} }
  const runtimes = Object.entries(stored.data.runtimes).flatMap(([key, value]) => {
    const runtime = storedRuntime.safeParse(value)
    const entries = runtime.success ? runtime.data.entries.flatMap((entry) => readEntry(entry) ?? []) : []
    return key && runtime.success && entries.length > 0 ? [[key, { updatedAt: runtime.data.updatedAt, entries }] as const] : []
  })
  return { ...stored.data, runtimes: Object.fromEntries(runtimes) }
}

/**
 * The extra array around the entry survives flatMap, which flattens one level and would otherwise
 * split the pair.
 */
function readEntry(value: unknown): [Entry] | null {
  const entry = z.tuple([z.string(), z.array(z.unknown())]).safeParse(value)
  if (!entry.success) return null
  const project = normalizePath(entry.data[0])
  // The schema only tests; the stored objects themselves are kept, with whatever further fields
  // they have.
  const worktrees = entry.data[1].filter((worktree) => storedWorktree.safeParse(worktree).success) as WorktreeRecord[]
  return project && worktrees.length > 0 ? [[project, worktrees]] : null
}
