import type { GitStash } from '../../../src/contract/git-history'
import { HttpFailure } from '../../http/failure'
import type { RunResult } from '../../processes/run-program'
import { joinPaths } from '../changes/stage'
import { findUnfinishedWork, isAnnounced, readStatus } from '../changes/status'
import type { Checkout } from '../checkout'
import { findCommit } from '../repository'
import { gitFailure, runChange, tryChange, tryReplacingFiles, withoutHooks } from '../run/change-checkout'
import { findPlaces, joinNames, refuseOverwriting } from '../run/overwriting'
import { askGit, tryAskGit } from '../run/run-git'
import { findUnmergedFiles, hasNothingStaged, requireNoUnfinishedWork, stashConflict } from './merging'
import { noteHindrance, unmarkStash } from './stash-marks'

/** Git names "everything" by a pattern here. Taken for the name of a file, it would leave the new files where they are. */
const variables = { GIT_LITERAL_PATHSPECS: '0' }

/** The paths come by the input. */
const listed = ['--pathspec-from-file=-', '--pathspec-file-nul']

/** Each look into a stash starts a process. */
const mostCounts = 100

export async function readStashes({ root }: Checkout): Promise<GitStash[]> {
  if (!(await findCommit(root, 'refs/stash'))) return []
  const output = await askGit(root, ['log', '-z', '--walk-reflogs', '--format=%H%x00%P%x00%ct%x00%gs', 'refs/stash', '--'])
  const words = output.split('\0')
  const stashes = Array.from({ length: Math.floor(words.length / 4) }, (_, at) => words.slice(at * 4, at * 4 + 4))
  return Promise.all(
    stashes.map(async ([commit = '', parents = '', seconds, text = ''], index) => {
      const [, branch = '', message = ''] = /^(?:WIP on|On) (.+?): (.*)$/s.exec(text) ?? []
      const isNamed = !text.startsWith('WIP on ')
      const fileCount = index < mostCounts ? await countFiles(root, commit, parents.split(' ')) : undefined
      return {
        commit,
        message: isNamed ? message || text : '',
        branch: branch === '(no branch)' ? '' : branch,
        time: Number(seconds) * 1000,
        fileCount,
      }
    }),
  )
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
  const { files } = await readStatus(checkout)
  if (files.every(({ nested }) => nested === 'repository')) return null
  const former = await findCommit(root, 'refs/stash')
  // Git can't put these away. As new ones they go along.
  const announced = joinPaths(files.filter(isAnnounced))
  if (announced) await runChange(root, ['update-index', '--force-remove', '-z', '--stdin'], { input: announced, signal })
  const args = ['stash', 'push', '--include-untracked', ...(message ? [`--message=${message}`] : [])]
  const result = await tryReplacingFiles(checkout, args, signal, { variables })
  if (!result.isFine) throw gitFailure(result, signal)
  const created = await findCommit(root, 'refs/stash')
  return created === former ? null : created
}

export async function applyStash(checkout: Checkout, commit: string, isRemoved: boolean, signal?: AbortSignal): Promise<void> {
  // This ends with what is in progress, so it is nothing that the stash has to be kept for.
  await requireSettledIndex(checkout)
  try {
    await apply(checkout, commit, isRemoved, signal)
  } catch (error) {
    await noteHindrance(checkout, commit, (error as Error).message)
    throw error
  }
}

/** With files in conflict git applies only half of a stash. With all resolved it would forget what it is at. */
async function requireSettledIndex(checkout: Checkout): Promise<void> {
  if (findUnfinishedWork(checkout.ownData) !== 'bisect') requireNoUnfinishedWork(checkout)
  if ((await findUnmergedFiles(checkout.root)).length > 0) {
    throw new HttpFailure(409, 'Resolve the files that are in conflict first.', { code: 'conflicts-left' })
  }
}

async function apply(checkout: Checkout, commit: string, isRemoved: boolean, signal?: AbortSignal): Promise<void> {
  const { root } = checkout
  await findStash(root, commit)
  await refuseOverwriting(root, { tree: commit, changes: `${commit}^..${commit}` })
  const newFiles = await findNewFiles(root, commit)
  const tracked = newFiles ? await withoutNewFiles(root, commit) : commit
  const tryApplying = (...options: string[]) => tryReplacingFiles(checkout, ['stash', 'apply', ...options, tracked], signal, { variables })
  // What was staged is staged again, where git can do that. Beside other staged files it would unstage these, and refuse.
  const first = (await hasNothingStaged(root)) ? await tryApplying('--index') : await tryApplying()
  const isIndexInTheWay = /without --index|Conflicts in index/.test(first.messages)
  const result = isIndexInTheWay ? await tryApplying() : first
  const isInConflict = !result.isFine && (await findUnmergedFiles(root)).length > 0
  if (!result.isFine && !isInConflict) throw describeRefusal(result, signal)
  if (newFiles?.length) {
    await runChange(root, [...withoutHooks, 'restore', '--worktree', `--source=${commit}^3`, ...listed], { input: newFiles.join('\0') })
  }
  const hasConflicts = isInConflict && !(await keepSuccessors(root, commit).catch(() => false))
  await unmarkStash(checkout, commit)
  if (hasConflicts) {
    throw new HttpFailure(409, stashConflict, { code: 'stash-conflict' })
  }
  if (isRemoved) await runChange(root, ['stash', 'drop', await findStash(root, commit)], { variables })
}

