import type { MergeResult } from '../../../src/contract/git-history'
import type { Checkout } from '../checkout'
import { changeRepository } from '../repository'
import { markStash, readMarkedStashes } from './stash-marks'
import { applyStash, createStash, listStashes } from './stashes'

/** Stashes that most likely come back by themselves in a moment. */
const underWay = new Set<string>()

/** The newest that the user has still to bring back. */
export async function findWaitingStash(checkout: Checkout): Promise<string | undefined> {
  const marked = (await readMarkedStashes(checkout)).filter((commit) => !underWay.has(commit))
  if (marked.length === 0) return undefined
  const stashes = await listStashes(checkout.root)
  return marked.find((commit) => stashes.includes(commit))
}

/**
 * Does the work without the changes that are in its way, if there is a name for their stash. They come back after it, but not on top
 * of conflicts.
 */
export async function runOverStash(
  checkout: Checkout,
  name: string | undefined,
  signal: AbortSignal,
  work: () => Promise<MergeResult>,
): Promise<MergeResult> {
  if (name === undefined) return work()
  const stash = await changeRepository(checkout, async () => {
    const created = await createStash(checkout, name, signal)
    if (created) {
      underWay.add(created)
      // On a full disk they still come back, unless this process ends before.
      await markStash(checkout, created).catch(() => {})
    }
    return created
  })
  /** Answers why it failed, if it did. */
  const restore = async () => {
    if (!stash) return undefined
    return changeRepository(checkout, () => applyStash(checkout, stash, true)).then(() => undefined, (error: Error) => error.message)
  }
  try {
    const result = await work()
    return result.conflict ? result : { ...result, restoreFailure: await restore() }
  } catch (error) {
    await restore()
    throw error
  } finally {
    if (stash) underWay.delete(stash)
  }
}
