import { join } from 'node:path'
import { readCreatedFrom } from '../branches/created-from'
import { stateOfChanges } from '../changes/changes-state'
import { readIgnoredFiles, readStatus } from '../changes/status'
import { findCheckout } from '../checkout'
import { listMissing } from '../history/missing-commits'
import { listWorktrees, readCurrentBranch } from '../repository'
import { submodulePaths } from '../run/file-programs'
import { tryAskGit } from '../run/run-git'

/** Of all that the removal of a worktree would cost. Null: it can't be read. */
export async function readWorktreeState(path: string): Promise<string | null> {
  const checkout = await findCheckout(path).catch(() => null)
  // A folder that has lost its link to the repository would answer for the checkout around it.
  if (checkout?.root !== path) return null
  // All worktrees share the stashes, which outlive them.
  const [{ stashCount: _stashCount, ...status }, ignored] = await Promise.all([readStatus(checkout), readIgnoredFiles(checkout)])
  return stateOfChanges(path, status.files, status, ignored)
}

/** The commits that would be gone with the branch of this checkout. Null: they can't be counted. */
export async function countOwnCommits(root: string): Promise<number | null> {
  const branch = await readCurrentBranch(root)
  const others = [...(branch === 'HEAD' ? [] : [`--exclude=${branch}`]), '--branches', '--remotes', '--tags']
  const { isFine, output } = await tryAskGit(root, ['log', '--format=%H,%ct,%ae %at,%P', 'HEAD', '--not', ...others])
  if (!isFine) return null
  const own = output.split('\n').filter(Boolean)
  return own.length === 0 || branch === 'HEAD' ? own.length : countWithoutCopies(root, branch, own)
}

/** Copies may have gone to the branch that this one came from, or to that of the main checkout. */
async function countWithoutCopies(root: string, branch: string, own: string[]): Promise<number> {
  let left = own.map((line) => line.split(',') as [hash: string, madeAt: string, author: string, parents: string])
  for (const target of new Set([await readCreatedFrom(root, branch), (await listWorktrees(root))[0]?.branch])) {
    if (!target || target === branch) continue
    const { output } = await tryAskGit(root, ['log', '--reverse', '--format=%ae %at,%ct', `HEAD..refs/heads/${target}`])
    const copiedAt = new Map(output.split('\n').map((line) => line.split(',') as [author: string, madeAt: string]))
    // Git takes changes for equal that differ in their indentation, as after an amendment, and skips merges, which may hold some of their own.
    const mayBeThere = ([, madeAt, author, parents]: (typeof left)[number]) =>
      !parents.includes(' ') && Number(copiedAt.get(author)) >= Number(madeAt)
    if (!left.some(mayBeThere)) continue
    const missing = await listMissing(root, branch, target).catch(() => null)
    const hashes = new Set(missing?.map(({ hash }) => hash))
    if (missing) left = left.filter((commit) => hashes.has(commit[0]) || !mayBeThere(commit))
  }
  return left.length
}

/** A worktree has copies of its own of the submodules, which go with it. One that isn't there has none. */
export async function countSubmoduleCommits(root: string): Promise<number> {
  const paths = submodulePaths((await tryAskGit(root, ['ls-files', '-z', '--stage'])).output)
  const counts = await Promise.all(
    paths.map(async (path) => {
      const inner = await findCheckout(join(root, path)).catch(() => null)
      if (inner?.root !== join(root, path)) return 0
      const { output } = await tryAskGit(inner.root, ['rev-list', '--count', 'HEAD', '--branches', '--not', '--remotes', '--tags'])
      return Number(output)
    }),
  )
  return counts.reduce((sum, count) => sum + count, 0)
}
