import type { GitDiff } from '../../src/contract/git-changes'
import type { Checkout } from './checkout'
import { findCommit } from './repository'
import { askGit, tryAskGit } from './run-git'

type DiffRequest = { path: string; from?: string; isStaged: boolean; contextLines: number }

/** More than anybody reads. */
const longestDiff = 2_000_000

export async function readDiff(checkout: Checkout, request: DiffRequest): Promise<GitDiff> {
  return limitDiff(await readPatch(checkout, request))
}

export function limitDiff(diff: string): GitDiff {
  // After a whole line: half of one would be another change.
  return diff.length <= longestDiff ? { diff, isCut: false } : { diff: diff.slice(0, diff.lastIndexOf('\n', longestDiff) + 1), isCut: true }
}

async function readPatch({ root }: Checkout, { path, from, isStaged, contextLines }: DiffRequest): Promise<string> {
  const options = ['--full-index', '--find-renames', `--unified=${contextLines}`]
  const paths = ['--', path, ...(from ? [from] : [])]
  if (isStaged) return askGit(root, ['diff', '--cached', ...options, ...paths])
  const known = await askGit(root, ['ls-files', '--stage', '-z', '--', path])
  if (!known) {
    // Git lists nothing behind a link, which may lead out of the repository.
    if ((await askGit(root, ['ls-files', '--others', '-z', '--', path])) !== `${path}\0`) return ''
    // A file that nobody has staged yet is compared with nothing. Git calls a difference a failure.
    return (await tryAskGit(root, ['diff', '--no-index', ...options, '--', '/dev/null', path])).output
  }
  // For a conflict git would show both sides at once, in a form of its own.
  const isUnmerged = /^\d+ [0-9a-f]+ [123]\t/.test(known) && (await findCommit(root, 'HEAD'))
  return askGit(root, ['diff', ...(isUnmerged ? ['HEAD'] : []), ...options, ...paths])
}
