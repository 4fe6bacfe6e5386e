import { createHash } from 'node:crypto'
import { existsSync, lstatSync, type Stats } from 'node:fs'
import { lstat, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ChangedFile, ChangedLines, ConflictSide, GitStatus, IgnoredFiles, LineCounts } from '../../../src/contract/git'
import { compareNames } from '../../../src/lib/compare-names'
import { lstatOfMany } from '../../files/entry-state'
import { isDraft } from '../../files/replace-file'
import { readRegularFile } from '../../storage/regular-file'
import { holdsNoFiles, type Checkout } from '../checkout'
import { askGit, missingObjects } from '../run/run-git'

export async function readStatus(checkout: Checkout): Promise<GitStatus> {
  const args = ['status', '--porcelain=v2', '--branch', '--show-stash', '--untracked-files=all', '-z']
  const ask = (...options: string[]) => askGit(checkout.root, [...args, ...options], { checkout })
  const reading = ask().catch((error: Error) => {
    // This clone has left older files with its remote. Only to find out which were renamed git needs their lines.
    if (error.message.includes(missingObjects)) return ask('--no-renames')
    // Around a bare repository, whose files are all in its worktrees.
    if (error.message.includes('must be run in a work tree')) throw holdsNoFiles()
    throw error
  })
  const [output, stamps] = await Promise.all([reading, stampAgain(checkout.root)])
  const status = parseStatus(output)
  for (const file of status.files) {
    if (file.index === 'U' && file.nested && !existsSync(join(checkout.root, file.path, '.git'))) file.isEmpty = true
  }
  const [unfinished, linesVersion] = await Promise.all([
    describeUnfinishedWork(checkout.ownData),
    stampLines(checkout.root, output, status.files, stamps),
  ])
  return { ...status, ...unfinished, linesVersion }
}

/** By path. Null: the file is gone. */
type Stamps = Map<string, string | null>

/** By the top of the checkout, the files that its last stamps are of. */
const lastStamped = new Map<string, readonly string[]>()
const mostStamped = 50

/**
 * Looks at the same files as last time while git compares them: the server has nothing else to do. Lines are counted later than
 * both, and a file that is written meanwhile has another stamp at the next look.
 */
async function stampAgain(root: string): Promise<Stamps> {
  const stamps: Stamps = new Map()
  // Git begins first.
  await nextTurn()
  await stampFiles(root, lastStamped.get(root) ?? [], stamps)
  return stamps
}

