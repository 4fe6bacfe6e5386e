import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ComparedPull, WalkthroughHunk, WalkthroughSource } from '../../src/contract/walkthroughs'
import type { PatchedFile } from '../../src/lib/patched-files'
import type { Checkout } from '../git/checkout'
import { decodePatch, decodeText } from '../git/changes/decode-patch'
import { requireCommit } from '../git/history/log'
import { findBase } from '../git/repository'
import { refuseEndless } from '../git/run/endless-trees'
import { askGit } from '../git/run/run-git'
import { splitPatches } from '../../src/lib/split-patches'
import { readRegularFile } from '../storage/regular-file'

/** Nobody reads more of one part. */
const longestHunk = 200_000
/** All new files together, in bytes. What comes after that is only named: nobody has written it by hand. */
const mostNewText = 10_000_000
const longestNewFile = 2_000_000
/** Git compares no lines of a file above this size: nobody reads those, and they would hold up the server for seconds. */
const withoutLargeFiles = { GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'core.bigFileThreshold', GIT_CONFIG_VALUE_0: '5m' }

/** Asks the host of a pull request for its files. */
export type ReadPull = (pull: ComparedPull) => Promise<PatchedFile[]>

/** The change as it is now, cut into its parts. */
export async function readHunks({ root }: Checkout, source: WalkthroughSource, readPull: ReadPull): Promise<WalkthroughHunk[]> {
  if (source.kind === 'pull') {
    const files = await readPull(source)
    return nameHunks(
      files.flatMap((file) =>
        splitPatches(file.patch)
          .flat()
          .flatMap((patch) => cutPatch({ ...file, patch, isCut: file.isLeftOut })),
      ),
    )
  }
  const tracked = async () => {
    const range = await rangeOf(root, source)
    await refuseEndless(root, ...range.filter((side) => !side.startsWith('--')))
    const args = ['diff', '--raw', '--patch', '-z', '--full-index', '--find-renames', ...range, '--']
    return readPatches(decodePatch(await askGit(root, args, { variables: withoutLargeFiles, isRaw: true })))
  }
  const hasNewFiles = source.kind === 'working-tree' ? source.scope !== 'staged' : await isCheckedOut(root, source)
  const [known, created] = await Promise.all([tracked(), hasNewFiles ? readNewFiles(root) : []])
  return nameHunks([...known, ...created].flatMap(cutPatch))
}

async function rangeOf(root: string, source: Exclude<WalkthroughSource, { kind: 'pull' }>): Promise<string[]> {
  if (source.kind === 'branch') {
    const base = await requireCommit(root, source.baseRef)
    // Also what is not committed yet, as where the changes are listed.
    return ['--merge-base', base, ...((await isCheckedOut(root, source)) ? [] : [await requireCommit(root, source.headRef)])]
  }
  if (source.kind === 'commit') {
    const hash = await requireCommit(root, source.hash)
    return [await findBase(root, `${hash}^1`), hash]
  }
  if (source.scope === 'working') return []
  return [...(source.scope === 'staged' ? ['--cached'] : []), await findBase(root, 'HEAD')]
}

async function isCheckedOut(root: string, source: WalkthroughSource): Promise<boolean> {
  if (source.kind !== 'branch') return false
  return (await askGit(root, ['symbolic-ref', '--quiet', 'HEAD']).catch(() => '')).trim() === source.headRef
}

// ---- the files' patches

type FilePatch = { path: string; from?: string; patch: string; isCut?: boolean }

/** Git lists the paths first, each of them whole: in the heads of patches two of them can't always be told apart. */
function readPatches(output: string): FilePatch[] {
  const end = output.indexOf('\0\0')
  if (end < 0) return []
  const patches = splitPatches(output.slice(end + 2))
  const words = output.slice(0, end).split('\0')
  const files: FilePatch[] = []
  let next = 0
  for (let at = 0; at < words.length; at += 1) {
    const change = words[at]!.split(' ').at(-1)![0]!
    const from = 'RC'.includes(change) ? words[(at += 1)] : undefined
    const path = words[(at += 1)] ?? ''
    // A file in conflict is named twice: that it is, and what it holds.
    if (change !== 'U') files.push(...(patches[next++] ?? ['']).map((patch) => ({ path, ...(from && { from }), patch })))
  }
  return files
}

