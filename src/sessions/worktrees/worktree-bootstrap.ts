import { create } from 'zustand'
import type { WorktreeBootstrap } from '../../contract/git'
import { normalizePath, parentDirectory } from '../../lib/paths'
import { registerRuntimeReset } from '../../runtime/switch-reset'

// A new worktree takes its time: the server checks it out and then runs the project's setup commands in it.

/** By normalised path, the worktrees that were made in this window. A session may work in a folder of one: `findBootstrap`. */
export const useWorktreeBootstrapStore = create<{ entries: ReadonlyMap<string, WorktreeBootstrap> }>()(() => ({ entries: new Map() }))

registerRuntimeReset('caches', () => useWorktreeBootstrapStore.setState({ entries: new Map() }))

type Entries = ReadonlyMap<string, WorktreeBootstrap>

/** The worktree around a folder. */
function findWorktreePath(entries: Entries, directory: string | null | undefined): string | undefined {
  if (entries.size === 0) return undefined
  let folder: string | null = normalizePath(directory)
  while (folder && !entries.has(folder)) folder = parentDirectory(folder)
  return folder || undefined
}

export function findBootstrap(entries: Entries, directory: string | null | undefined): WorktreeBootstrap | undefined {
  return entries.get(findWorktreePath(entries, directory) ?? '')
}

export function getWorktreeBootstrapState(directory: string): WorktreeBootstrap | undefined {
  return findBootstrap(useWorktreeBootstrapStore.getState().entries, directory)
}

/** The checkout of a worktree or its setup commands still run. */
export function useWorktreeBootstrapPending(directory: string | null | undefined): boolean {
  return useWorktreeBootstrapStore(({ entries }) => {
    const bootstrap = findBootstrap(entries, directory)
    return bootstrap?.status === 'pending' || (bootstrap?.status === 'ready' && bootstrap.setup === 'running')
  })
}

export function recordWorktreeBootstrapStatus(directory: string, bootstrap: WorktreeBootstrap): void {
  const key = findWorktreePath(useWorktreeBootstrapStore.getState().entries, directory) ?? normalizePath(directory)
  if (key) useWorktreeBootstrapStore.setState(({ entries }) => ({ entries: new Map(entries).set(key, bootstrap) }))
}

export function forgetWorktreeBootstrap(directory: string): void {
  useWorktreeBootstrapStore.setState(({ entries }) => {
    const kept = new Map(entries)
    kept.delete(normalizePath(directory))
    return { entries: kept }
  })
}
