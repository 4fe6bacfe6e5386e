/*
 * Remembers, by normalized path, which worktrees are being removed, until the mark is cleared or
 * the runtime is reset.
 */
import { create } from 'zustand'
import { normalizePath } from '../../lib/paths'
import { registerRuntimeReset } from '../../runtime/switch-reset'

/** The worktrees that are being removed. */
const useRemovals = create<{ paths: ReadonlySet<string> }>()(() => ({ paths: new Set() }))
registerRuntimeReset('caches', () => useRemovals.setState({ paths: new Set() }))

/**
 * Marks are not counted: a path marked twice is one entry, and a single clear takes it away.
 */
export function markWorktreeRemoving(path: string): void {
  useRemovals.setState(({ paths }) => ({ paths: new Set(paths).add(normalizePath(path)) }))
}

export function clearWorktreeRemoving(path: string): void {
  useRemovals.setState(({ paths }) => ({ paths: new Set([...paths].filter((other) => other !== normalizePath(path))) }))
}

export function isWorktreeRemoving(path: string): boolean {
  return useRemovals.getState().paths.has(normalizePath(path))
}

/**
 * Selects a boolean, so a removal elsewhere does not render this component again.
 */
export function useWorktreeRemoving(path: string | null | undefined): boolean {
  return useRemovals((state) => state.paths.has(normalizePath(path)))
}
