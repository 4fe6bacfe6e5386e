import { readlink } from 'node:fs/promises'
import { join } from 'node:path'
import type { GitDiff } from '../../../src/contract/git-changes'
import type { Checkout } from '../checkout'
import { requireCommit } from '../history/log'
import { findBase, findCommit } from '../repository'
import { refuseEndless } from '../run/endless-trees'
import { askGit, tryAskGit } from '../run/run-git'
import { decodePatch } from './decode-patch'
import { readFromDisk, readStored } from './file-versions'

type DiffRequest = {
  path: string
  from?: string
  isStaged: boolean
  /** A commit to compare with, in place of the index. */
  since?: string
  /** With `since`: a commit in place of the files on the disk. */
  until?: string
  contextLines: number
}

/** More than anybody reads. */
const longestDiff = 2_000_000
/** For git, in bytes: what is longer than that comes as a beginning. Of one file, most may be pictures written as text, which are shortened. */
const diffLimit = { enough: 10 * longestDiff, isRaw: true }
/** A letter takes three bytes at most. */
const wholeDiffLimit = { enough: 3 * longestDiff, isRaw: true }

/** What `git diff` writes, for people to read. */
export async function askPatch(root: string, args: string[], limit = diffLimit): Promise<string> {
  return decodePatch(await askGit(root, ['diff', ...args], limit))
}

export async function readDiff(checkout: Checkout, request: DiffRequest): Promise<GitDiff> {
  const { path, isStaged, until } = request
  const stored = until ? `${await requireCommit(checkout.root, until)}:${path}` : isStaged && `:${path}`
  return describeDiff(await readPatch(checkout, request), () => (stored ? readStored(checkout, stored) : readFromDisk(checkout, path)))
}

type WholeDiffRequest = Pick<DiffRequest, 'isStaged' | 'since' | 'until'> & { commit?: string }

/** All files at once take git hardly longer than one of them. */
export async function readWholeDiff({ root }: Checkout, { isStaged, since, until, commit }: WholeDiffRequest): Promise<GitDiff> {
  const hash = commit && (await requireCommit(root, commit))
  const commits = hash ? [await findBase(root, `${hash}^1`), hash] : await requireCommits(root, since, until)
  await refuseEndless(root, ...commits)
  return limitDiff(await askPatch(root, [...(isStaged ? ['--cached'] : []), ...describePatch(3), ...commits, '--'], wholeDiffLimit))
}

function requireCommits(root: string, ...names: (string | undefined)[]): Promise<string[]> {
  return Promise.all(names.filter((name) => name !== undefined).map((name) => requireCommit(root, name)))
}

function describePatch(contextLines: number): string[] {
  return ['--full-index', '--find-renames', `--unified=${contextLines}`]
}

/** `readNewFile`: null when there is none. */
export async function describeDiff(patch: string, readNewFile: () => Promise<Buffer | null>): Promise<GitDiff> {
  const answer = limitDiff(patch, shortenLines)
  const [, start, count = '1'] = [...answer.diff.matchAll(/^@@ -\S+ \+(\d+)(?:,(\d+))? @@/gm)].at(-1) ?? []
  const file = start && !answer.isCut ? await readNewFile() : null
  const lastShown = Number(start) + Number(count) - 1
  return file && countLines(file) <= lastShown ? { ...answer, reachesEnd: true } : answer
}

function countLines(file: Buffer): number {
  let count = file.length > 0 && file.at(-1) !== lineFeed ? 1 : 0
  for (let at = file.indexOf(lineFeed); at >= 0; at = file.indexOf(lineFeed, at + 1)) count += 1
  return count
}

const lineFeed = 10

function limitDiff(diff: string, shorten = (text: string) => text): GitDiff {
  if (diff.length <= longestDiff) return { diff, isCut: false }
  const text = shorten(diff)
  // After a whole line: half of one would be another change.
  return { diff: text.slice(0, text.lastIndexOf('\n', longestDiff) + 1), isCut: true }
}

/** A few pictures in a notebook would leave no room for its code. */
function shortenLines(patch: string): string {
  return patch.replaceAll(/^(.{1000}).+/gmu, '$1…')
}

async function readPatch({ root }: Checkout, { path, from, isStaged, since, until, contextLines }: DiffRequest): Promise<string> {
  const options = describePatch(contextLines)
  const paths = ['--', path, ...(from ? [from] : [])]
  if (isStaged) return askPatch(root, ['--cached', ...options, ...paths])
  const compare = (...commits: string[]) => askPatch(root, [...options, ...commits, ...paths])
  const changed = await compare(...(await requireCommits(root, since, until)))
  if (until) return changed
  // For a conflict git shows both sides at once, in a form of its own.
  if (since ? changed : changed.startsWith('diff --git ')) return changed
  const known = await askGit(root, ['ls-files', '--stage', '--others', '-z', '--', path])
  // Git lists nothing behind a link, which may lead out of the repository.
  if (!known) return ''
  // A file that nobody has staged yet is compared with nothing. Git calls a difference a failure.
  if (known === `${path}\0`) {
    const { output } = await tryAskGit(root, ['diff', '--no-index', ...options, '--', '/dev/null', path], diffLimit)
    return decodePatch(output) || describeNewLink(root, path)
  }
  const isUnmerged = !since && /^\d+ [0-9a-f]+ [123]\t/.test(known) && (await findCommit(root, 'HEAD'))
  if (!isUnmerged) return changed
  // Without lines git has left one side on the disk, which may not differ from the last commit.
  const isBinary = changed.includes('\nBinary files differ\n')
  return isBinary ? `diff --git a/${path} b/${path}\nBinary files a/${path} and b/${path} differ\n` : compare('HEAD')
}

/** Where a new link leads to a folder, git would compare a file in that. Empty for anything else. */
export async function describeNewLink(root: string, path: string): Promise<string> {
  const target = await readlink(join(root, path)).catch(() => null)
  if (target === null) return ''
  const head = `diff --git a/${path} b/${path}\nnew file mode 120000\n--- /dev/null\n+++ b/${path}\n`
  return `${head}@@ -0,0 +1 @@\n+${target}\n\\ No newline at end of file\n`
}
