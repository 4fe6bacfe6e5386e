import { resolve } from 'node:path'
import { HttpFailure } from '../http/failure'
import { describeMessages, runGit, tryGit } from './run-git'

export type Checkout = {
  /** The top of the working tree. */
  root: string
  /** Where git keeps what belongs to this checkout alone. */
  ownData: string
  /** Where it keeps what all checkouts of the repository share. */
  sharedData: string
}

/** Null: the folder lies in no working tree. */
export async function findCheckout(folder: string): Promise<Checkout | null> {
  const { isFine, output, messages } = await tryGit(folder, ['rev-parse', '--show-toplevel', '--absolute-git-dir', '--git-common-dir'])
  if (!isFine && /not a git repository|must be run in a work tree/.test(messages)) return null
  if (!isFine) throw new HttpFailure(500, describeMessages(messages))
  const [root = '', ownData = '', sharedData = ''] = output.split('\n')
  return { root: resolve(root), ownData: resolve(ownData), sharedData: resolve(folder, sharedData) }
}

export async function requireCheckout(folder: string): Promise<Checkout> {
  const checkout = await findCheckout(folder)
  if (!checkout) throw new HttpFailure(400, 'This folder is not a git repository.', { code: 'NOT_A_REPOSITORY' })
  return checkout
}

/** "HEAD" when no branch is checked out. */
export async function readCurrentBranch(root: string): Promise<string> {
  return (await tryGit(root, ['symbolic-ref', '--quiet', 'HEAD'])).output.trim().replace(/^refs\/heads\//, '') || 'HEAD'
}

/** Null: the name stands for no commit. */
export async function findCommit(root: string, name: string): Promise<string | null> {
  const { isFine, output } = await tryGit(root, ['rev-parse', '--verify', '--quiet', '--end-of-options', `${name}^{commit}`])
  return isFine ? output.trim() : null
}

export type ListedWorktree = { path: string; branch: string; headState: 'branch' | 'detached' | 'unborn'; isMissing: boolean }

/** The main checkout comes first. */
export async function listWorktrees(root: string): Promise<ListedWorktree[]> {
  const output = await runGit(root, ['worktree', 'list', '--porcelain'])
  return output.split('\n\n').flatMap((entry) => {
    const path = /^worktree (.+)$/m.exec(entry)?.[1]
    if (!path) return []
    const branch = /^branch refs\/heads\/(.+)$/m.exec(entry)?.[1] ?? ''
    const headState = !branch ? 'detached' : /^HEAD 0+$/m.test(entry) ? 'unborn' : 'branch'
    return { path: resolve(path), branch, headState, isMissing: /^prunable/m.test(entry) } as const
  })
}

const lastChanges = new Map<string, Promise<unknown>>()

/** One change of a repository at a time, whichever of its checkouts it begins in. */
export function changeRepository<Result>({ sharedData }: Checkout, change: () => Promise<Result>): Promise<Result> {
  const run = (lastChanges.get(sharedData) ?? Promise.resolve()).then(change)
  lastChanges.set(sharedData, run.catch(() => {}))
  return run
}
