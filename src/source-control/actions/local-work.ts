import { peekBinding } from '../../accounts/repository-bindings'
import type { PullReference } from '../../contract/trackers'
import { getUnpushedCounts } from '../../git/api/branches-api'
import { useGitStore } from '../../git/state/git-store'
import { normalizePath } from '../../lib/paths'
import { listKnownSessions } from '../../sessions/lists/session-queries'
import { resolveSessionDirectory } from '../../sessions/lists/session-records'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { getSessionStatusType } from '../../sync/sync-reads'

export type LocalWork = {
  /** Commits of its branch that only this computer has. */
  unpushed: number
  /** An agent still works on its branch, so that what it does would not be in what is merged. */
  hasAgent: boolean
}

/** What is going on here on the branch of a pull request, in whichever worktree. `directory`: any folder of the repository. */
export async function findLocalWork({ head, headRepo }: PullReference, directory: string): Promise<LocalWork> {
  const folder = normalizePath(directory)
  const nameOf = ({ owner, repo }: { owner: string; repo: string }) => `${owner}/${repo}`.toLowerCase()
  // A stranger's branch may be called like one of these.
  const isOwn = headRepo !== null && peekBinding(folder)?.hosted.some((hosted) => nameOf(hosted) === nameOf(headRepo))
  if (!isOwn) return { unpushed: 0, hasAgent: false }
  const hasAgent = listCheckouts(folder, head).some(isAgentAtWork)
  const unpushed = await getUnpushedCounts(folder, [head]).then((counts) => counts[head] ?? 0, () => 0)
  return { unpushed, hasAgent }
}

/** The folders of the repository in which the branch is checked out. */
function listCheckouts(folder: string, branch: string): string[] {
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const [project, worktrees = []] = [...availableWorktreesByProject].find(([path, list]) => {
    return [path, ...list.map((worktree) => worktree.path)].some((each) => normalizePath(each) === folder)
  }) ?? [folder]
  const branchOf = (path: string) => useGitStore.getState().directories.get(path)?.status?.current ?? worktrees.find((worktree) => normalizePath(worktree.path) === path)?.branch
  return [...new Set([project, folder, ...worktrees.map(({ path }) => path)].map(normalizePath))].filter((path) => branchOf(path) === branch)
}

function isAgentAtWork(folder: string): boolean {
  return listKnownSessions().some((session) => {
    return normalizePath(resolveSessionDirectory(session)) === folder && ['busy', 'retry'].includes(getSessionStatusType(session.id) ?? 'idle')
  })
}
