/*
 * Sorts each project's archived sessions into named folders once the sessions have loaded. It runs
 * again for each new sections array, so filing has to be repeatable: existing folders are reused,
 * and a session already in its folder is skipped.
 */
import { useEffect } from 'react'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { worktreeGroupLabel } from '../../sessions/lists/list-labels'
import { useSessionFoldersStore } from '../../sessions/folders/session-folders-store'
import type { ProjectSection } from '../model/sidebar-group'

/** Where archived sessions show in the list, each goes into a folder that is named after the place it worked in. */
export function useArchivedSessionFolders(sections: readonly ProjectSection[]): void {
  const hasLoaded = useGlobalSessions((state) => state.hasLoaded)
  useEffect(() => {
    if (hasLoaded) sections.forEach(fileArchivedSessions)
  }, [hasLoaded, sections])
}

function fileArchivedSessions({ project, groups }: ProjectSection): void {
  // A project without an archived group falls back to an empty object, has no scope key and is
  // left alone.
  const { folderScopeKey: scopeKey, sessions = [] } = groups.find(({ isArchivedBucket }) => isArchivedBucket) ?? {}
  if (!scopeKey) return
  const { getFoldersForScope, createFolder, addSessionToFolder } = useSessionFoldersStore.getState()
  for (const { session } of sessions) {
    const name = worktreeGroupLabel(session, project.normalizedPath)
    // Asked anew for each session, so a folder made for one can serve the next. Case is ignored:
    // "Main" and "main" share a folder.
    const named = getFoldersForScope(scopeKey).find((known) => known.name.toLowerCase() === name.toLowerCase())
    const folder = named ?? createFolder(scopeKey, name)
    if (!folder.sessionIds.includes(session.id)) addSessionToFolder(scopeKey, folder.id, session.id)
  }
}
