import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { z } from 'zod'
import type { GitStatus } from '../../../src/contract/git'
import type { Integration, IntegrationResult, WaitingPick } from '../../../src/contract/git-history'
import { resolveLinks, writePath } from '../../files/paths'
import { HttpFailure } from '../../http/failure'
import { TraceKind, type Trace } from '../../storage/traces'
import { requireBranchName } from '../branches/branches'
import { findUnfinishedWork, readStatus } from '../changes/status'
import { type Checkout, findCheckout } from '../checkout'
import { changeRepository, findCommit, listWorktrees } from '../repository'
import { changeCheckout, gitFailure, runChange, tryChange, withoutHooks } from '../run/change-checkout'
import { joinNames, refuseOverwriting } from '../run/overwriting'
import { askGit, tryAskGit } from '../run/run-git'
import { requireCommit } from './log'
import { findUnmergedFiles, incomingMerge, requireCommitter } from './merging'
import { listMissing, noteSettled, readAuthors } from './missing-commits'

// Commits of one branch are picked onto another one in a checkout made for that. The target moves only when all went through, so
// nobody who works on it sees half of them.

const pickSchema = z.object({
  /** What all checkouts of the repository share. */
  repository: z.string(),
  /** The checkout that is made for it. */
  path: z.string(),
  sourceBranch: z.string(),
  targetBranch: z.string(),
  /** The commit of the target that the picks began at. */
  base: z.string(),
  commits: z.array(z.string()),
  /** The authors of those that were left out, as the target has their changes or somebody has settled for its own. */
  leftOut: z.array(z.string()).default([]),
})
type Pick = Trace<z.output<typeof pickSchema>>

const picks = new TraceKind('pick', pickSchema, async (pick) => {
  if (!existsSync(pick.data.path)) await pick.strike()
})

/** Below the server's data folder. Lists of worktrees leave it out. */
export const picksFolder = 'cherry-picks'

type Branches = { sourceBranch: string; targetBranch: string }

export async function readIntegration(
  checkout: Checkout,
  { sourceBranch, targetBranch }: Branches,
  signal: AbortSignal,
): Promise<Integration> {
  const { root } = checkout
  const pick = findPick(checkout, sourceBranch)
  const [commits, target, waiting] = await Promise.all([
    listMissing(root, sourceBranch, targetBranch, signal),
    findCheckoutOf(root, targetBranch),
    pick && describeWaiting(pick),
  ])
  return { commits, targetDirectory: target && writePath(target.root), waiting }
}

async function findCheckoutOf(root: string, branch: string): Promise<Checkout | undefined> {
  const place = (await listWorktrees(root)).find((worktree) => worktree.branch === branch && !worktree.isMissing)
  return (place && (await findCheckout(place.path))) ?? undefined
}

function findPick({ sharedData }: Checkout, sourceBranch: string): Pick | undefined {
  return [...picks.all].find(
    ({ data }) => data.repository === sharedData && data.sourceBranch === sourceBranch && existsSync(join(data.path, '.git')),
  )
}

/** What has stopped halfway on its way from this branch, or waits in this checkout with nothing left to resolve. */
export async function findWaitingPick(checkout: Checkout, { current, attentionReason }: GitStatus): Promise<GitStatus['waitingPick']> {
  const { root } = checkout
  const here = attentionReason ? undefined : [...picks.all].find(({ data }) => data.path === root)
  const pick = here ?? findPick(checkout, current)
  if (!pick?.isLeft) return undefined
  const { path, sourceBranch, targetBranch } = pick.data
  const waiting = { directory: writePath(path), targetBranch }
  if (!here) return waiting
  const source = (await findCheckoutOf(root, sourceBranch))?.root ?? (await listWorktrees(root))[0]!.path
  return { ...waiting, from: { directory: writePath(source), branch: sourceBranch } }
}

async function describeWaiting({ data }: Pick): Promise<WaitingPick> {
  const { path, sourceBranch, targetBranch, base, commits } = data
  await requireOwn(path)
  const [current, unmergedFiles, picked] = await Promise.all([
    findCommit(path, 'CHERRY_PICK_HEAD'),
    findUnmergedFiles(path),
    askGit(path, ['rev-list', '--count', `${base}..HEAD`]),
  ])
  const remainingCount = Math.max(0, commits.length - Number(picked))
  return { directory: writePath(path), sourceBranch, targetBranch, currentCommit: current ?? undefined, remainingCount, unmergedFiles }
}