/** Git names the content of what is staged, but not that of the files. */
async function stampLines(root: string, output: string, files: readonly ChangedFile[], stamps: Stamps): Promise<string> {
  const counted = [
    ...files.filter(({ index, working_dir }) => index !== '?' && working_dir !== ' '),
    ...files.filter(({ index }) => index === '?').slice(0, mostNewFiles),
  ]
  const paths = counted.map(({ path }) => path)
  await stampFiles(root, paths, stamps)
  if (lastStamped.size >= mostStamped) lastStamped.clear()
  lastStamped.set(root, paths)
  // What stands above the files is about branches and stashes.
  const changes = output.replace(/^(# [^\0]*\0)+/, '')
  // One after the other: to join such long texts takes longer than all the rest.
  const hash = createHash('sha256')
    .update(changes)
    .update(paths.map((path) => stamps.get(path)).join())
  return hash.digest('base64url').slice(0, 16)
}

/** In milliseconds. To look at thousands of files in one go would hold up everybody else. */
const longestLook = 5

/** Adds those that are missing. */
async function stampFiles(root: string, paths: readonly string[], stamps: Stamps): Promise<void> {
  const missing = paths.filter((path) => !stamps.has(path))
  let [began, looked] = [performance.now(), 0]
  for (const [index, path] of missing.entries()) {
    stamps.set(path, stampFile(join(root, path)))
    looked += 1
    if (performance.now() - began < longestLook) continue
    // To wait for each file takes four times as long. Only a slow disk, such as one in the network, is worth that.
    if (looked < 100) {
      const look = async (other: string) => stamps.set(other, await lstatOfMany(join(root, other)).then(describeStats, () => null))
      await Promise.all(missing.slice(index + 1).map(look))
      return
    }
    await nextTurn()
    ;[began, looked] = [performance.now(), 0]
  }
}

function stampFile(path: string): string | null {
  try {
    return describeStats(lstatSync(path))
  } catch {
    return null
  }
}

const describeStats = ({ ino, size, mtimeMs }: Stats) => `${ino} ${size} ${mtimeMs}`

const mostIgnoredPaths = 5

/** Single files first: folders are mostly what a build or an installation left. */
export async function readIgnoredFiles({ root }: Checkout): Promise<IgnoredFiles> {
  const output = await askGit(root, ['status', '--porcelain', '--no-renames', '--untracked-files=all', '--ignored=matching', '-z'])
  const paths = output.split('\0').flatMap((line) => (line.startsWith('!! ') ? line.slice(3) : []))
  paths.sort((one, other) => Number(one.endsWith('/')) - Number(other.endsWith('/')))
  return { paths: paths.slice(0, mostIgnoredPaths), count: paths.length, uniqueCount: paths.filter((path) => !isRemade(path)).length }
}

/** What an installation or a build puts there. Other folders may hold what is nowhere else. */
const remadeFolders = new Set(
  (
    'node_modules vendor Pods .venv venv __pycache__ .pytest_cache .mypy_cache .ruff_cache .tox .gradle .cache .parcel-cache .turbo ' +
    '.next .nuxt .svelte-kit .angular .vite dist build target coverage DerivedData'
  ).split(' '),
)

function isRemade(path: string): boolean {
  return path.endsWith('/') && remadeFolders.has(basename(path))
}

const unfinishedWork = [
  ['rebase', 'rebase-merge'],
  ['rebase', 'rebase-apply'],
  ['merge', 'MERGE_HEAD'],
  ['cherry-pick', 'CHERRY_PICK_HEAD'],
  ['revert', 'REVERT_HEAD'],
  ['bisect', 'BISECT_LOG'],
] as const

/**
 * Git was only told that this file will come, as by "git add --intent-to-add", and holds nothing of it. It may take the file for an older
 * one with another name.
 */
export const isAnnounced = ({ working_dir: working }: ChangedFile): boolean => 'ARC'.includes(working)

/** What was begun in a checkout and is not finished. */
export function findUnfinishedWork(ownData: string): GitStatus['attentionReason'] {
  return unfinishedWork.find(([, mark]) => existsSync(join(ownData, mark)))?.[0]
}

/** What git has noted there of its work. Empty: nothing. */
export async function readGitNote(ownData: string, name: string): Promise<string> {
  return (await readRegularFile(join(ownData, name)).then(String, () => '')).trim()
}

type UnfinishedWork = Pick<GitStatus, 'attentionReason' | 'mergeInProgress' | 'rebaseInProgress'>

async function describeUnfinishedWork(ownData: string): Promise<UnfinishedWork> {
  const attentionReason = findUnfinishedWork(ownData)
  const read = async (name: string) => (await readGitNote(ownData, name)) || undefined
  if (attentionReason === 'merge') {
    const [head = '', message] = await Promise.all([read('MERGE_HEAD'), read('MERGE_MSG')])
    return { attentionReason, mergeInProgress: { head: /^Merge .*?'(.+?)'/.exec(message ?? '')?.[1] ?? head.slice(0, 8), message } }
  }
  if (attentionReason === 'rebase') {
    const folder = findRebaseFolder(ownData)
    const [headName, onto] = await Promise.all([read(`${folder}/head-name`), read(`${folder}/onto`)])
    return { attentionReason, rebaseInProgress: { headName: headName?.replace('refs/heads/', ''), onto: onto?.slice(0, 8) } }
  }
  return { attentionReason }
}

/** How many words stand before the path, by the kind of the line. */
const wordsBeforePath: Record<string, number> = { 1: 8, 2: 9, u: 10, '?': 1 }

/** Without a list of the words: there may be thousands of lines, every few seconds. */
function afterWords(line: string, count: number): string {
  let at = 0
  for (let word = 0; word < count; word += 1) at = line.indexOf(' ', at) + 1
  return line.slice(at)
}

/** By git's letters for both sides: one has deleted the file, or only the other one has made it. */
const sidesWithout: Record<string, ConflictSide> = { DU: 'current', UA: 'current', UD: 'incoming', AU: 'incoming' }

const letterAt = (line: string, at: number) => (line[at] === '.' ? ' ' : (line[at] ?? ' '))

function parseStatus(output: string): GitStatus {
  const status: GitStatus = { current: 'HEAD', commit: null, tracking: null, ahead: 0, behind: 0, isClean: true, files: [] }
  let upstream: string | null = null
  const lines = output.split('\0')
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at]!
    const kind = line[0] ?? ''
    if (kind === '#') {
      const [, what = '', first = '', second = ''] = line.split(' ')
      if (what === 'branch.head' && first !== '(detached)') status.current = first
      if (what === 'branch.oid' && first !== '(initial)') status.commit = first
      if (what === 'stash') status.stashCount = Number(first)
      if (what === 'branch.upstream') upstream = first
      // Git counts only against a branch that exists. One that was never pushed, or is gone, keeps nothing safe.
      if (what === 'branch.ab') Object.assign(status, { tracking: upstream, ahead: Number(first), behind: Math.abs(Number(second)) })
    } else if (kind in wordsBeforePath) {
      const path = afterWords(line, wordsBeforePath[kind]!)
      const [index, working_dir] = kind === '?' ? ['?', '?'] : [letterAt(line, 2), letterAt(line, 3)]
      const file: ChangedFile = { path: path.endsWith('/') ? path.slice(0, -1) : path, index, working_dir }
      // Git goes into every new folder but one that has a history of its own.
      if (kind === '?' && path.endsWith('/')) file.nested = 'repository'
      // Of its edits nothing can be committed here, only the commit that it is at.
      if (kind !== '?' && line[5] === 'S') file.nested = kind !== 'u' && index === ' ' && line[6] !== 'C' ? 'repository' : 'submodule'
      // A conflict has a pair of letters for each way it can come about.
      if (kind === 'u') Object.assign(file, { index: 'U', working_dir: 'U', missingIn: sidesWithout[line.slice(2, 4)] })
      // The old name of a renamed or copied file follows.
      if (kind === '2') file.from = lines[(at += 1)]
      if (kind !== '?' || !isDraft(file.path)) status.files.push(file)
    }
  }
  // As all views list them: where that is done already, sorting takes them no time. Git has the new files behind all others.
  status.files.sort((one, other) => compareNames(one.path, other.path))
  return { ...status, isClean: status.files.length === 0 }
}

