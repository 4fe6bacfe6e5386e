import { join, resolve } from 'node:path'
import { oneAtATimeByKey } from '../../src/lib/in-turn'
import { readRegularFile } from '../storage/regular-file'
import type { Checkout } from './checkout'
import { remember } from './remember'
import { askGit, tryAskGit } from './run/run-git'

/** "HEAD" when no branch is checked out. */
export async function readCurrentBranch(root: string): Promise<string> {
  return (await tryAskGit(root, ['symbolic-ref', '--quiet', 'HEAD'])).output.trim().replace(/^refs\/heads\//, '') || 'HEAD'
}

/** Null: the name stands for no commit. */
export async function findCommit(root: string, name: string): Promise<string | null> {
  const { isFine, output } = await tryAskGit(root, ['rev-parse', '--verify', '--quiet', '--end-of-options', `${name}^{commit}`])
  return isFine ? output.trim() : null
}

/** A shallow clone ends at this commit. For git it has no parents then, and has made all files that it holds. */
export async function isEndOfClone({ sharedData }: Checkout, hash: string): Promise<boolean> {
  return (await readRegularFile(join(sharedData, 'shallow')).then(String, () => '')).split('\n').includes(hash)
}

/** The commit, to compare with. Where there is none yet, the tree without files. */
export async function findBase(root: string, name: string): Promise<string> {
  return (await findCommit(root, name)) ?? (await askGit(root, ['hash-object', '-t', 'tree', '--stdin'])).trim()
}

export type ListedWorktree = {
  path: string
  branch: string
  headState: 'branch' | 'detached' | 'unborn'
  isMissing: boolean
  /** No worktree, but the folder in which a bare repository keeps its data. */
  isBare: boolean
}

/** Where git keeps the data of a submodule, also that of a worktree. */
export const submoduleData = /[/\\]\.git[/\\](worktrees[/\\][^/\\]+[/\\])?modules[/\\]/

/** The main checkout comes first. */
export async function listWorktrees(root: string): Promise<ListedWorktree[]> {
  const output = await askGit(root, ['worktree', 'list', '--porcelain'])
  const worktrees = output.split('\n\n').flatMap((entry) => {
    const path = /^worktree (.+)$/m.exec(entry)?.[1]
    if (!path) return []
    const branch = /^branch refs\/heads\/(.+)$/m.exec(entry)?.[1] ?? ''
    const headState = !branch ? 'detached' : /^HEAD 0+$/m.test(entry) ? 'unborn' : 'branch'
    return { path: resolve(path), branch, headState, isMissing: /^prunable/m.test(entry), isBare: /^bare$/m.test(entry) } as const
  })
  const [main, ...others] = worktrees
  if (!main || !submoduleData.test(main.path)) return worktrees
  // Git names the folder of its data in place of the submodule, which may be laid out nowhere at the moment.
  const { isFine, output: top } = await tryAskGit(root, ['rev-parse', '--show-toplevel'], { variables: { GIT_DIR: main.path } })
  return isFine ? [{ ...main, path: resolve(top.trim()) }, ...others] : worktrees
}

/** For those who only show them. A change needs the list as it is. */
export function rememberWorktrees(checkout: Checkout): Promise<ListedWorktree[]> {
  return remember(checkout, 'worktrees', () => listWorktrees(checkout.root))
}

const inTurn = oneAtATimeByKey()

/** One change of a repository at a time, whichever of its checkouts it begins in. */
export function changeRepository<Result>({ sharedData }: Checkout, change: () => Promise<Result>): Promise<Result> {
  return inTurn(sharedData, change)
}
