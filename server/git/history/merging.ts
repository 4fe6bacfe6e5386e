import { existsSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { AskedState } from '../../../src/contract/asked-state'
import type { ConflictDetails, GitOperation, MergeResult, ResetRequest } from '../../../src/contract/git-history'
import { refuseIfChanged } from '../../http/asked-state'
import { HttpFailure } from '../../http/failure'
import type { RunOptions, RunResult } from '../../processes/run-program'
import { readCheckoutState } from '../changes/changes-state'
import { askPatch } from '../changes/diffs'
import { unstageFiles } from '../changes/stage'
import { findRebaseFolder, findUnfinishedWork, readGitNote } from '../changes/status'
import type { Checkout } from '../checkout'
import { findCommit, isEndOfClone, readCurrentBranch } from '../repository'
import { gitFailure, runChange, tryChange, tryReplacingFiles, withoutHooks } from '../run/change-checkout'
import { refuseOverwriting, type Incoming } from '../run/overwriting'
import { askGit, tryAskGit } from '../run/run-git'
import { findPullParts } from '../worktrees/unseen-programs'
import { requireCommit } from './log'

// Merge, rebase, cherry-pick and revert stop on conflicts in the same way, and go on in the same way.

export async function merge(checkout: Checkout, branch: string, signal: AbortSignal): Promise<MergeResult> {
  const name = await requirePlainName(checkout.root, branch)
  await requireSeenPull(checkout.root, name)
  return begin(checkout, 'merge', ['--no-edit', name], incomingMerge(name), signal)
}

export async function rebase(checkout: Checkout, onto: string, signal: AbortSignal): Promise<MergeResult> {
  const name = await requirePlainName(checkout.root, onto)
  await requireSeenPull(checkout.root, name)
  return begin(checkout, 'rebase', [name], incomingRebase(name), signal)
}

export const incomingMerge = (name: string): Incoming => ({ tree: name, changes: `HEAD...${name}` })
export const incomingRebase = (onto: string): Incoming => ({ tree: onto, replayed: `${onto}..HEAD` })

export async function applyCommit(
  checkout: Checkout,
  operation: 'cherry-pick' | 'revert',
  name: string,
  signal: AbortSignal,
): Promise<MergeResult> {
  const hash = await requireCommit(checkout.root, name)
  // Reverted, it would take all files with it.
  if (await isEndOfClone(checkout, hash)) {
    throw new HttpFailure(
      409,
      'The older commits were not cloned, so git cannot tell what this one has changed. To get them, run this in a terminal:\ngit fetch --unshallow',
      { code: 'clone-shallow' },
    )
  }
  if (operation === 'cherry-pick') await requireSeenPull(checkout.root, hash)
  // Of a merge, what it brought to the branch that it was made on.
  const isMerge = await findCommit(checkout.root, `${hash}^2`)
  const args = [...(operation === 'revert' ? ['--no-edit'] : []), ...(isMerge ? ['--mainline', '1'] : []), hash]
  const [before, after] = operation === 'revert' ? [hash, `${hash}^`] : [`${hash}^`, hash]
  return begin(checkout, operation, args, { tree: after, changes: `${before}..${after}` }, signal)
}

/** Git writes the name into the message of a merge, so the commit it stands for would not do. */
async function requirePlainName(root: string, name: string): Promise<string> {
  if (name.startsWith('-')) throw new HttpFailure(400, `"${name}" cannot be used here.`)
  await requireCommit(root, name)
  // Git would take a tag of the same name for it.
  const isAmbiguous = (await findCommit(root, `refs/tags/${name}`)) && (await findCommit(root, `refs/heads/${name}`))
  return isAmbiguous ? `heads/${name}` : name.replace(/^remotes\//, '')
}

/** In the branch of a stranger, what comes from its own place is the same as a pull, by whatever name. */
async function requireSeenPull(root: string, name: string): Promise<void> {
  if (await findPullParts(root, name)) {
    const reason = 'Somebody else has written this branch. Look at what it would start on this machine first.'
    throw new HttpFailure(409, reason, { code: 'programs-unseen' })
  }
}

async function begin(
  checkout: Checkout,
  operation: GitOperation,
  args: string[],
  incoming: Incoming,
  signal: AbortSignal,
): Promise<MergeResult> {
  requireNoUnfinishedWork(checkout)
  await refuseOverwriting(checkout.root, incoming)
  if (operation !== 'merge') await requireCommitter(checkout.root, incoming)
  const former = await findCommit(checkout.root, 'HEAD')
  const isNoted = operation === 'rebase' || operation === 'cherry-pick'
  const result = await follow(checkout, operation, [operation, ...args], signal, isNoted ? tryReplacingFiles : tryMerging)
  const isOver = findUnfinishedWork(checkout.ownData) === undefined
  const isUnchanged = isOver && (await findCommit(checkout.root, 'HEAD')) === former
  return isUnchanged ? { ...result, isUnchanged } : result
}

/**
 * For a merge or a revert. Git notes that it merges only after its first hook, and takes that for unfinished until the last has ended. It
 * notes a revert only where there are conflicts. Ended in between, it would leave what it has staged as if the user had.
 */
export async function tryMerging(
  checkout: Checkout,
  args: string[],
  signal: AbortSignal,
  options?: Pick<RunOptions, 'onStart'>,
): Promise<RunResult> {
  const { root, ownData } = checkout
  const [isMerge, name] = [args[0] === 'merge', args.at(-1)!]
  // Before any hook runs, git writes there what comes of both sides. This is from another time.
  await rm(join(ownData, 'AUTO_MERGE'), { force: true })
  const result = await tryReplacingFiles(checkout, args, signal, options)
  if (result.isFine || (isMerge && !signal.aborted)) return result
  if (isMerge && (await tryAskGit(root, ['merge-base', '--is-ancestor', name, 'HEAD'])).isFine) {
    const hasPutAway = existsSync(join(ownData, 'MERGE_AUTOSTASH'))
    await tryChange(root, ['merge', '--quit'])
    // Git would have brought them back after the hook.
    if (hasPutAway) await tryChange(root, ['stash', 'pop'])
    return { ...result, isFine: true }
  }
  // By this code a merge says that it has put everything back.
  if (result.code === 2 || findUnfinishedWork(ownData)) return result
  const isWritten = (await tryAskGit(root, ['diff-tree', '--quiet', 'HEAD', 'AUTO_MERGE', '--'])).code === 1
  if (!isWritten) return result
  if (isMerge) await writeFile(join(ownData, 'MERGE_MSG'), `Merge branch '${name.replace(/^refs\/remotes\//, '')}'\n`)
  await writeFile(join(ownData, heads[isMerge ? 'merge' : 'revert']), `${await requireCommit(root, name)}\n`)
  return result
}

export async function hasNothingStaged(root: string): Promise<boolean> {
  return (await tryAskGit(root, ['diff-index', '--cached', '--quiet', 'HEAD', '--'])).isFine
}

/** Only a merge asks git for a name before it begins. All others would stop halfway. */
export async function requireCommitter(root: string, { replayed }: Pick<Incoming, 'replayed'> = {}): Promise<void> {
  const makesCommits = !replayed || (await askGit(root, ['rev-list', '--max-count=1', replayed])) !== ''
  if (makesCommits) await runChange(root, ['var', 'GIT_COMMITTER_IDENT'])
}

export function requireNoUnfinishedWork({ ownData }: Checkout): void {
  const unfinished = findUnfinishedWork(ownData)
  if (unfinished) throw new HttpFailure(409, `Finish or abort the ${unfinished} here first.`, { code: 'operation-in-progress' })
}

export const stashConflict = 'The stash conflicts with what is here now. Resolve the conflicts; the stash is kept until you drop it.'

/** Of a commit without changes. Git words it by what else has changed there, or is new. */
const wordsForEmpty = /nothing (added )?to commit|no changes added to commit|is now empty/

async function follow(
  checkout: Checkout,
  operation: GitOperation,
  args: string[],
  signal: AbortSignal,
  run: typeof tryMerging = tryReplacingFiles,
): Promise<MergeResult> {
  const { root, ownData } = checkout
  const result = await run(checkout, args, signal)
  const words = `${result.messages}\n${result.output}`
  // Where git's settings say so, it puts changes away by itself, and says in passing that they could not come back.
  const isInConflict = /Applying autostash resulted in conflicts/.test(words)
  const restoreFailure = isInConflict ? stashConflict : undefined
  if (result.isFine) return { conflict: false, conflictFiles: [], restoreFailure }
  const isEmpty = wordsForEmpty.test(words)
  const unfinished = findUnfinishedWork(ownData)
  // Git forgets a revert that changes nothing.
  if (!signal.aborted && isEmpty && operation === 'revert' && !unfinished) return { conflict: false, conflictFiles: [] }
  if (signal.aborted || unfinished !== operation) throw gitFailure(result, signal)
  const conflictFiles = await findUnmergedFiles(root)
  if (conflictFiles.length > 0) return { conflict: true, conflictFiles }
  // A rebase takes every change that isn't staged for a conflict.
  if (/must edit all merge conflicts/.test(words)) {
    const reason = 'Some changes here are not staged. Stage them to add them to this commit, or discard them. Then continue.'
    throw new HttpFailure(409, reason, { code: 'not-staged' })
  }
  if (!isEmpty || operation === 'merge') throw gitFailure(result, signal)
  // The changes of this commit are here already.
  return follow(checkout, operation, [operation, '--skip'], signal)
}

/** With the conflicts resolved and staged. */
export async function continueOperation(checkout: Checkout, operation: GitOperation, signal: AbortSignal): Promise<MergeResult> {
  requireOperation(checkout, operation)
  if (operation === 'rebase' && (await isRebaseLeft(checkout))) {
    throw new HttpFailure(409, 'Something else was checked out since this rebase stopped, so it cannot go on. Abort it, then begin again.')
  }
  // Git has written into the message which files were in conflict, as a comment.
  const args = operation === 'merge' ? ['commit', '--no-edit', '--cleanup=strip'] : [operation, '--continue']
  return follow(checkout, operation, args, signal)
}

/** Git would go on from there, and so leave out the commit that it has stopped at, or all that the branch was to stand on. */
async function isRebaseLeft({ root, ownData }: Checkout): Promise<boolean> {
  if ((await readCurrentBranch(root)) !== 'HEAD') return true
  const onto = await readGitNote(ownData, `${findRebaseFolder(ownData)}/onto`)
  // Nothing in common: all commits are made anew, from the first one on.
  const common = (await tryAskGit(root, ['merge-base', onto, 'HEAD'])).output.trim()
  return common !== '' && common !== onto
}

export async function abortOperation(checkout: Checkout, operation: GitOperation | 'bisect', state?: AskedState): Promise<void> {
  requireOperation(checkout, operation)
  const { root, ownData } = checkout
  const read = (name: string) => readGitNote(ownData, name)
  const isRebase = operation === 'rebase'
  const folder = findRebaseFolder(ownData)
  const branch = isRebase ? await read(`${folder}/head-name`) : ''
  const start = isRebase ? `${folder}/orig-head` : operation === 'bisect' ? 'BISECT_START' : null
  const goal = branch.startsWith('refs/') ? branch : (start && (await read(start))) || 'HEAD'
  // What was tracked there may be ignored here, and have been made anew since.
  await refuseOverwriting(root, { tree: goal })
  await refuseIfChanged(state, () => readCheckoutState(checkout))
  if (operation === 'bisect') {
    // A hook that fails when all files are back, as that of Git LFS where this is missing, has git go on searching.
    const { isFine } = await tryChange(root, ['bisect', 'reset'])
    if (!isFine) await runChange(root, [...withoutHooks, 'bisect', 'reset'])
    return
  }
  await stageOnlyOwn(checkout, goal)
  if (isRebase) await abortRebase(checkout, goal)
  // The same as its "--abort", which says nothing where it can't bring back what was put away.
  else await runChange(root, operation === 'merge' ? ['reset', '--quiet', '--merge'] : [operation, '--abort'])
}

/**
 * Git takes back what is staged. What somebody has staged meanwhile in other files is nowhere else: unstaged, it stays. And a conflict goes
 * also where its file was changed again after it was resolved.
 */
async function stageOnlyOwn(checkout: Checkout, goal: string): Promise<void> {
  const { root, ownData } = checkout
  // Where git's settings have a rebase apply patches, it keeps no tree of what it has written.
  const isPatch = existsSync(join(ownData, 'rebase-apply'))
  const list = async (command: string, ...args: string[]) => {
    return (await tryAskGit(root, [command, '-z', ...args, '--'])).output.split('\0').filter(Boolean)
  }
  const listStaged = (tree: string) => list('diff-index', '--cached', '--name-only', '--no-renames', '--diff-filter=AM', tree)
  // The first is what git has written here. What is the same in the last comes back by itself.
  const [staged, differing, written, entries] = await Promise.all([
    listStaged(isPatch ? 'HEAD' : 'AUTO_MERGE'),
    listStaged(goal),
    list('diff-tree', '-r', '--name-only', '--no-renames', ...(isPatch ? ['REBASE_HEAD^', 'REBASE_HEAD'] : ['HEAD', 'AUTO_MERGE'])),
    list('ls-files', '--resolve-undo'),
  ])
  const resolved = entries.map((entry) => entry.slice(entry.indexOf('\t') + 1))
  const own = new Set([...written, ...resolved])
  const strange = staged.filter((path) => !own.has(path) && differing.includes(path))
  if (strange.length > 0) await unstageFiles(checkout, strange)
  const input = resolved.join('\0')
  if (input) await tryChange(root, ['update-index', '--add', '--remove', '--replace', '-z', '--stdin'], { input })
}

/** Git itself would also take back what somebody has changed meanwhile in other files. */
async function abortRebase({ root, ownData }: Checkout, goal: string): Promise<void> {
  const has = (...marks: string[]) => marks.some((name) => existsSync(join(ownData, name)))
  const isOnBranch = (await readCurrentBranch(root)) !== 'HEAD'
  const isStopped = isOnBranch
    ? !has('MERGE_HEAD') && (await findUnmergedFiles(root)).length > 0
    : has('AUTO_MERGE', 'MERGE_MSG', 'rebase-apply')
  if (isStopped) {
    // A branch that was made here in the middle of a conflict stays where it is.
    await runChange(root, ['update-ref', '--no-deref', 'HEAD', 'HEAD'])
    await runChange(root, ['reset', '--quiet', '--merge', goal])
  } else {
    // Somebody has committed since, or checked out something else: all that is staged is theirs.
    await runChange(root, [...withoutHooks, 'checkout', '--quiet', '--detach', goal])
  }
  if (goal.startsWith('refs/')) await runChange(root, ['symbolic-ref', 'HEAD', goal])
  await runChange(root, ['rebase', '--quit'])
}

function requireOperation({ ownData }: Checkout, operation: GitOperation | 'bisect'): void {
  if (findUnfinishedWork(ownData) !== operation) {
    throw new HttpFailure(409, `No ${operation} is in progress here any more.`, { code: 'changed' })
  }
}

/** `branch`: the one that was checked out when the user decided. */
export async function requireBranch({ root }: Checkout, branch: string | undefined): Promise<void> {
  if (branch === undefined || (await readCurrentBranch(root)) === branch) return
  throw new HttpFailure(409, 'Another branch is checked out by now.', { code: 'changed' })
}

export async function reset(checkout: Checkout, { hash, mode, branch, state }: ResetRequest, signal: AbortSignal): Promise<void> {
  const { root } = checkout
  requireNoUnfinishedWork(checkout)
  await requireBranch(checkout, branch)
  const tree = await requireCommit(root, hash)
  await requireSeenPull(root, tree)
  if (mode === 'hard') await refuseOverwriting(root, { tree })
  await refuseIfChanged(state, () => readCheckoutState(checkout))
  // Whoever waits behind it with another change may stop it.
  const result = await tryReplacingFiles(checkout, ['reset', `--${mode}`, tree], signal)
  if (!result.isFine) throw gitFailure(result, signal)
}

export async function findUnmergedFiles(root: string): Promise<string[]> {
  return (await askGit(root, ['diff', '--name-only', '--diff-filter=U', '-z'])).split('\0').filter(Boolean)
}

const heads: Record<GitOperation, string> = {
  merge: 'MERGE_HEAD',
  rebase: 'REBASE_HEAD',
  'cherry-pick': 'CHERRY_PICK_HEAD',
  revert: 'REVERT_HEAD',
}
const longestDiff = 200_000

export async function readConflictDetails({ root, ownData }: Checkout): Promise<ConflictDetails> {
  const operation = findUnfinishedWork(ownData)
  if (!operation || operation === 'bisect') throw new HttpFailure(409, 'Nothing is in progress here any more.', { code: 'changed' })
  const [head, statusPorcelain, unmergedFiles] = await Promise.all([
    tryAskGit(root, ['log', '-1', '--format=%h %s', heads[operation]]),
    askGit(root, ['status', '--porcelain']),
    findUnmergedFiles(root),
  ])
  const diff = unmergedFiles.length > 0 ? await askPatch(root, ['--', ...unmergedFiles.slice(0, 100)]) : ''
  const shortDiff = diff.length > longestDiff ? `${diff.slice(0, longestDiff)}\n[diff truncated]` : diff
  return { operation, headInfo: head.isFine ? head.output.trim() : '', statusPorcelain, unmergedFiles, diff: shortDiff }
}
