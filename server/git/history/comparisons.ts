import type { RangeFiles } from '../../../src/contract/git-history'
import { isDraft } from '../../files/replace-file'
import { HttpFailure } from '../../http/failure'
import { readCreatedFrom } from '../branches/created-from'
import { countNewFiles } from '../changes/status'
import type { Checkout } from '../checkout'
import { findCommit } from '../repository'
import { refuseEndless } from '../run/endless-trees'
import { askGit, tryAskGit } from '../run/run-git'
import { parseFiles } from './history'
import { requireCommit } from './log'

/**
 * `bases`: one branch, or where it may be, here and on its remote. The latest point in common counts. `end`: a commit in place of
 * the files on the disk.
 */
export async function readRangeFiles(
  { root }: Checkout,
  bases: readonly string[],
  end?: string,
  signal?: AbortSignal,
): Promise<RangeFiles> {
  const found = (await Promise.all(bases.map((name) => findCommit(root, name)))).filter((commit) => commit !== null)
  const commits = [await requireCommit(root, end ?? 'HEAD'), ...(found.length > 0 ? found : [await requireCommit(root, bases[0]!)])]
  const { isFine, output } = await tryAskGit(root, ['merge-base', ...commits])
  const start = output.trim()
  if (!isFine || !start) throw new HttpFailure(404, 'These branches have no commit in common.', { code: 'nothing-in-common' })
  await refuseEndless(root, start, commits[0]!)
  const compare = (...sides: string[]) => askGit(root, ['diff', '--raw', '--numstat', '-z', '--find-renames', ...sides, '--'], { signal })
  if (end) return { start, files: parseFiles(await compare(start, commits[0]!)) }
  const [changes, others] = await Promise.all([compare(start), askGit(root, ['ls-files', '--others', '--exclude-standard', '-z'])])
  const files = parseFiles(changes)
  const known = new Set(files.map(({ path }) => path))
  const newPaths = others.split('\0').filter((path) => path && !known.has(path) && !path.endsWith('/') && !isDraft(path))
  const counts = await countNewFiles(root, newPaths)
  return {
    start,
    files: [
      ...files,
      ...newPaths.map((path) => ({ path, change: 'A', insertions: counts[path]?.insertions ?? 0, deletions: 0, isBinary: false })),
    ],
  }
}

/** What somebody chose comes first. Else git notes where a branch began, and how each checkout went from branch to branch. */
export async function readBranchBase({ root }: Checkout, branch: string): Promise<{ base: string | null }> {
  const chosen = await readCreatedFrom(root, branch)
  if (chosen) return { base: chosen }
  const readNotes = async (name: string) =>
    (await tryAskGit(root, ['log', '--walk-reflogs', '--format=%gs', name, '--'])).output.trim().split('\n')
  const origin = /^branch: Created from (.+)$/.exec((await readNotes(`refs/heads/${branch}`)).at(-1) ?? '')?.[1]
  if (origin !== 'HEAD') return { base: origin && !(await isOfRemote(root, origin, branch)) ? origin : null }
  const arrival = (await readNotes('HEAD')).findLast((note) => note.startsWith('checkout: moving from ') && note.endsWith(` to ${branch}`))
  return { base: arrival?.slice('checkout: moving from '.length, -` to ${branch}`.length) ?? null }
}

/** Whoever checks out a branch of a remote goes on with it. */
async function isOfRemote(root: string, origin: string, branch: string): Promise<boolean> {
  const name = origin.replace(/^(refs\/)?remotes\//, '')
  return name.endsWith(`/${branch}`) && (await findCommit(root, `refs/remotes/${name}`)) !== null
}
