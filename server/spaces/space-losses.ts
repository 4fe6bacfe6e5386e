import type { SpaceLoss } from '../../src/contract/spaces'
import { stateOf } from '../http/asked-state'
import type { Log } from '../log'
import { commitSpaceFiles, listOthers, nameOtherWork } from './changes/read-space-state'
import { readLastStart } from './containers'
import type { Places } from './places/places'
import type { RunningSpaces } from './running-spaces'
import type { SpaceActivity } from './space-activity'
import type { SpaceBook } from './space-book'

type Parts = { book: SpaceBook; places: Places; running: RunningSpaces; activity: SpaceActivity }

const mostNamed = 10

/** What would be lost if a space went now. */
export class SpaceLosses {
  constructor(
    private readonly log: Log,
    private readonly parts: Parts,
  ) {}

  async describe(id: string): Promise<SpaceLoss> {
    const { activity, running } = this.parts
    const isRunning = running.find(id) !== undefined
    // What changes while the rest is looked at counts as a change.
    const state = await this.readState(id)
    const [hasChanges, isAtWork] = await Promise.all([this.#hasChanges(id), isRunning && activity.isAtWork(id).catch(() => false)])
    const { otherWork } = this.parts.book.require(id)
    return { hasChanges, isAtWork, otherWork, queued: activity.countQueued(id), state }
  }

  /**
   * Stands for all that would be lost. Null: the space was never ready. A window that takes it for unready sends null, and deletes it
   * unasked: so where nobody can tell, it is another text.
   */
  async readState(id: string): Promise<string | null> {
    const { activity, book, places, running } = this.parts
    const unread = ['preparing', 'failed'].includes(book.find(id)?.state ?? '') ? null : 'nobody can tell'
    try {
      // While its container stands still, nothing can have changed in it.
      const files = running.find(id)
        ? await commitSpaceFiles(await running.requirePlace(id))
        : await readLastStart(await places.engineOf(id), id)
      // A writing into the project may just have got stuck halfway: the way back goes with the space.
      return files ? stateOf(files, activity.countQueued(id), book.find(id)?.interruption) : unread
    } catch {
      return unread
    }
  }

  async #hasChanges(id: string): Promise<boolean | null> {
    const { book, places } = this.parts
    const { state } = book.require(id)
    if (state === 'missing') return false
    // One that counts as failed since its server came back from a backup still has its container.
    if (state === 'failed' && (await places.readState(id).catch(() => null)) === null) return false
    const isSure =
      state === 'running'
        ? await this.lookForChanges(id).then(
            () => true,
            () => false,
          )
        : book.require(id).isLookedThrough
    const { isApplicable, hasOthers } = book.require(id)
    return isApplicable || hasOthers || (isSure ? false : null)
  }

  /** Notes whether the space has changes that the project has not. */
  async lookForChanges(id: string): Promise<void> {
    const { book, running } = this.parts
    const { commit, ...rest } = await commitSpaceFiles(await running.requirePlace(id))
    const { base, inBranch, inner, ...before } = book.require(id)
    const isApplicable = commit !== base?.commit && commit !== inBranch
    const otherWork = nameOtherWork(rest.otherWork).slice(0, mostNamed)
    const hasOthers = listOthers(rest, inner).length > 0 || otherWork.length > 0
    const isSame = isApplicable === before.isApplicable && hasOthers === before.hasOthers && otherWork.join() === before.otherWork.join()
    if (!isSame) await book.changeAndTell(id, { isApplicable, hasOthers, otherWork })
  }

  /** For when nobody waits for it. */
  async tryToLookForChanges(id: string): Promise<void> {
    await this.lookForChanges(id).catch((error: unknown) => {
      if (this.parts.running.find(id)) this.log.warn('spaces', 'Nobody knows whether a space has changes', error)
    })
  }
}
