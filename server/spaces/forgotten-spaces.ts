import type { ForgottenSpace } from '../../src/contract/spaces'
import { describeContainer, listOwnContainers, readContainerState, removeContainer, stopContainer } from './containers'
import type { Engine } from './engine/engine'
import type { Place } from './places/places'
import { unknownSpace } from './refusals'
import type { SpaceBook } from './space-book'

/**
 * Containers that this server has made and that its book doesn't know, as when its data came back from a backup. What was done there
 * may be nowhere else, so only the user deletes them.
 */
export class ForgottenSpaces {
  constructor(
    private readonly serverId: string,
    private readonly book: SpaceBook,
  ) {}

  /** Stops them, and removes those that the user has deleted already. */
  async tidyUp(engine: Engine): Promise<void> {
    for (const id of await listOwnContainers(engine, this.serverId)) {
      const space = this.book.find(id)
      if (!space && this.book.leftBehind.includes(id)) {
        await removeContainer(engine, id)
        await this.book.noteLeftBehind(id, false)
        continue
      }
      // After a backup from while it was being made, a space counts as failed, whatever was done there since.
      const isUnknown = !space || space.state === 'failed'
      if (isUnknown && (await readContainerState(engine, id)) === 'running') await stopContainer(engine, id)
    }
  }

  async list(place: Place): Promise<ForgottenSpace[]> {
    const engine = await place.findEngine()
    const found = await Promise.all((await this.#listIds(engine)).map((id) => describeContainer(engine, id).catch(() => [])))
    return found.flat()
  }

  async remove(place: Place, id: string): Promise<void> {
    const engine = await place.findEngine()
    if (!(await this.#listIds(engine)).includes(id)) throw unknownSpace()
    await removeContainer(engine, id)
  }

  async #listIds(engine: Engine): Promise<string[]> {
    // Each space was noted before its container was made, so the list of containers comes first.
    const made = await listOwnContainers(engine, this.serverId)
    return made.filter((id) => !this.book.find(id) && !this.book.leftBehind.includes(id))
  }
}
