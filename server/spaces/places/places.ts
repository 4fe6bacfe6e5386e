import type { SpacePlace, SpacePlaceId } from '../../../src/contract/spaces'
import { readContainerState } from '../containers'
import { Engine, type EngineProgram } from '../engine/engine'
import type { SpaceBook } from '../space-book'
import { SpaceError } from '../space-error'
import { PlaceImage } from './place-image'
import { findRemedy } from './remedy'

/** Where spaces run: the container engine of this machine, or that of another one. */
export class Place {
  readonly image: PlaceImage
  readonly #engines = new Map<EngineProgram | null, Promise<Engine>>()

  constructor(
    /** Null: this one. */
    readonly machine: string | null,
    image: string,
    book: SpaceBook,
  ) {
    this.image = new PlaceImage(this, image, book)
  }

  get id(): SpacePlaceId {
    return placeIdOf(this.machine)
  }

  /** Looked for again after a failure: somebody may have started it. `program`: the one that made a space, as no other knows of it. */
  findEngine(program: EngineProgram | null = null): Promise<Engine> {
    const known = this.#engines.get(program)
    if (known) return known
    const search = Engine.find(this.machine, program ? [program] : undefined)
    this.#engines.set(program, search)
    search.catch(() => this.#engines.delete(program))
    return search
  }

  async describe(): Promise<SpacePlace> {
    const { id, machine } = this
    const place = { id, machine, hostIsolation: true }
    try {
      // The engine may have ended since, or another one may have come.
      this.#engines.delete(null)
      const engine = await this.findEngine()
      return { ...place, available: true, version: engine.version, setup: { remedy: null, memoryBytes: await engine.readMemory() } }
    } catch (error) {
      if (!(error instanceof SpaceError)) throw error
      const remedy = machine === null ? findRemedy() : null
      return {
        ...place,
        available: false,
        version: '',
        setup: { remedy, memoryBytes: null },
        code: error.code,
        message: error.message,
        ...error.details,
      }
    }
  }
}

export const placeIdOf = (machine: string | null): SpacePlaceId => (machine === null ? 'docker' : 'machine')

export class Places {
  readonly #places = new Map<string | null, Place>()

  constructor(
    private readonly image: string,
    private readonly book: SpaceBook,
  ) {}

  of(machine: string | null): Place {
    const place = this.#places.get(machine) ?? new Place(machine, this.image, this.book)
    this.#places.set(machine, place)
    return place
  }

  /** Where new spaces can be made. */
  list(): Place[] {
    const { machine } = this.book.settings
    return machine === null ? [this.of(null)] : [this.of(null), this.of(machine)]
  }

  require(id: string): Place {
    const place = this.list().find((one) => one.id === id)
    if (!place) throw new SpaceError('place_not_found', 'There is no such place for spaces.')
    return place
  }

  /** The engine that has the container of this space. */
  engineOf(id: string): Promise<Engine> {
    const { machine, engine } = this.book.require(id)
    return this.of(machine).findEngine(engine)
  }

  /** Of its container. Rejects when its engine can't tell. */
  async readState(id: string): ReturnType<typeof readContainerState> {
    return readContainerState(await this.engineOf(id), id)
  }
}
