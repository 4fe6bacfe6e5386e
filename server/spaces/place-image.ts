/*
 * Fetches the container image for spaces, reports the disk space that image and spaces take, and
 * removes the image again. The book remembers whether the image was fetched here, and that note
 * decides later whether it may be removed. A running pull and the last failure are kept in memory
 * only, where readDisk finds them.
 */
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { PlaceDisk, SpaceFailure } from '../../src/contract/spaces'
import { containerOf } from './containers'
import type { Engine } from './engine/engine'
import type { SpaceBook } from './space-book'
import { describeFailure, SpaceError } from './space-error'

/** In milliseconds. */
const longestPull = 60 * 60_000
const longestCount = 2 * 60_000

/** The image that spaces are made from, and what they take of the disk. */
export class PlaceImage {
  /**
   * Set only while a fetch is running.
   */
  #pull: Promise<void> | null = null
  /**
   * Stays until the next fetch begins, so that readDisk can still report it.
   */
  #failure: SpaceFailure | null = null

  constructor(
    private readonly image: string,
    private readonly book: SpaceBook,
  ) {}

  /** Fetched once, however many ask for it. */
  provide(engine: Engine): Promise<void> {
    // Callers during a fetch share its promise, and its failure too. Clearing it at the end lets a
    // later call look again, or retry after a failure.
    return (this.#pull ??= this.#fetch(engine).finally(() => (this.#pull = null)))
  }

  async #fetch(engine: Engine): Promise<void> {
    this.#failure = null
    // An image that was there already is not noted in the book, so it is never offered for
    // removal.
    if ((await engine.try(['image', 'inspect', this.image])).isFine) return
    try {
      await engine.run(['pull', this.image], { longest: longestPull })
      await this.book.noteImage(this.image, true)
    } catch (error) {
      this.#failure = describeFailure(error, 'image_failed')
      throw error
    }
  }

  async readDisk(engine: Engine, dataFolder: string): Promise<PlaceDisk> {
    const { output } = await engine.try(['image', 'inspect', '--format', '{{.Size}}', this.image])
    // When there is no image the output holds no number, and NaN becomes null.
    const imageBytes = Number(output.trim()) || null
    const inContainers = await Promise.all(this.book.spaces.map(async ({ id }) => {
      const size = await engine.try(['container', 'inspect', '--size', '--format', '{{.SizeRw}}', containerOf(id)], { longest: longestCount })
      // A container that cannot be measured counts as 0 and does not spoil the sum.
      return Number(size.output.trim()) || 0
    }))
    return {
      imageBytes,
      imagePulling: imageBytes === null && this.#pull !== null,
      imageFailure: this.#failure,
      spacesBytes: inContainers.reduce((sum, size) => sum + size, 0) + (await measureFolder(dataFolder)),
      freesImage: imageBytes !== null && this.book.spaces.length === 0 && this.book.fetchedImages.includes(this.image),
    }
  }

  /** Only an image that came for spaces, and that nobody uses. */
  async remove(engine: Engine): Promise<void> {
    if (this.book.spaces.length > 0 || !this.book.fetchedImages.includes(this.image)) {
      throw new SpaceError('space_busy', 'The image is still needed.')
    }
    // The note goes last: if the engine refuses, it stays, and the removal can be tried again.
    await engine.run(['rmi', this.image])
    await this.book.noteImage(this.image, false)
  }
}

async function measureFolder(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true }).catch(() => [])
  let sum = 0
  // lstat does not follow links, so nothing outside of the folder is counted. A file that vanishes
  // meanwhile adds 0.
  for (const name of entries) sum += await lstat(join(folder, name)).then((stats) => (stats.isFile() ? stats.size : 0), () => 0)
  return sum
}
