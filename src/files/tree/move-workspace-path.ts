import { isPathWithin } from '../../lib/paths'
import { isFileSystemError, type FilesApi } from '../../runtime/files/files-api'
import { describeFailure } from '../../sessions/describe-failure'
import { moveFileComments } from '../../sessions/drafts/move-file-comments'
import { useUIStore } from '../../shell/ui-store'
import { listUnsavedFiles } from '../../kit/files/file-drafts'
import { beginWorkspacePathMove, remapMovedPath } from '../../kit/files/tabs/workspace-path-moves'

type MoveOutcome =
  | { status: 'moved' | 'conflict' }
  /** Of a file that was there: its text would have no place any more. */
  | { status: 'unsaved'; path: string }
  /** `reason`: a sentence for the user, where one is known. */
  | { status: 'failed'; reason?: string }

/** Moves a file or folder with all that is kept of it by path. Never fails. */
export async function moveWorkspacePath(files: FilesApi, from: string, to: string): Promise<MoveOutcome> {
  if (!files.rename) return { status: 'failed' }
  // Another spelling of the same name is no other file.
  const unsaved = listUnsavedFiles(to).find((path) => !isPathWithin(path, from))
  if (unsaved) {
    const isOnDisk = await files.statFile?.(unsaved).then(
      () => true,
      () => false,
    )
    return isOnDisk ? { status: 'conflict' } : { status: 'unsaved', path: unsaved }
  }
  const move = beginWorkspacePathMove(from)
  try {
    const { success } = await files.rename(from, to)
    if (!success) return { status: 'failed' }
    move.commit(to)
    // Another chat may work in a folder around this one, with tabs of its own.
    const { contextPanelByDirectory, moveContextFilePaths } = useUIStore.getState()
    for (const directory of Object.keys(contextPanelByDirectory)) moveContextFilePaths(directory, from, to)
    moveFileComments((path) => remapMovedPath(path, from, to))
    return { status: 'moved' }
  } catch (error) {
    if (isFileSystemError(error) && error.reason === 'already-exists') return { status: 'conflict' }
    return { status: 'failed', reason: describeFailure(error) }
  } finally {
    move.abort()
  }
}
