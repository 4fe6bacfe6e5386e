/*
 * Joins three sources of change to the session lists, in a component that draws nothing. The
 * folders on screen are announced to the sync stores as a demand for early loading, projects and
 * worktrees that appear later are read once when they come, and app events pass through
 * followNewSessions, which gathers bursts before it reads again. Unmounting withdraws the demand,
 * the subscription and a refresh that still waits.
 */
import { useEffect, useId, useRef } from 'react'
import { normalizePath } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { refreshSessionsForDirectories, reloadSessions } from '../../sessions/lists/load-sessions'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useGlobalSessionIdentitySync } from '../../sessions/session-identity'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { listFoldersIn } from '../../sessions/worktrees/worktree-records'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import type { BootstrapDemand } from '../../sync/directories/bootstrap-demand'
import { useSyncContext } from '../../sync/sync-context'
import { followNewSessions } from './session-event-refresh'

/** Keeps the session lists of the projects current for as long as the main window is there. */
export function SessionListSync() {
  useBootstrappedDirectories()
  useNewDirectories()
  useEffect(() => {
    const refresh = followNewSessions({
      refreshAll: reloadSessions,
      refreshDirectories: (directories) => void refreshSessionsForDirectories(directories),
    })
    const unsubscribe = subscribeAppEvents(refresh.handle)
    // Unsubscribing comes first: an event handled after stop would start the timer anew.
    return () => {
      unsubscribe()
      refresh.stop()
    }
  }, [])

  useGlobalSessionIdentitySync()
  return null
}

/** The folder on screen and that of the session on screen are loaded before all others. */
function useBootstrappedDirectories() {
  // The id keeps the demands of two mounted instances apart, so that one doesn't clear those of
  // the other.
  const owner = `session-list-sync:${useId()}`
  const { childStores } = useSyncContext()
  const currentDirectory = useDirectoryStore((state) => normalizePath(state.currentDirectory))
  const sessionDirectory = useSessionUiStore((state) => normalizePath(state.currentSessionDirectory))
  useEffect(() => {
    // When both folders are '/a', the set leaves one demand; an empty path makes none.
    const demands = [...new Set([currentDirectory, sessionDirectory])].filter(Boolean).map((directory): BootstrapDemand => {
      return { directory, priority: 'selected', reason: 'session-list-sync' }
    })
    childStores.setBootstrapDemand(owner, demands)
  }, [childStores, owner, currentDirectory, sessionDirectory])
  // This stands apart from the effect above so that turning to another folder doesn't clear the
  // demand in between. It clears on unmount, or when the stores or the owner change.
  useEffect(() => () => childStores.clearBootstrapDemand(owner), [childStores, owner])
}

/** Projects and worktrees that came since the start. What was there then is loaded with everything else. */
function useNewDirectories() {
  const projects = useProjectsStore((state) => state.projects)
  const worktrees = useSessionUiStore((state) => state.availableWorktrees)
  const knownRef = useRef<readonly string[] | null>(null)
  useEffect(() => {
    const directories = [...new Set([...projects.map(({ path }) => normalizePath(path)), ...worktrees.flatMap(listFoldersIn)])]
    const known = knownRef.current
    knownRef.current = directories
    // On the first run known is null, so nothing counts as added. Later, ['/a'] followed by ['/a',
    // '/b'] reads only '/b'. The ref holds just the latest list: a folder that goes and comes back
    // counts as new.
    const added = directories.filter((directory) => known && !known.includes(directory))
    if (added.length > 0) void refreshSessionsForDirectories(added)
  }, [projects, worktrees])
}
