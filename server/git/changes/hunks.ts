import { readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beginAlike, linesOfHunk, type ApplyHunkRequest } from '../../../src/contract/git-hunks'
import { HttpFailure } from '../../http/failure'
import { makeTemporaryFolder, removeTemporaryFolder } from '../../storage/temporary-folder'
import type { Checkout } from '../checkout'
import { gitFailure, tryChange } from '../run/change-checkout'
import { withoutFilters } from '../run/file-programs'
import { askGit, describeMessages, refusal, tryAskGit, tryGit } from '../run/run-git'
import { splitPatches } from '../../../src/lib/split-patches'
import { decodePatch } from './decode-patch'
import { describeNewLink } from './diffs'

/**
 * What is applied is git's own hunk of this moment, found by what the user saw. So nothing but a change that is really there can be
 * moved, and files in any encoding keep their bytes: these texts hold one letter for each.
 */
export async function applyHunk(checkout: Checkout, request: ApplyHunkRequest, signal: AbortSignal): Promise<void> {
  const { root } = checkout
  const folder = await makeTemporaryFolder()
  const file = join(folder, 'patch')
  try {
    const command = await writeSeenDiff(root, request, file)
    if (await isFiltered(checkout, request, command, file)) throw filteredFailure()
    const [head = '', ...hunks] = (await readFile(file, 'latin1')).split(/(?<=\n)(?=@@ )/)
    const hunk = findHunk(hunks, request)
    if (!hunk || isTwoFiles(head, hunks)) throw changedFailure()
    const isBackwards = request.action !== 'stage'
    await writeFile(file, headOf(head) + alone(hunk, isBackwards), 'latin1')
    const options = [...(request.action === 'revert' ? [] : ['--cached']), ...(isBackwards ? ['--reverse'] : [])]
    const result = await tryChange(root, ['apply', '-p1', '--whitespace=nowarn', '--no-ignore-whitespace', ...options, file], { signal })
    if (!result.isFine) throw /does not (apply|match)/.test(result.messages) ? changedFailure() : gitFailure(result, signal)
  } finally {
    await removeTemporaryFolder(folder)
  }
}

function changedFailure(): HttpFailure {
  return new HttpFailure(409, 'This part of the file has changed meanwhile. Look at it again.', { code: 'changed' })
}

function filteredFailure(): HttpFailure {
  return new HttpFailure(
    409,
    'A filter of this repository changes the file on its way into git, so its parts cannot be told apart. Stage or revert the whole file.',
    { code: 'file-filtered' },
  )
}

/** With the same options as the diff that the user saw, since they decide where hunks begin and end. Answers the command. */
async function writeSeenDiff(root: string, { path, from, action }: ApplyHunkRequest, file: string): Promise<string[]> {
  const options = ['--full-index', '--find-renames', '--unified=3', '--src-prefix=a/', '--dst-prefix=b/', '--no-ext-diff', '--no-textconv']
  const isStaged = action === 'unstage'
  const command = ['diff', ...(isStaged ? ['--cached'] : []), ...options, '--', path, ...(isStaged && from ? [from] : [])]
  await writeDiff(tryAskGit, root, command, file)
  if (isStaged || (await stat(file)).size > 0 || (await askGit(root, ['ls-files', '-z', '--', path])) !== '') return command
  // A file that nobody has staged yet.
  const whole = ['diff', '--no-index', ...options, '--', '/dev/null', path]
  await writeDiff(tryAskGit, root, whole, file)
  if ((await stat(file)).size === 0) await writeFile(file, await describeNewLink(root, path))
  return whole
}

async function writeDiff(run: typeof tryGit, root: string, [command = '', ...args]: readonly string[], file: string): Promise<void> {
  const result = await run(root, [command, `--output=${file}`, ...args], { variables: { GIT_LITERAL_PATHSPECS: '1' } })
  // With "--no-index" git calls a difference a failure.
  if (result.code !== 0 && result.code !== 1) throw refusal(result, describeMessages(result.messages) || 'Git failed.')
}

/**
 * Diffs are read without the repository's own filters, which changes go through. What such a filter takes out, perhaps a password,
 * must not get into the index with a hunk, nor off the disk.
 */
async function isFiltered(
  checkout: Checkout,
  { path, action }: ApplyHunkRequest,
  command: readonly string[],
  file: string,
): Promise<boolean> {
  if (action === 'unstage') return false
  const takenBack = Object.keys(await withoutFilters(checkout))
  if (!takenBack.some((name) => name.startsWith('filter.'))) return false
  const { root } = checkout
  const filter = (await askGit(root, ['check-attr', '-z', 'filter', '--', path])).split('\0')[2] ?? 'unspecified'
  if (filter === 'unspecified' || filter === 'unset') return false
  await writeDiff(tryGit, root, command, `${file}-filtered`)
  return !(await readFile(file)).equals(await readFile(`${file}-filtered`))
}

/**
 * The file may have changed elsewhere, which moves the hunk. Then only one that is there once can be meant, and only if it was the
 * only one before: of two, the other may be left, and its place tells.
 */
function findHunk(hunks: readonly string[], { hunk: wanted, hasTwin, action }: ApplyHunkRequest): string | undefined {
  const alike = hunks.filter((hunk) => linesOfHunk(decodePatch(hunk)) === linesOfHunk(wanted))
  return alike.length === 1 && !hasTwin ? alike[0] : alike.find((hunk) => beginAlike(hunk, wanted, action))
}

/** A file that became a link, or the other way round: both halves belong together. */
function isTwoFiles(head: string, hunks: readonly string[]): boolean {
  return splitPatches([head, ...hunks].join('')).flat().length > 1
}

/** Only a new or deleted file brings its mode. Else a hunk is lines alone: a new name or mode stays as it is. */
function headOf(head: string): string {
  const lines = head.split('\n')
  const target = lines.find((line) => line.startsWith('+++ ')) ?? ''
  if (target === '+++ /dev/null' || lines.includes('--- /dev/null')) return head
  const source = target.replace(/^\+\+\+ ("?)b\//, '--- $1a/')
  return `diff --git ${source.slice(4).trimEnd()} ${target.slice(4).trimEnd()}\n${source}\n${target}\n`
}

/** Git looks for a hunk first where its second number says. That counts the hunks above it, which are not applied. */
function alone(hunk: string, isBackwards: boolean): string {
  return hunk.replace(/^@@ -(\d+)(,\d+)? \+(\d+)(,\d+)? @@/, (header, oldStart, oldCount = '', newStart, newCount = '') => {
    if (oldCount === ',0' || newCount === ',0') return header
    const start = isBackwards ? newStart : oldStart
    return `@@ -${start}${oldCount} +${start}${newCount} @@`
  })
}