async function readNewFiles(root: string): Promise<FilePatch[]> {
  const paths = (await askGit(root, ['ls-files', '--others', '--exclude-standard', '-z'])).split('\0')
  const files: FilePatch[] = []
  let size = 0
  // A repository inside this one is listed as a folder.
  for (const path of paths.filter((name) => name && !name.endsWith('/'))) {
    const head = `diff --git a/${path} b/${path}\nnew file mode 100644\n`
    const stats = size > mostNewText ? null : await lstat(join(root, path)).catch(() => null)
    if (stats) size += Math.min(stats.size, longestHunk)
    if (!stats || size > mostNewText) files.push({ path, patch: head, isCut: true })
    else files.push({ path, ...(await describeNewFile(root, path, stats, head)) })
  }
  return files
}

/** As git would write it. */
async function describeNewFile(root: string, path: string, stats: Stats, head: string): Promise<Pick<FilePatch, 'patch' | 'isCut'>> {
  const binary = { patch: `${head}Binary files /dev/null and b/${path} differ\n` }
  if (!stats.isFile()) return binary
  if (stats.size > longestNewFile) return { patch: head, isCut: true }
  const content = await readRegularFile(join(root, path)).catch(() => null)
  if (!content || content.includes(0)) return binary
  if (content.length === 0) return { patch: head }
  const text = decodeText(content)
  const lines = text.replace(/\n$/, '').split('\n')
  const end = text.endsWith('\n') ? '' : '\\ No newline at end of file\n'
  return { patch: `${head}--- /dev/null\n+++ b/file\n@@ -0,0 +1,${lines.length} @@\n${lines.map((line) => `+${line}\n`).join('')}${end}` }
}

// ---- their hunks

type CutHunk = Omit<WalkthroughHunk, 'id'> & { content: string }

function cutPatch({ path, from, patch, isCut }: FilePatch): CutHunk[] {
  const [head = '', ...hunks] = patch.split(/(?<=\n)(?=@@ )/)
  const file = { path, ...(from && { from }) }
  if (hunks.length === 0) return [{ ...file, added: 0, deleted: 0, patch, content: head, ...(isCut && { isCut }) }]
  return hunks.map((hunk) => {
    const content = hunk.slice(hunk.indexOf('\n') + 1)
    const count = (sign: string) => countBeginnings(content, sign)
    const isLong = hunk.length > longestHunk
    // After a whole line: half of one would be another change.
    const shown = isLong ? hunk.slice(0, hunk.lastIndexOf('\n', longestHunk) + 1) : hunk
    return { ...file, added: count('+'), deleted: count('-'), patch: head + shown, content, ...(isLong && { isCut: true }) }
  })
}

/** Of lines. A file may have millions of them, too many to take the text apart. */
function countBeginnings(text: string, sign: string): number {
  let count = text.startsWith(sign) ? 1 : 0
  for (let at = text.indexOf(`\n${sign}`); at >= 0; at = text.indexOf(`\n${sign}`, at + 1)) count += 1
  return count
}

/** Line numbers change with every line above: only what a hunk says names it. Equal ones in a file are counted. */
function nameHunks(hunks: CutHunk[]): WalkthroughHunk[] {
  const seen = new Map<string, number>()
  return hunks.map(({ content, ...hunk }) => {
    const name = createHash('sha256').update(`${hunk.path}\0${content}`).digest('hex').slice(0, 16)
    const count = (seen.get(name) ?? 0) + 1
    seen.set(name, count)
    return { id: count === 1 ? name : `${name}-${count}`, ...hunk }
  })
}
