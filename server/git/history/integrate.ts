import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { z } from 'zod'
import type { Integration, IntegrationResult, WaitingPick } from '../../../src/contract/git-history'
import { resolveLinks, writePath } from '../../files/paths'
import { HttpFailure } from '../../http/failure'
import { writeFileSafely } from '../../storage/json-file'
import { requireBranchName } from '../branches/branches'
import { findUnfinishedWork } from '../changes/status'
import { type Checkout, findCheckout } from '../checkout'
import { changeRepository, findCommit, listWorktrees } from '../repository'
import { changeCheckout, gitFailure, runChange, tryChange } from '../run/change-checkout'
import { refuseOverwriting } from '../run/overwriting'
import { askGit, tryAskGit } from '../run/run-git'
import { requireCommit } from './log'
import { findUnmergedFiles, incomingMerge, requireCommitter } from './merging'

// Commits of one branch are picked onto another one in a checkout made for that. The target moves only when all went through, so
// nobody who works on it sees half of them.

/** Written into git's own data about that checkout, and gone with it. `base`: the commit of the target that the picks began at. */
const noteSchema = z.object({ sourceBranch: z.string(), targetBranch: z.string(), base: z.string(), count: z.number() })
type Note = z.output<typeof noteSchema>
const noteName = 'morvalen-integration.json'

/** Below the server's data folder. Lists of worktrees leave it out. */
export const picksFolder = 'cherry-picks'

type Branches = { sourceBranch: string; targetBranch: string }

export async function readIntegration(checkout: Checkout, home: string, { sourceBranch, targetBranch }: Branches): Promise<Integration> {
  const { root } = checkout
  const [commits, worktrees, waiting] = await Promise.all([
    listMissing(root, sourceBranch, targetBranch), listWorktrees(root), findWaiting(root, home, sourceBranch),
  ])
  const target = worktrees.find(({ branch, isMissing }) => branch === targetBranch && !isMissing)
  return { commits, targetDirectory: target && writePath(target.path), waiting }
}

async function listMissing(root: string, source: string, target: string): Promise<Integration['commits']> {
  const [from, to] = await Promise.all([requireCommit(root, `refs/heads/${target}`), requireCommit(root, `refs/heads/${source}`)])
  const output = await askGit(root, [
    'log', '-z', '--reverse', '--topo-order', '--cherry-pick', '--right-only', '--no-merges', '--format=%H %s', `${from}...${to}`,
  ])
  return output.split('\0').filter(Boolean).map((line) => ({ hash: line.slice(0, line.indexOf(' ')), subject: line.slice(line.indexOf(' ') + 1) }))
}

async function findWaiting(root: string, home: string, sourceBranch: string): Promise<WaitingPick | undefined> {
  for (const { path } of await listWorktrees(root)) {
    if (dirname(path) !== home || !existsSync(path)) continue
    const note = await readNote(path).catch(() => null)
    if (note?.sourceBranch === sourceBranch) return describeWaiting(path, note)
  }
  return undefined
}

async function describeWaiting(path: string, { sourceBranch, targetBranch, base, count }: Note): Promise<WaitingPick> {
  const [current, unmergedFiles, picked] = await Promise.all([
    findCommit(path, 'CHERRY_PICK_HEAD'), findUnmergedFiles(path), askGit(path, ['rev-list', '--count', `${base}..HEAD`]),
  ])
  const remainingCount = Math.max(0, count - Number(picked))
  return { directory: writePath(path), sourceBranch, targetBranch, currentCommit: current ?? undefined, remainingCount, unmergedFiles }
}

async function readNote(path: string): Promise<Note> {
  return noteSchema.parse(JSON.parse(await readFile(join((await requireOwn(path)).ownData, noteName), 'utf8')))
}

