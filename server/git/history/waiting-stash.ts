import type { MergeResult } from '../../../src/contract/git-history'
import { findRebaseFolder, findUnfinishedWork, readGitNote } from '../changes/status'
import type { Checkout } from '../checkout'
import { changeRepository, findCommit } from '../repository'
import { findUnmergedFiles, stashConflict } from './merging'
import { listMarks, markStash, type StashMark } from './stash-marks'
import { applyStash, createStash, listStashes, type ListedStash } from './stashes'

/** The newest that nobody is about to bring back. */
export async function findWaitingStash(checkout: Checkout): Promise<{ commit: string; hindrance?: string } | undefined> {
  const left = listMarks(checkout).filter(({ isLeft }) => isLeft)
  if (left.length === 0) return undefined
  const stashes = await listStashes(checkout.root)
  const marked = await Promise.all(left.map(async (mark) => ({ commit: await findMade(mark, stashes), hindrance: mark.data.hindrance })))
  const newest = stashes.find(({ commit }) => marked.some((mark) => mark.commit === commit))
  return newest && { commit: newest.commit, hindrance: marked.find(({ commit }) => commit === newest.commit)?.hindrance }
}

/** Git goes on when this server is killed, so it may have made the stash after that. */
async function findMade(mark: StashMark, stashes: readonly ListedStash[]): Promise<string | undefined> {
  const { name, former, commit } = mark.data
  if (commit) return commit
  const at = stashes.findIndex((stash) => stash.commit === former)
  const made = stashes.slice(0, at < 0 ? undefined : at).find(({ text }) => text.endsWith(`: ${name}`))
  if (made) await mark.change({ ...mark.data, commit: made.commit })
  return made?.commit
}

/**
 * Does the work without the changes that are in its way, if there is a name for their stash. They come back once it is finished or
 * aborted.
 */
export async function runOverStash(
  checkout: Checkout,
  name: string | undefined,
  signal: AbortSignal,
  work: () => Promise<MergeResult>,
): Promise<MergeResult> {
  if (name === undefined) return work()
  const mark = await changeRepository(checkout, () => putAside(checkout, name, signal))
  // What stopped halfway, or waits for its commit, would take them along when it is aborted.
  const restore = async () => (findUnfinishedWork(checkout.ownData) ? undefined : bringBack(checkout, mark?.data.commit))
  try {
    const result = await work()
    return { ...result, restoreFailure: (await restore()) ?? result.restoreFailure }
  } catch (error) {
    await restore()
    throw error
  } finally {
    if (mark) mark.isLeft = true
  }
}

async function putAside(checkout: Checkout, name: string, signal: AbortSignal): Promise<StashMark | null> {
  const { root } = checkout
  const mark = await markStash(checkout, name, await findCommit(root, 'refs/stash'))
  try {
    await createStash(checkout, name, signal)
  } catch (error) {
    mark.isLeft = true
    throw error
  } finally {
    // Stopped halfway, git may have made it all the same.
    if (!(await findMade(mark, await listStashes(root)))) await mark.strike()
  }
  return mark.data.commit ? mark : null
}

/** Answers why it failed, if it did. */
async function bringBack(checkout: Checkout, stash: string | undefined): Promise<string | undefined> {
  if (!stash) return undefined
  return changeRepository(checkout, () => applyStash(checkout, stash, true)).then(
    () => undefined,
    (error: Error) => error.message,
  )
}

/** For work that may end what is in progress, such as a merge. The changes that wait for that come back then. */
export async function bringBackAtEnd<Result extends object>(
  checkout: Checkout,
  work: () => Promise<Result>,
): Promise<Result & Pick<MergeResult, 'restoreFailure'>> {
  const wasInProgress = findUnfinishedWork(checkout.ownData) !== undefined
  const autostash = await readAutostash(checkout)
  const result = await work()
  if (!wasInProgress || findUnfinishedWork(checkout.ownData)) return result
  const failure = await bringBackLeft(checkout, autostash)
  const restoreFailure = (await bringBack(checkout, (await findWaitingStash(checkout))?.commit)) ?? failure
  return { ...result, restoreFailure }
}

/** What git itself has put away for a merge or rebase, where its settings say so. It becomes a stash only if it can't come back. */
function readAutostash({ ownData }: Checkout): Promise<string> {
  const file = findUnfinishedWork(ownData) === 'rebase' ? `${findRebaseFolder(ownData)}/autostash` : 'MERGE_AUTOSTASH'
  return readGitNote(ownData, file)
}

/** Git tells only a terminal that it has left this in the stash, and never why. */
async function bringBackLeft(checkout: Checkout, autostash: string): Promise<string | undefined> {
  const isLeft = autostash && (await listStashes(checkout.root)).some(({ commit }) => commit === autostash)
  if (!isLeft) return undefined
  return (await findUnmergedFiles(checkout.root)).length > 0 ? stashConflict : bringBack(checkout, autostash)
}