export async function countChangedLines({ root }: Checkout): Promise<ChangedLines> {
  const count = async (...options: string[]) => {
    const ask = () => askGit(root, ['diff', '--numstat', '-z', ...options])
    // Git gives up when a file goes away while it is read, as happens while a merge is taken back.
    return parseCounts(await ask().catch(ask))
  }
  const [staged, working, newFiles] = await Promise.all([
    count('--cached'),
    count(),
    askGit(root, ['ls-files', '--others', '--exclude-standard', '-z']),
  ])
  return { staged, working: { ...working, ...(await countNewFiles(root, newFiles.split('\0').filter(Boolean))) } }
}

function parseCounts(output: string): LineCounts {
  // A renamed file has no path in its line; its old and its new one follow.
  const entries = [...output.matchAll(/(\d+|-)\t(\d+|-)\t(?:\0[^\0]*\0)?([^\0]+)\0/g)]
  const texts = entries.filter(([, insertions]) => insertions !== '-')
  return Object.fromEntries(
    texts.map(([, insertions, deletions, path]) => [path, { insertions: Number(insertions), deletions: Number(deletions) }]),
  )
}

/** A folder of dependencies that nobody told git to ignore must not be read whole. */
const mostNewFiles = 200
const largestNewFile = 1024 * 1024

export async function countNewFiles(root: string, paths: string[]): Promise<LineCounts> {
  const counts = await Promise.all(
    paths.slice(0, mostNewFiles).map(async (path) => {
      const stats = await lstat(join(root, path)).catch(() => null)
      const text = stats?.isFile() && stats.size <= largestNewFile ? await readFile(join(root, path), 'latin1').catch(() => null) : null
      if (text === null || text.includes('\0')) return []
      return [[path, { insertions: text ? text.replace(/\n$/, '').split('\n').length : 0, deletions: 0 }] as const]
    }),
  )
  return Object.fromEntries(counts.flat())
}

/** In git's own data. */
export const findRebaseFolder = (ownData: string) => (existsSync(join(ownData, 'rebase-merge')) ? 'rebase-merge' : 'rebase-apply')