async function writeNote(path: string, note: Note): Promise<void> {
  await writeFileSafely(join((await requireOwn(path)).ownData, noteName), JSON.stringify(note))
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
    if (await findWaiting(root, home, sourceBranch)) {
      throw new HttpFailure(409, 'Commits of this branch are being moved already. Finish or abort that first.', { code: 'operation-in-progress' })
    }
    const missing = (await listMissing(root, sourceBranch, targetBranch)).map(({ hash }) => hash)
    if (missing.join() !== commits.join()) throw new HttpFailure(409, 'There are other commits by now. Look at the list again.', { code: 'changed' })
    const [base, tip] = await Promise.all([requireCommit(root, `refs/heads/${targetBranch}`), requireCommit(root, `refs/heads/${sourceBranch}`)])
    // The target has nothing of its own: these very commits go there. Copies would make two histories of one.
    if ((await tryAskGit(root, ['merge-base', '--is-ancestor', base, tip])).isFine) return { base, tip }
    await requireCommitter(root)
    await mkdir(home, { recursive: true })
    const free = join(home, `${basename(root).replace(/[^\w-]+/g, '-')}-${Date.now().toString(36)}`)
    await runChange(root, ['worktree', 'add', '--detach', '--', free, base])
    await writeNote(free, { sourceBranch, targetBranch, base, count: commits.length })
    return free
  })
  if (typeof begun === 'string') return changeCheckout(await requireOwn(begun), () => pick(checkout, begun, commits))
  await moveBranch(checkout, { targetBranch, base: begun.base }, begun.tip)
  return { moved: commits.length }
}

export async function continuePick(checkout: Checkout, home: string, directory: string): Promise<IntegrationResult> {
  const path = await requireWaiting(checkout, home, directory)
  // Two windows may ask for it.
  return changeCheckout(await requireOwn(path), () => pick(checkout, path, null))
}

export async function abortPick(checkout: Checkout, home: string, directory: string): Promise<void> {
  await remove(checkout, await requireWaiting(checkout, home, directory))
}

/** Only folders that were made for this, and belong to this repository. */
async function requireWaiting(checkout: Checkout, home: string, directory: string): Promise<string> {
  const path = await resolveLinks(directory)
  const isOwn = dirname(path) === home && (await listWorktrees(checkout.root)).some((worktree) => worktree.path === path)
  if (!isOwn) throw new HttpFailure(404, 'This cherry-pick is gone.')
  await readNote(path)
  return path
}

/** Picks these commits, or goes on with those that git still has on its list. */
async function pick(checkout: Checkout, path: string, commits: string[] | null): Promise<IntegrationResult> {
  const own = await requireOwn(path)
  const isWaiting = findUnfinishedWork(own.ownData) === 'cherry-pick' || existsSync(join(own.ownData, 'sequencer'))
  let args = commits ?? (isWaiting ? ['--continue'] : null)
  for (;;) {
    while (args) {
      const result = await tryChange(path, ['cherry-pick', ...args])
      if (result.isFine) break
      if ((await findUnmergedFiles(path)).length > 0) return { waiting: await describeWaiting(path, await readNote(path)) }
      // Its changes are on the target already.
      if (!/is now empty|nothing to commit/.test(`${result.messages}\n${result.output}`)) throw gitFailure(result)
      args = ['--skip']
    }
    const note = await readNote(path)
    const [tip, target] = await Promise.all([requireCommit(path, 'HEAD'), requireCommit(path, `refs/heads/${note.targetBranch}`)])
    if (target === note.base) {
      await moveBranch(checkout, note, tip)
      const moved = Number(await askGit(checkout.root, ['rev-list', '--count', `${note.base}..${tip}`]))
      await remove(checkout, path)
      return { moved }
    }
    // Others have committed there meanwhile: these commits go on top of theirs.
    await runChange(path, ['reset', '--hard', target])
    await writeNote(path, { ...note, base: target })
    args = tip === note.base ? null : [`${note.base}..${tip}`]
  }
}

/** Git refuses where files would be overwritten, or when the branch has moved since. */
async function moveBranch({ root }: Checkout, { targetBranch, base }: Pick<Note, 'targetBranch' | 'base'>, tip: string): Promise<void> {
  if (tip === base) return
  const place = (await listWorktrees(root)).find(({ branch, isMissing }) => branch === targetBranch && !isMissing)
  const target = place && (await findCheckout(place.path))
  if (target) {
    await changeCheckout(target, async (signal) => {
      await refuseOverwriting(target.root, incomingMerge(tip))
      await runChange(target.root, ['merge', '--ff-only', tip], { signal })
    })
  } else await runChange(root, ['update-ref', '-m', 'cherry-pick', `refs/heads/${targetBranch}`, tip, base])
}

async function remove(checkout: Checkout, path: string): Promise<void> {
  await changeRepository(checkout, () => runChange(checkout.root, ['worktree', 'remove', '--force', '--', path]))
}