/**
 * Ends the conflicts with files that have come of the stash's own versions, as in a branch that began with the same changes. Answers
 * whether no other one is left.
 */
async function keepSuccessors(root: string, commit: string): Promise<boolean> {
  const stages = await askGit(root, ['ls-files', '--unmerged', '-z'])
  const successors: string[] = []
  // Where both sides have the file: 2 is what was here, 3 what the stash has.
  for (const [, path = '', hash = ''] of stages.matchAll(/\w+ 2\t([^\0]+)\0\d+ (\w+) 3\t/g)) {
    if (await isPredecessor(root, commit, { path, hash })) successors.push(path)
  }
  if (successors.length === 0) return false
  const unstage = (input: string) => runChange(root, ['reset', '--quiet', ...listed], { input })
  await runChange(root, [...withoutHooks, 'checkout', '--ours', ...listed], { input: successors.join('\0') })
  await unstage(successors.join('\0'))
  if ((await findUnmergedFiles(root)).length > 0) return false
  // At a conflict git stages all other files. Of them only those are to be staged that were.
  await unstage(await askGit(root, ['diff', '--name-only', '--no-renames', '-z', `${commit}^`, commit, '--']))
  await tryChange(root, ['read-tree', '-i', '-m', '--aggressive', `${commit}^`, 'HEAD', `${commit}^2`])
  const changedByBoth = await findUnmergedFiles(root)
  if (changedByBoth.length > 0) await unstage(changedByBoth.join('\0'))
  return true
}

/** Whether the file that is here now has come of this version, by commits that the stash was made without. */
async function isPredecessor(root: string, commit: string, { path, hash }: { path: string; hash: string }): Promise<boolean> {
  const args = ['log', '--format=', '--raw', '--no-abbrev', '--no-renames', `${commit}^..HEAD`, '--', path]
  const { output } = await tryAskGit(root, args)
  return new RegExp(`^:\\d+ \\d+ \\w+ ${hash} `, 'm').test(output)
}

/** Git lists the files that it would have to write over. */
function describeRefusal(result: RunResult, signal?: AbortSignal): HttpFailure {
  const failure = gitFailure(result, signal)
  const [, list] =
    /^error: Your local changes to the following files would be overwritten by merge:\n((?:\t.+\n)+)/m.exec(result.messages) ?? []
  if (!list) return failure
  return new HttpFailure(failure.status, failure.message, { code: 'stash-over-changes', names: joinNames(list.trim().split(/\n\t/)) })
}

/** The new files of a stash that are missing here; null: it has none. Refuses where something else stands in the place of one. */
async function findNewFiles(root: string, commit: string): Promise<string[] | null> {
  const { isFine, output } = await tryAskGit(root, ['ls-tree', '-r', '-z', `${commit}^3`])
  if (!isFine) return null
  const files = new Map([...output.matchAll(/\d+ \w+ ([0-9a-f]+)\t([^\0]+)\0/g)].map(([, hash = '', path = '']) => [path, hash]))
  for (const place of findPlaces(root, [...files.keys()])) {
    const { output: hash } = await tryAskGit(root, ['hash-object', '--', place])
    const stashed = files.get(place)
    if (hash.trim() !== stashed && !(stashed && (await isPredecessor(root, commit, { path: place, hash: stashed })))) {
      throw new HttpFailure(409, `Nothing was changed, because "${place}" is here already. Rename it or move it away, then try again.`, {
        code: 'stash-in-the-way',
        name: place,
      })
    }
    files.delete(place)
  }
  return [...files.keys()]
}

/** The same stash for git, which would stop halfway at a new file that is here already, even if that is no other one. */
async function withoutNewFiles(root: string, commit: string): Promise<string> {
  const [name, email] = ['Morvalen', 'morvalen@localhost']
  const own = { GIT_AUTHOR_NAME: name, GIT_AUTHOR_EMAIL: email, GIT_COMMITTER_NAME: name, GIT_COMMITTER_EMAIL: email }
  const parents = ['-p', `${commit}^1`, '-p', `${commit}^2`]
  return (await runChange(root, ['commit-tree', ...parents, '-m', 'Stash', `${commit}^{tree}`], { variables: own })).trim()
}

export async function dropStash(checkout: Checkout, commit: string): Promise<void> {
  const { root } = checkout
  await runChange(root, ['stash', 'drop', await findStash(root, commit)], { variables })
  await unmarkStash(checkout, commit)
}

export type ListedStash = { commit: string; /** "On <branch>: <name>". */ text: string }

/** Newest first. */
export async function listStashes(root: string): Promise<ListedStash[]> {
  if (!(await findCommit(root, 'refs/stash'))) return []
  const lines = (await askGit(root, ['log', '--walk-reflogs', '--format=%H %gs', 'refs/stash', '--'])).split('\n').filter(Boolean)
  return lines.map((line) => ({ commit: line.slice(0, line.indexOf(' ')), text: line.slice(line.indexOf(' ') + 1) }))
}

/** The number of a stash changes with each one that is made in any worktree. */
async function findStash(root: string, commit: string): Promise<string> {
  const index = (await listStashes(root)).findIndex((stash) => stash.commit === commit)
  if (index < 0) throw new HttpFailure(409, 'This stash is gone. Somebody has applied or dropped it.', { code: 'gone' })
  return `stash@{${index}}`
}
