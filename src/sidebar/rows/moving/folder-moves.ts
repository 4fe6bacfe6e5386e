import { translateNow } from '../../../i18n/translate-now'
import { useSessionFoldersStore, type SessionFolder, type SessionFoldersState } from '../../../sessions/folders/session-folders-store'
import { startFolderRename } from '../../../shell/sidebar-view-store'

// A project has folders in several scopes, one for its root and one for each worktree. A session lies in a folder of its own group's
// scope, and only in one.

export type FolderEntry = { scopeKey: string; folder: SessionFolder }

export function listFolders(foldersMap: SessionFoldersState['foldersMap'], scopeKeys: readonly string[]): FolderEntry[] {
  return scopeKeys.flatMap((scopeKey) => (foldersMap[scopeKey] ?? []).map((folder) => ({ scopeKey, folder })))
}

export function unfileSessions(sessionIds: readonly string[], scopeKeys: readonly string[]): void {
  for (const scopeKey of scopeKeys) useSessionFoldersStore.getState().removeSessionsFromFolders(scopeKey, sessionIds)
}

export function fileSessions(
  sessionIds: readonly string[],
  target: { scopeKey: string; folderId: string },
  scopeKeys: readonly string[],
): void {
  unfileSessions(
    sessionIds,
    scopeKeys.filter((scopeKey) => scopeKey !== target.scopeKey),
  )
  useSessionFoldersStore.getState().addSessionsToFolder(target.scopeKey, target.folderId, sessionIds)
}

/** The row of the new folder asks for a name. */
export function fileSessionsInNewFolder(sessionIds: readonly string[], scopeKey: string, scopeKeys: readonly string[]): void {
  const folder = useSessionFoldersStore.getState().createFolder(scopeKey, translateNow('sessions.sidebar.folders.newFolderName'))
  startFolderRename(scopeKey, folder)
  fileSessions(sessionIds, { scopeKey, folderId: folder.id }, scopeKeys)
}
