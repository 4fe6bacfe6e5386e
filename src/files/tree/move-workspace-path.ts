import { isFileSystemError, type FilesApi } from '../../runtime/files/files-api'
import { describeFailure } from '../../sessions/describe-failure'
import { moveFileComments } from '../../sessions/drafts/move-file-comments'
import { useUIStore } from '../../shell/ui-store'
import { beginWorkspacePathMove, remapMovedPath } from '../tabs/workspace-path-moves'

/** `reason`: a sentence for the user, where one is known. */
type MoveOutcome = { status: 'moved' | 'conflict' } | { status: 'failed'; reason?: string }

/** Moves a file or folder with all that is kept of it by path. Never fails. */
export async function moveWorkspacePath(files: FilesApi, from: string, to: string): Promise<MoveOutcome> {
  if (!files.rename) return { status: 'failed' }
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
