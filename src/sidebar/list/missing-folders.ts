/*
 * Keeps a shared record of which project folders are missing. useMissingFolderChecks follows the
 * folders and writes each answer under its path, and useProjectFolderMissing reads one path from
 * it.
 */
import { useEffect } from 'react'
import { create } from 'zustand'
import { followMissingFolder } from '../../runtime/opencode/directory-availability'
import { awaitStartTurn } from '../../runtime/start-order'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useSyncContext } from '../../sync/sync-context'
import type { SidebarProject } from '../model/sidebar-group'

/** By path. It is kept here and not in the headers, which come and go while the list scrolls. */
const useMissingFolders = create<Record<string, boolean>>()(() => ({}))

// The true replaces the whole record; merging an empty object would keep the old paths.
registerRuntimeReset('caches', () => useMissingFolders.setState({}, true))

/**
 * A path without an answer yet counts as present, so no warning shows too early.
 */
export function useProjectFolderMissing(directory: string): boolean {
  return useMissingFolders((missing) => missing[directory] === true)
}

/** Follows whether the projects' folders are there. */
export function useMissingFolderChecks(projects: readonly SidebarProject[], enabled: boolean): void {
  const { runtimeKey } = useSyncContext()
  // One sorted string lets the effect compare by content: a new array, or the same projects
  // reordered, leaves the running checks alone.
  const paths = projects
    .map(({ normalizedPath }) => normalizedPath)
    .sort()
    .join('\n')
  useEffect(() => {
    if (!enabled || !paths) return undefined
    // If the effect ends while the start turn is still awaited, no follower may begin, since the
    // cleanup has already run.
    let isOver = false
    let stops: (() => void)[] = []
    void awaitStartTurn().then(() => {
      if (isOver) return
      stops = paths.split('\n').map((path) => {
        return followMissingFolder(path, (isMissing) => useMissingFolders.setState({ [path]: isMissing }))
      })
    })
    return () => {
      isOver = true
      for (const stop of stops) stop()
    }
  }, [enabled, paths, runtimeKey])
}
