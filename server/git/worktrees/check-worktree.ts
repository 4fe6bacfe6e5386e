/*
 * Collects the reasons against a worktree and changes nothing; an empty list means that none was
 * found. The branch is checked by the rules of its mode and the folder apart from that, so one
 * request can get a problem for each.
 */
import { existsSync } from 'node:fs'
import type { ValidateWorktreeRequest, WorktreeProblem } from '../../../src/contract/git-worktrees'
import { freeBranchName, readBranches, requireBranchName } from '../branches/branches'
import { listWorktrees, type ListedWorktree } from '../repository'
import { findRemoteBranch } from './worktree-source'

/** What stands in the way of a worktree that somebody is about to make. `folderOf`: where one of that name would lie. */
export async function findWorktreeProblems(
  root: string,
  { mode, branchName, worktreeName }: ValidateWorktreeRequest,
  folderOf: (main: string, name: string) => Promise<string>,
): Promise<WorktreeProblem[]> {
  const worktrees = await listWorktrees(root)
  const problems: WorktreeProblem[] = []
  if (branchName && mode === 'new') problems.push(...(await checkNewBranch(root, branchName)))
  if (branchName && mode === 'existing') problems.push(...(await checkExistingBranch(root, branchName, worktrees)))
  if (worktreeName) {
    // Git lists the main worktree first.
    const folder = await folderOf(worktrees[0]!.path, worktreeName)
    // A worktree that git still lists keeps its folder taken, even when the folder was deleted.
    if (existsSync(folder) || worktrees.some(({ path }) => path === folder)) {
      problems.push({ code: 'worktree_exists', message: 'There is a worktree in a folder of this name already.' })
    }
  }
  return problems
}

async function checkExistingBranch(root: string, name: string, worktrees: readonly ListedWorktree[]): Promise<WorktreeProblem[]> {
  const branch = (await findRemoteBranch(root, name))?.branch ?? name
  const user = worktrees.find((worktree) => worktree.branch === branch)
  return user
    ? [{ code: 'branch_in_use', message: `The branch "${branch}" is checked out in ${user.path}.`, branch, folder: user.path }]
    : []
}

async function checkNewBranch(root: string, name: string): Promise<WorktreeProblem[]> {
  // A refused name becomes a value here, so that it is told as a problem and doesn't make the
  // whole check fail.
  const failure = await requireBranchName(root, name).then(
    () => null,
    (error: Error) => error,
  )
  if (failure) return [{ code: 'invalid_branch', message: failure.message, branch: name }]
  const { all } = await readBranches(root, { onlyLocal: true })
  // An unchanged answer means that the name can be used. With `fix/login` taken, both `fix` and
  // `fix/login/again` come back changed, and the search below finds `fix/login` for each.
  if (freeBranchName(name, all) === name) return []
  // Git keeps branches in folders: "a" leaves no room for "a/b".
  const other = all.find((taken) => taken === name || taken.startsWith(`${name}/`) || name.startsWith(`${taken}/`))
  return [{ code: 'branch_exists', message: `There is a branch "${other}" already.`, branch: other }]
}
