import { tryGit } from '../git/run/run-git'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { refuseSpaceFolder } from '../spaces/refusals'

/** Makes a folder a git repository; one that is one already stays as it is. */
export async function initializeRepository(directory: string, { folders, workspace }: Services): Promise<void> {
  refuseSpaceFolder(directory)
  if (!(await workspace.contains(directory))) throw refuse(403, 'ForbiddenError', 'This folder does not belong to any project.')
  const made = await tryGit(directory, ['init', '--quiet'], { signal: AbortSignal.timeout(30_000) }).catch(() => {
    throw refuse(501, 'UnknownError', 'Git is not installed on this machine, or the folder is gone.')
  })
  if (!made.isFine) throw refuse(500, 'UnknownError', 'Git could not make this folder a repository.')
  // OpenCode remembers what it found in a folder; it has to look again.
  await folders.renew(directory)
}

/** The form of OpenCode's own errors, in which callers read this call's. */
function refuse(status: number, tag: string, message: string): HttpFailure {
  return new HttpFailure(status, message, { _tag: tag, message })
}
