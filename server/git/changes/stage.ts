import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import type { ChangedFile } from '../../../src/contract/git'
import { HttpFailure } from '../../http/failure'
import type { Checkout } from '../checkout'
import { findOutdated } from '../network/parts'
import { findBase } from '../repository'
import { runChange, tryChange } from '../run/change-checkout'
import { askGit } from '../run/run-git'
import { readStatus } from './status'

// Paths travel through git's standard input, where any number of them fits. These commands take each for itself; `git add` and
// `git reset` would compare every path with every file of the repository.

type StageOptions = { /** Nobody has chosen the single files. */ isBulk?: boolean; signal?: AbortSignal }

export async function stageFiles(checkout: Checkout, paths: readonly string[], { isBulk = false, signal }: StageOptions): Promise<void> {
  const found = await findChanges(checkout, paths)
  const files = isBulk ? await withoutOutdated(checkout, found) : found
  const repository = files.find(({ nested }) => nested === 'repository')
  if (repository) {
    throw new HttpFailure(409, `"${repository.path}" is a repository of its own. Its files would not be in the commit.`, {
      code: 'nested-repository',
      path: repository.path,
    })
  }
  refuseUnreadableNames(checkout, files)
  // Where git was only told of the new name of a file, the old one is still in the index. It would come back with the commit.
  const formerPaths = files.flatMap(({ working_dir: working, from }) => (working === 'R' && from ? { path: from } : []))
  const input = joinPaths([...files, ...formerPaths])
  await runChange(checkout.root, ['update-index', '--add', '--remove', '--replace', '-z', '--stdin'], { input, signal })
}

/** A submodule that a merge or another branch has left behind would go back to its old commit for everybody. */
async function withoutOutdated({ root }: Checkout, files: readonly ChangedFile[]): Promise<readonly ChangedFile[]> {
  const modules = files.filter(({ nested, working_dir }) => nested === 'submodule' && working_dir !== ' ').map(({ path }) => path)
  const outdated = modules.length > 0 ? await findOutdated(root, modules) : []
  const meant = files.filter(({ path }) => !outdated.includes(path))
  if (meant.length > 0 || outdated.length === 0) return meant
  const names = outdated.map((path) => `"${path}"`).join(', ')
  throw new HttpFailure(
    409,
    `Only submodules that have not been updated differ: ${names}. Update them. To go back to their old commits, stage each by itself.`,
    { code: 'submodules-outdated', names },
  )
}

/** The index as in the last commit. A renamed file gets its old name back, too. */
export async function unstageFiles(checkout: Checkout, paths: readonly string[], signal?: AbortSignal): Promise<void> {
  const { root } = checkout
  const files = await findChanges(checkout, paths)
  refuseUnreadableNames(checkout, files)
  const renamed = files.filter(({ index }) => index === 'R')
  const base = await findBase(root, 'HEAD')
  const differences = await askGit(root, ['diff-index', '--cached', '--no-renames', '--full-index', '-z', base])
  const wanted = new Set([...paths, ...renamed.map(({ from }) => from)])
  const entries = [...differences.matchAll(/:(\d+) \d+ ([0-9a-f]+) [0-9a-f]+ \w\d*\0([^\0]+)\0/g)].flatMap(([, mode, hash, path = '']) => {
    return wanted.has(path) ? `${mode === '000000' ? '0' : mode} ${hash}\t${path}\0` : []
  })
  await runChange(root, ['update-index', '-z', '--index-info'], { input: entries.join(''), signal })
  // Git notes again which files it need not compare. It fails when some of them differ.
  await tryChange(root, ['update-index', '-q', '--refresh'], { signal })
}

/** Only what git itself lists, so that a wrong path touches nothing. */
export async function findChanges(checkout: Checkout, paths: readonly string[]): Promise<ChangedFile[]> {
  const wanted = new Set(paths)
  return (await readStatus(checkout)).files.filter(({ path }) => wanted.has(path))
}

/** Names from before UTF-8 can't be said back to git, which would do nothing without a word. */
export function refuseUnreadableNames({ root }: Checkout, files: readonly ChangedFile[]): void {
  const unreadable = files.find(({ path }) => path.includes('\ufffd') && !lstatSync(join(root, path), { throwIfNoEntry: false }))
  if (unreadable)
    throw new HttpFailure(
      409,
      `Nothing was changed: the name "${unreadable.path}" holds letters that are not UTF-8. Rename this file, or leave it out.`,
    )
}

export function joinPaths(files: readonly { path: string }[]): string {
  return files.map(({ path }) => `${path}\0`).join('')
}
