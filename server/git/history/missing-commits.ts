import type { Integration } from '../../../src/contract/git-history'
import { tryChange } from '../run/change-checkout'
import { refuseEndless, refuseEndlessHistory } from '../run/endless-trees'
import { askGit, tryAskGit } from '../run/run-git'
import { requireCommit } from './log'

// Git finds what a branch has brought to another one by equal changes. Where a conflict was settled on the way they differ, and the same
// conflict would come again with the next commits. So the settings of the branch keep these: they are renamed and deleted with it.

type Commits = Integration['commits']

/** The commits of `source` that `target` has no copies of. */
export async function listMissing(root: string, source: string, target: string, signal?: AbortSignal): Promise<Commits> {
  const [from, to] = await Promise.all([requireCommit(root, `refs/heads/${target}`), requireCommit(root, `refs/heads/${source}`)])
  const missing = await compare(root, from, to, signal)
  const settled = missing.length > 0 ? await findSettled(root, source, from, signal) : new Set()
  return missing.filter(({ hash }) => !settled.has(hash))
}

async function compare(root: string, from: string, to: string, signal?: AbortSignal): Promise<Commits> {
  // Git compares the files of all these commits.
  await refuseEndless(root, from, to)
  await refuseEndlessHistory(root, `${from}...${to}`)
  const options = ['-z', '--reverse', '--topo-order', '--cherry-pick', '--right-only', '--no-merges', '--format=%H %s']
  const output = await askGit(root, ['log', ...options, `${from}...${to}`], { signal })
  return output
    .split('\0')
    .filter(Boolean)
    .map((line) => ({ hash: line.slice(0, line.indexOf(' ')), subject: line.slice(line.indexOf(' ') + 1) }))
}

const settingOf = (branch: string) => `branch.${branch}.settledElsewhere`

/** Each note begins with a commit that has the copies. The target may have lost them since, or have them in a rebased form. */
async function findSettled(root: string, source: string, target: string, signal?: AbortSignal): Promise<ReadonlySet<string>> {
  const notes = (await tryAskGit(root, ['config', '--get-all', settingOf(source)])).output.split('\n')
  const settled = new Set<string>()
  for (const note of notes) {
    const [holder, ...commits] = note.match(/\b[\da-f]{40,}\b/g) ?? []
    const isThere = holder && (await hasArrived(root, holder, target, signal))
    if (isThere) for (const commit of commits) settled.add(commit)
  }
  return settled
}

async function hasArrived(root: string, holder: string, target: string, signal?: AbortSignal): Promise<boolean> {
  if ((await tryAskGit(root, ['merge-base', '--is-ancestor', holder, target])).isFine) return true
  // It may be gone, or have a history that cannot be compared.
  const missing = await compare(root, target, holder, signal).catch(() => null)
  return missing?.length === 0
}

type Arrival = {
  sourceBranch: string
  targetBranch: string
  commits: readonly string[]
  /** The new commits of the target. */
  base: string
  tip: string
  /** The authors of those that needed no copy. */
  leftOut: readonly string[]
}

/** Who wrote each of these commits, and when. A copy keeps that. */
export async function readAuthors(root: string, ...range: string[]): Promise<string[]> {
  return (await askGit(root, ['log', '--format=%ae %at', ...range])).trimEnd().split('\n')
}

/** Somebody may have skipped some of the commits in a terminal. */
export async function noteSettled(root: string, { sourceBranch, targetBranch, commits, base, tip, leftOut }: Arrival): Promise<void> {
  const originals = await readAuthors(root, '--no-walk=unsorted', ...commits)
  const arrived = [...leftOut, ...(await readAuthors(root, `${base}..${tip}`))]
  const count = (authors: string[], wanted: string) => authors.filter((author) => author === wanted).length
  const settled = (await listMissing(root, sourceBranch, targetBranch)).flatMap(({ hash }) => {
    const author = originals[commits.indexOf(hash)]
    return author && count(arrived, author) >= count(originals, author) ? hash : []
  })
  if (settled.length > 0) await tryChange(root, ['config', '--add', settingOf(sourceBranch), [tip, ...settled].join(' ')])
}
