import { normalizePath } from '../../src/lib/paths'
import { readProjects } from '../projects/known-projects'
import { readContainerState } from './containers'
import { isStranded } from './describe-space'
import type { Place } from './places/places'
import type { RunningSpace } from './running-space'
import { describeFailure } from './space-error'
import type { SpaceKeeper } from './space-keeper'

const hour = 60 * 60_000
const idleCheck = hour / 12
/** In milliseconds. */
const lostCheck = 15_000

/** What is done for spaces although nobody asks: it stops those that nobody uses, starts lost ones again, and tidies up after a crash. */
export class SpaceUpkeep {
  /** Places in which nobody could look yet for what an earlier server has left. */
  readonly #untidy = new Set<Place>()
  readonly #timers = [
    setInterval(() => void this.#stopIdle(), idleCheck).unref(),
    // What went on there when the project was closed may have ended.
    setInterval(() => void this.#stopOfClosedProjects(), idleCheck).unref(),
    setInterval(() => void this.#tidyUpLater(), idleCheck).unref(),
    setInterval(() => void this.#lookForLost(), lostCheck).unref(),
  ]
  #isLooking = false

  constructor(private readonly keeper: SpaceKeeper) {
    const { book, needs, places, running } = keeper
    running.onGateLost = (id, space) => void this.#lookAfterLostGate(id, space)
    needs.settings.onChange((keys) => keys.has('projects') && void this.#stopOfClosedProjects())
    if (book.settings.isEnabled) for (const place of places.list()) void this.tidyUp(place)
  }

  close(): void {
    this.#timers.forEach(clearInterval)
  }

  // ---- after a crash

  /** Stops what an earlier server has left running in this place. */
  async tidyUp(place: Place): Promise<void> {
    const { book, forgotten, needs, places, running, inTurn } = this.keeper
    this.#untidy.delete(place)
    try {
      await forgotten.tidyUp(await place.findEngine())
      const spaces = book.spaces.filter(({ machine }) => machine === place.machine)
      await Promise.all(
        spaces.map(({ id }) =>
          inTurn(id, async () => {
            // A start may have come first.
            if (running.find(id) || book.find(id)?.state !== 'exited') return
            const engine = await places.engineOf(id)
            const state = await readContainerState(engine, id)
            if (state === 'running') await running.stopContainer(engine, id)
            if (state === null) await book.changeAndTell(id, { state: 'missing' })
          }),
        ),
      )
      this.#untidy.delete(place)
    } catch (error) {
      if (this.#untidy.has(place)) return
      this.#untidy.add(place)
      needs.log.warn('spaces', 'Spaces that an earlier server has left could not be looked at', error)
    }
  }

  async #tidyUpLater(): Promise<void> {
    const { book, isEnabled, places } = this.keeper
    if (!isEnabled) return
    await Promise.all(
      places
        .list()
        .filter((place) => this.#untidy.has(place) || book.leftBehind.length > 0)
        .map((place) => this.tidyUp(place)),
    )
  }

  // ---- out of reach

  /** Most often the whole container has ended, without a word to this server, or nobody can tell. */
  async #lookAfterLostGate(id: string, space: RunningSpace): Promise<void> {
    const { book, places, running, inTurn } = this.keeper
    await inTurn(id, async () => {
      if (running.find(id) !== space) return
      const found = await places.readState(id).catch((error: Error) => error)
      // On another machine, programs that have lost this server go on for a while, in the way of new ones.
      const isInPlace = found === 'running' && book.require(id).machine === null
      if (!isInPlace) await running.close(id)
      if (isInPlace) await book.changeAndTell(id, {})
      else if (found === 'running') await book.changeAndTell(id, { state: 'unreachable', failure: null })
      else if (found instanceof Error)
        await book.changeAndTell(id, { state: 'unreachable', failure: describeFailure(found, 'place_unavailable') })
      else await book.changeAndTell(id, { state: found ?? 'missing' })
    })
    void this.#lookForLost()
  }

  /** Starts spaces again whose engine has come back. Their agents have ended meanwhile, as they do without this server. */
  async #lookForLost(): Promise<void> {
    if (this.#isLooking) return
    this.#isLooking = true
    const { book, needs, places } = this.keeper
    const lost = book.spaces.filter((space) => space.state === 'unreachable' && !isStranded(space, book.settings))
    await Promise.all(
      lost.map(async ({ id }) => {
        const isBack = await places.readState(id).then(
          () => true,
          () => false,
        )
        if (isBack)
          await this.keeper
            .startLost(id)
            .catch((error: unknown) => needs.log.warn('spaces', 'A space that was out of reach could not be started', error))
      }),
    )
    this.#isLooking = false
  }

  // ---- not in use

  async #stopIdle(): Promise<void> {
    const { activity, book, needs, running } = this.keeper
    const { enabled, hours } = book.settings.idleStop
    if (!enabled) return
    for (const id of running.ids()) {
      if (Date.now() - running.heardAt(id) < hours * hour || !(await activity.isIdle(id))) continue
      await this.keeper.stop(id).catch((error: unknown) => needs.log.warn('spaces', 'An idle space could not be stopped', error))
    }
  }

  /** Nobody sees them any more. Where something goes on, that comes first; typed keys are kept for another start. */
  async #stopOfClosedProjects(): Promise<void> {
    const { activity, book, needs, running } = this.keeper
    const projects = readProjects(needs.settings).map(({ path }) => normalizePath(path))
    for (const id of running.ids()) {
      const { state, projectDirectory } = book.require(id)
      if (state !== 'running' || projects.includes(normalizePath(projectDirectory)) || !(await activity.isIdle(id))) continue
      await this.keeper
        .halt(id)
        .catch((error: unknown) => needs.log.warn('spaces', 'A space of a closed project could not be stopped', error))
    }
  }
}
