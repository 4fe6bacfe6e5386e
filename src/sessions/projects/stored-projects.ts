import { isRecord } from '../../lib/is-record'
import { readJson, writeText } from '../../runtime/browser-storage'
import { runtimeMemoryKey } from '../worktrees/persisted-worktrees'
import { normalizeProjects, type ProjectRecord } from './project-records'

// The projects of each server as they were last known here: a window shows them before the server has answered.

const storageKey = 'mv.sessions.projects'
const version = 1
const keptRuntimes = 10

export type StoredProjects = {
  projects: readonly ProjectRecord[]
  activeProjectId: string | null
  manualProjectOrder: readonly string[]
}

/** When the active project is gone the first one takes its place. */
export function readStoredProjects(runtimeKey?: string): StoredProjects {
  const stored = readRuntimes()[runtimeMemoryKey(runtimeKey)]
  const { projects: list, activeProjectId, manualProjectOrder } = isRecord(stored) ? stored : {}
  const projects = normalizeProjects(list)
  const ids = projects.map(({ id }) => id)
  const order = Array.isArray(manualProjectOrder) ? manualProjectOrder : []
  return {
    projects,
    activeProjectId: typeof activeProjectId !== 'string' ? null : (ids.find((id) => id === activeProjectId) ?? ids[0] ?? null),
    manualProjectOrder: order.filter((id): id is string => ids.includes(id)),
  }
}

/** Other servers' lists stay as they are; of many servers the ones used last are kept. */
export function writeStoredProjects({ projects, activeProjectId, manualProjectOrder }: StoredProjects): void {
  const { [runtimeMemoryKey()]: _former, ...others } = readRuntimes()
  const own = [runtimeMemoryKey(), { projects, activeProjectId, manualProjectOrder }] as const
  const runtimes = Object.fromEntries([own, ...Object.entries(others)].slice(0, keptRuntimes))
  writeText(storageKey, JSON.stringify({ version, runtimes }))
}

/** Another window of this browser wrote its lists. */
export function onStoredProjectsChanged(listener: () => void): void {
  window.addEventListener('storage', ({ key }) => {
    if (key === storageKey) listener()
  })
}

/** The server used last comes first. */
function readRuntimes(): Record<string, unknown> {
  const stored = readJson(storageKey)
  return isRecord(stored) && stored.version === version && isRecord(stored.runtimes) ? stored.runtimes : {}
}
