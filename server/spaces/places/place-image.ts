/*
 * Looks after the container image of one place, which may be this machine or another one: it
 * fetches the image, measures what image and spaces take, and removes it. One book holds the
 * spaces and notes of several places, so each look into it is narrowed to the machine of this
 * place. The engine is asked of the place whenever it is needed, except in provide, whose caller
 * brings one. A running pull and the last failure live in memory, for readDisk to report.
 */
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { PlaceDisk, SpaceFailure } from '../../../src/contract/spaces'
import { containerOf } from '../containers'
import type { Engine } from '../engine/engine'
import type { SpaceBook, SpaceRecord } from '../space-book'
import { describeFailure, SpaceError } from '../space-error'

/** In milliseconds. */
const longestPull = 60 * 60_000
const longestCount = 2 * 60_000

/**
 * `machine` is null for the machine that this server runs on.
 */
type Owner = { machine: string | null; findEngine(program?: SpaceRecord['engine']): Promise<Engine> }

/** The image that the spaces of a place are made from, and what they take of its disk. */
export class PlaceImage {
  #pull: Promise<void> | null = null
  #failure: SpaceFailure | null = null

  constructor(
    private readonly place: Owner,
    private readonly image: string,
    private readonly book: SpaceBook,
  ) {}

  /** Resolves as soon as it is being fetched. */
  async begin(): Promise<void> {
    // Only a failure to find the engine reaches the caller. That of a pull is swallowed here, but
    // #fetch has kept it for readDisk.
    void this.provide(await this.place.findEngine()).catch(() => {})
  }

  /** Fetched once, however many ask for it. */
  provide(engine: Engine): Promise<void> {
    // The assignment happens before anything is awaited, so two calls in a row cannot start two
    // pulls.
    return (this.#pull ??= this.#fetch(engine).finally(() => (this.#pull = null)))
  }

  async #fetch(engine: Engine): Promise<void> {
    this.#failure = null
    // Returns without a note in the book: what was there before does not count as fetched, and
    // #isFree stays false for it.
    if ((await engine.try(['image', 'inspect', this.image])).isFine) return
    try {
      await engine.run(['pull', this.image], { longest: longestPull })
      await this.book.noteImage(this.#note, true)
    } catch (error) {
      // Kept for readDisk and thrown on as well, since those who wait in provide must learn of it.
      this.#failure = describeFailure(error, 'image_failed')
      throw error
    }
  }

  /** By which the book knows what was fetched. */
  get #note(): string {
    const { machine } = this.place
    // The same image can be fetched on several machines. For img:1 the note is "img:1" here and
    // "box img:1" on a machine called box, so removing one leaves the other noted.
    return machine === null ? this.image : `${machine} ${this.image}`
  }

  get #spaces(): SpaceRecord[] {
    return this.book.spaces.filter(({ machine }) => machine === this.place.machine)
  }

  /**
   * Both remove and the `freesImage` of readDisk go by this, so what is offered is also what is
   * allowed.
   */
  get #isFree(): boolean {
    return this.#spaces.length === 0 && this.book.fetchedImages.includes(this.#note)
  }

  /** `dataFolder`: what this server keeps of its spaces, on its own disk. */
  async readDisk(dataFolder: string): Promise<PlaceDisk> {
    const engine = await this.place.findEngine()
    const { output } = await engine.try(['image', 'inspect', '--format', '{{.Size}}', this.image])
    // Output without a number, as for an image that is not there, gives null.
    const imageBytes = Number(output.trim()) || null
    const sizes = await Promise.all(this.#spaces.map((space) => this.#measure(space)))
    // The data folder lies on this server's disk, so it is the start of the sum only for the local
    // place. For another machine the sum starts at 0 and holds the containers alone.
    return {
      imageBytes,
      imagePulling: imageBytes === null && this.#pull !== null,
      imageFailure: this.#failure,
      spacesBytes: sizes.reduce((sum, size) => sum + size, this.place.machine === null ? await measureFolder(dataFolder) : 0),
      freesImage: imageBytes !== null && this.#isFree,
    }
  }

  /**
   * Asks the engine that the space's own record names, which need not be the one that the place
   * would choose now. If it cannot be found, or prints no number, the space counts as 0.
   */
  async #measure({ id, engine }: SpaceRecord): Promise<number> {
    const args = ['container', 'inspect', '--size', '--format', '{{.SizeRw}}', containerOf(id)]
    const found = await this.place.findEngine(engine).then(
      (maker) => maker.try(args, { longest: longestCount }),
      () => null,
    )
    return Number(found?.output.trim()) || 0
  }

  /** Only an image that came for spaces, and that nobody uses. */
  async remove(): Promise<void> {
    if (!this.#isFree) throw new SpaceError('space_busy', 'The image is still needed.')
    await (await this.place.findEngine()).run(['rmi', this.image])
    // Reached only after the engine has removed the image; a failure before leaves the note in
    // place for another try.
    await this.book.noteImage(this.#note, false)
  }
}

async function measureFolder(folder: string): Promise<number> {
  // A folder that cannot be read counts as empty.
  const entries = await readdir(folder, { recursive: true }).catch(() => [])
  let sum = 0
  // Links and folders add nothing themselves, only plain files do.
  for (const name of entries)
    sum += await lstat(join(folder, name)).then(
      (stats) => (stats.isFile() ? stats.size : 0),
      () => 0,
    )
  return sum
}
