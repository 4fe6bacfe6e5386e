import type { GitStash } from '../../../src/contract/git-history'
import { HttpFailure } from '../../http/failure'
import { readStatus } from '../changes/status'
import type { Checkout } from '../checkout'
import { findCommit } from '../repository'
import { gitFailure, runChange, tryChange } from '../run/change-checkout'
import { findInTheWay, refuseOverwriting } from '../run/overwriting'
import { askGit, tryAskGit } from '../run/run-git'
import { findUnmergedFiles, requireNoUnfinishedWork } from './merging'
import { unmarkStash } from './stash-marks'

/** Git names "everything" by a pattern here. Taken for the name of a file, it would leave the new files where they are. */
const variables = { GIT_LITERAL_PATHSPECS: '0' }

/** Each look into a stash starts a process. */
const mostCounts = 100

export async function readStashes({ root }: Checkout): Promise<GitStash[]> {
  if (!(await findCommit(root, 'refs/stash'))) return []
  const output = await askGit(root, ['log', '-z', '--walk-reflogs', '--format=%H%x00%P%x00%ct%x00%gs', 'refs/stash', '--'])
  const words = output.split('\0')
  const stashes = Array.from({ length: Math.floor(words.length / 4) }, (_, at) => words.slice(at * 4, at * 4 + 4))
  return Promise.all(stashes.map(async ([commit = '', parents = '', seconds, text = ''], index) => {
    const [, branch = '', message = ''] = /^(?:WIP on|On) (.+?): (.*)$/s.exec(text) ?? []
    const isNamed = !text.startsWith('WIP on ')
    const fileCount = index < mostCounts ? await countFiles(root, commit, parents.split(' ')) : 0
    return { commit, message: isNamed ? message || text : '', branch: branch === '(no branch)' ? '' : branch, time: Number(seconds) * 1000, fileCount }
  }))
}

/** Git keeps untracked files in a parent of their own. */
async function countFiles(root: string, commit: string, [base = '', , untracked]: string[]): Promise<number> {
  const outputs = await Promise.all([
    tryAskGit(root, ['diff', '--name-only', '-z', base, commit, '--']),
    untracked ? tryAskGit(root, ['ls-tree', '-r', '--name-only', '-z', untracked]) : null,
  ])
  return outputs.reduce((sum, answer) => sum + (answer?.output.split('\0').length ?? 1) - 1, 0)
}

/** Answers the stash, or null when nothing was there to put away. */
export async function createStash(checkout: Checkout, message: string | undefined, signal?: AbortSignal): Promise<string | null> {
  const { root } = checkout
  // Git would forget what it is at.
  requireNoUnfinishedWork(checkout)
  // A repository inside this one is left alone. Git would make a stash of nothing.
  if ((await readStatus(checkout)).files.every(({ nested }) => nested === 'repository')) return null
  const former = await findCommit(root, 'refs/stash')
  await runChange(root, ['stash', 'push', '--include-untracked', ...(message ? [`--message=${message}`] : [])], { signal, variables })
  const created = await findCommit(root, 'refs/stash')
  return created === former ? null : created
}

export async function applyStash(checkout: Checkout, commit: string, isRemoved: boolean, signal?: AbortSignal): Promise<void> {
  const { root } = checkout
  const name = await findStash(root, commit)
  await refuseOverwriting(root, { tree: commit, changes: `${commit}^..${commit}` })
  // Git finds out about these only after it has brought back all others.
  const [inTheWay] = await findInTheWay(root, `${commit}^3`)
  if (inTheWay) throw new HttpFailure(409, `Nothing was changed, because "${inTheWay}" is here already. Rename it or move it away, then try again.`)
  const command = ['stash', isRemoved ? 'pop' : 'apply']
  // What was staged is staged again, where git can do that.
  const first = await tryChange(root, [...command, '--index', name], { signal, variables })
  if (first.isFine) return unmarkStash(checkout, commit)
  const isIndexInTheWay = /without --index|Conflicts in index/.test(first.messages)
  const result = isIndexInTheWay ? await tryChange(root, [...command, name], { signal, variables }) : first
  if (result.isFine) return unmarkStash(checkout, commit)
  if ((await findUnmergedFiles(root)).length === 0) throw gitFailure(result, signal)
  await unmarkStash(checkout, commit)
  throw new HttpFailure(409, 'It conflicts with what is here now. Resolve the conflicts; the stash is kept until you drop it.', { code: 'conflict' })
}

export async function dropStash(checkout: Checkout, commit: string): Promise<void> {
  const { root } = checkout
  await runChange(root, ['stash', 'drop', await findStash(root, commit)], { variables })
  await unmarkStash(checkout, commit)
}

/** Their commits, newest first. */
export async function listStashes(root: string): Promise<string[]> {
  if (!(await findCommit(root, 'refs/stash'))) return []
  return (await askGit(root, ['log', '--walk-reflogs', '--format=%H', 'refs/stash', '--'])).split('\n').filter(Boolean)
}

/** Its number changes with each stash that is made in any worktree. */
async function findStash(root: string, commit: string): Promise<string> {
  const index = (await listStashes(root)).indexOf(commit)
  if (index < 0) throw new HttpFailure(409, 'This stash is gone. Somebody has applied or dropped it.', { code: 'changed' })
  return `stash@{${index}}`
}