/** A folder that has lost its link to the repository would answer for the checkout around it. */
async function requireOwn(path: string): Promise<Checkout> {
  const checkout = await findCheckout(path)
  if (checkout?.root !== path) throw new HttpFailure(409, 'This cherry-pick is gone.', { code: 'changed' })
  return checkout
}

export async function integrate(checkout: Checkout, home: string, branches: Branches & { commits: string[] }): Promise<IntegrationResult> {
  const { root } = checkout
  const { sourceBranch, commits } = branches
  const targetBranch = await requireBranchName(root, branches.targetBranch)
  const begun = await changeRepository(checkout, async () => {
    if (findPick(checkout, sourceBranch)) {
      throw new HttpFailure(409, 'Commits of this branch are being moved already. Finish or abort that first.', {
        code: 'operation-in-progress',
      })
    }
    const missing = (await listMissing(root, sourceBranch, targetBranch)).map(({ hash }) => hash)
    if (missing.join() !== commits.join())
      throw new HttpFailure(409, 'There are other commits by now. Look at the list again.', { code: 'changed' })
    await requireRoom(root, targetBranch, await listChangedFiles(root, commits))
    const [base, tip] = await Promise.all([
      requireCommit(root, `refs/heads/${targetBranch}`),
      requireCommit(root, `refs/heads/${sourceBranch}`),
    ])
    // The target has nothing of its own: these very commits go there. Copies would make two histories of one.
    if ((await tryAskGit(root, ['merge-base', '--is-ancestor', base, tip])).isFine) return { base, tip }
    await requireCommitter(root)
    await mkdir(home, { recursive: true })
    const path = join(home, `${basename(root).replace(/[^\w-]+/g, '-')}-${Date.now().toString(36)}`)
    const pick = await picks.note({ repository: checkout.sharedData, path, sourceBranch, targetBranch, base, commits, leftOut: [] })
    await runChange(root, [...withoutHooks, 'worktree', 'add', '--detach', '--', path, base]).catch(async (error) => {
      await pick.strike()
      throw error
    })
    return pick
  })
  if ('data' in begun) return goOn(checkout, begun)
  await moveBranch(checkout, { targetBranch, base: begun.base }, begun.tip)
  return { moved: commits.length }
}

export async function continuePick(checkout: Checkout, directory: string): Promise<IntegrationResult> {
  return goOn(checkout, await requirePick(checkout, directory))
}

export async function abortPick(checkout: Checkout, directory: string): Promise<void> {
  const pick = await requirePick(checkout, directory)
  await changeRepository(checkout, () => remove(checkout, pick))
}

/** To be called in the turn of the repository, when nobody can go on with it any more. */
export async function abortPicksFrom(checkout: Checkout, sourceBranch: string): Promise<void> {
  const pick = findPick(checkout, sourceBranch)
  if (pick) await remove(checkout, pick)
}

async function requirePick({ sharedData }: Checkout, directory: string): Promise<Pick> {
  const path = await resolveLinks(directory)
  const pick = [...picks.all].find(({ data }) => data.repository === sharedData && data.path === path)
  if (!pick) throw new HttpFailure(404, 'This cherry-pick is gone.', { code: 'gone' })
  return pick
}

async function goOn(checkout: Checkout, pick: Pick): Promise<IntegrationResult> {
  // Two windows may ask for it.
  return changeCheckout(await requireOwn(pick.data.path), async () => {
    pick.isLeft = false
    return pickCommits(checkout, pick).finally(() => (pick.isLeft = true))
  })
}

