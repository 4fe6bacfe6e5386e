import { branchPullsSchema, type BranchPullStatus, type PullReference } from '../../contract/trackers'
import { getUnpushedCounts } from '../../git/api/branches-api'
import { getGitStatus } from '../../git/api/repository-api'
import { useGitStore } from '../../git/state/git-store'
import { normalizePath } from '../../lib/paths'
import { callServer } from '../../runtime/call-server'
import { listSessionsIn } from '../../sessions/lists/session-queries'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { listWorktreesOf } from '../../sessions/worktrees/worktree-records'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { getSessionStatusType } from '../../sync/sync-reads'
import { isSameRepository } from '../data/host-place'

export type LocalWork = {
  /** Changed files in a folder where its branch is checked out. */
  uncommitted: number
  /** Commits of its branch that only this computer has. */
  unpushed: number
  /** An agent still works on its branch, so that what it does would not be in what is merged. */
  hasAgent: boolean
}

type Checkout = { directory: string; branch: string }
type KnownStatus = Extract<BranchPullStatus, { state: 'known' }>

/** What is going on here on the branch of a pull request, in whichever worktree. `directory`: any folder of the repository. */
export async function findLocalWork({ head, headRepo, url }: PullReference, directory: string): Promise<LocalWork> {
  const folder = normalizePath(directory)
  const checkouts = listCheckouts(folder)
  // The branch may have another name here, and a stranger's one may be called like one of these.
  const known = [...checkouts, { directory: folder, branch: head }]
  const own = headRepo
    ? await listThose(known, ({ place, pull }) => {
        // A remote may still have the name that the repository had before.
        return pull?.url === url || (place.name === head && isSameRepository(place.context, headRepo))
      }).catch(() => [])
    : []
  if (own.length === 0) return { uncommitted: 0, unpushed: 0, hasAgent: false }
  const folders = own.filter((one) => checkouts.includes(one)).map(({ directory: path }) => path)
  const [counts, changed] = await Promise.all([
    getUnpushedCounts(folder, [...new Set(own.map(({ branch }) => branch))].slice(0, 5)).catch(() => ({})),
    Promise.all(
      folders.map((path) =>
        getGitStatus(path).then(
          ({ files }) => files.length,
          () => 0,
        ),
      ),
    ),
  ])
  return { uncommitted: Math.max(0, ...changed), unpushed: Math.max(0, ...Object.values(counts)), hasAgent: folders.some(isAgentAtWork) }
}

async function listThose(branches: readonly Checkout[], isIt: (status: KnownStatus) => boolean): Promise<Checkout[]> {
  const call = { method: 'POST', body: { branches: branches.slice(0, 200) } }
  const { statuses } = await callServer('/api/source-control/branch-pulls', branchPullsSchema, call)
  return branches.filter((_branch, index) => {
    const status = statuses[index]
    return status?.state === 'known' && isIt(status)
  })
}

/** The folders of the repository, and what is checked out there. */
function listCheckouts(folder: string): Checkout[] {
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const { projects } = useProjectsStore.getState()
  const project = findProjectForDirectory(projects, availableWorktreesByProject, folder)?.project.path ?? folder
  const worktrees = listWorktreesOf(availableWorktreesByProject, project)
  const branchOf = (path: string) =>
    useGitStore.getState().directories.get(path)?.status?.current ??
    worktrees.find((worktree) => normalizePath(worktree.path) === path)?.branch
  return [...new Set([project, folder, ...worktrees.map(({ path }) => path)].map(normalizePath))].flatMap((directory) => {
    const branch = branchOf(directory)
    return branch ? { directory, branch } : []
  })
}

function isAgentAtWork(folder: string): boolean {
  return listSessionsIn(folder).some(({ id }) => ['busy', 'retry'].includes(getSessionStatusType(id) ?? 'idle'))
}