/** Begins, or goes on with what git still has on its list. */
async function pickCommits(checkout: Checkout, pick: Pick): Promise<IntegrationResult> {
  const { path, targetBranch, commits } = pick.data
  const { ownData } = await requireOwn(path)
  const readTips = () => Promise.all([requireCommit(path, 'HEAD'), requireCommit(path, `refs/heads/${targetBranch}`)])
  const isWaiting = findUnfinishedWork(ownData) === 'cherry-pick' || existsSync(join(ownData, 'sequencer'))
  let args = isWaiting ? ['--continue'] : null
  if (!isWaiting) {
    const [tip, target] = await readTips()
    // Nothing is picked yet, also when the server was killed before it could go on.
    if (tip === pick.data.base || tip === target) {
      await pick.change({ ...pick.data, base: tip })
      args = commits
    }
  }
  for (;;) {
    while (args) {
      const result = await tryChange(path, ['cherry-pick', ...args])
      if (result.isFine) break
      if ((await findUnmergedFiles(path)).length > 0) return { waiting: await describeWaiting(pick) }
      // Nothing is left of this commit that the target lacks.
      if (!/is now empty|nothing to commit/.test(`${result.messages}\n${result.output}`)) throw gitFailure(result)
      const leftOut = await readAuthors(path, '-1', 'CHERRY_PICK_HEAD')
      await pick.change({ ...pick.data, leftOut: [...pick.data.leftOut, ...leftOut] })
      args = ['--skip']
    }
    const { base } = pick.data
    const [tip, target] = await readTips()
    if (target === base) {
      await moveBranch(checkout, pick.data, tip)
      const moved = Number(await askGit(checkout.root, ['rev-list', '--count', `${base}..${tip}`]))
      await changeRepository(checkout, () => remove(checkout, pick))
      // Without the note they are only offered again.
      await noteSettled(checkout.root, { ...pick.data, tip }).catch(() => {})
      return { moved }
    }
    // Others have committed there meanwhile: these commits go on top of theirs.
    await runChange(path, ['reset', '--hard', target])
    await pick.change({ ...pick.data, base: target })
    args = tip === base ? null : [`${base}..${tip}`]
  }
}

/** Git refuses when the branch has moved since. */
async function moveBranch({ root }: Checkout, { targetBranch, base }: { targetBranch: string; base: string }, tip: string): Promise<void> {
  if (tip === base) return
  const changed = (await askGit(root, ['diff', '--name-only', '--no-renames', '-z', base, tip, '--'])).split('\0').filter(Boolean)
  const target = await requireRoom(root, targetBranch, changed)
  if (target) {
    await changeCheckout(target, async (signal) => {
      await refuseOverwriting(target.root, incomingMerge(tip))
      await runChange(target.root, ['merge', '--ff-only', tip], { signal })
    })
  } else await runChange(root, ['update-ref', '-m', 'cherry-pick', `refs/heads/${targetBranch}`, tip, base])
}

async function listChangedFiles(root: string, commits: readonly string[]): Promise<string[]> {
  const args = ['diff-tree', '--stdin', '--root', '--no-commit-id', '--name-only', '--no-renames', '-r', '-z']
  return (await askGit(root, args, { input: `${commits.join('\n')}\n` })).split('\0').filter(Boolean)
}

/** Where the branch is checked out, if anywhere. Its files change there, so nobody may be at work on them. */
async function requireRoom(root: string, branch: string, paths: readonly string[]): Promise<Checkout | undefined> {
  const target = await findCheckoutOf(root, branch)
  if (!target) return undefined
  const folder = writePath(target.root)
  const refuse = (reason: string, fields: Record<string, unknown> = { code: 'branch-at-work', branch, folder }) => {
    throw new HttpFailure(409, `"${branch}" is checked out in ${folder}, and ${reason}`, fields)
  }
  const unfinished = findUnfinishedWork(target.ownData)
  if (unfinished && unfinished !== 'bisect') refuse(`a ${unfinished} is in progress there. Finish or abort it, then try again.`)
  const written = new Set(paths)
  const changed = (await readStatus(target)).files.flatMap(({ path, index, working_dir, nested }) => {
    // Git writes a missing file anew, and leaves the folder of a submodule as it is.
    const isHarmless = index === ' ' && (working_dir === 'D' || nested !== undefined)
    return written.has(path) && !isHarmless ? path : []
  })
  if (changed.length > 0) {
    const names = joinNames(changed)
    refuse(`has changes there that are not committed: ${names}. Commit or stash them there, then try again.`, {
      code: 'stash-over-changes',
      // Whoever reads this may be in another checkout, where these files have no changes.
      names: `${names} (${folder})`,
    })
  }
  return target
}

async function remove(checkout: Checkout, pick: Pick): Promise<void> {
  // Said twice, it also counts for one that git had not quite made.
  await runChange(checkout.root, ['worktree', 'remove', '--force', '--force', '--', pick.data.path])
  await pick.strike()
}
