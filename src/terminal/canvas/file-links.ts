import type { CellPoint } from '../core/terminal-records'
import type { FilePlace } from './file-places'
import { type FileLink, findFileLinks } from './link-finder'
import type { Surface } from './surface'

/** In milliseconds. What the pointer only passes, or what rushes by under it, is not worth a question. */
const rest = 80

type Found = { index: number; file: FilePlace }

/** The files that the output names: only those under the pointer are looked for. */
export class FileLinks {
  /** What may be a file under the pointer, and the one that is. */
  private asked = ''
  private found: Found | null = null
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly surface: Surface) {
    surface.signal.addEventListener('abort', () => this.forget())
  }

  /** The next time there may be other files. */
  forget(): void {
    clearTimeout(this.timer)
    this.asked = ''
  }

  /** What is known by now. When more is known, another frame is drawn. */
  peek(point: CellPoint): FileLink | null {
    const links = this.read(point)
    const folder = this.surface.core.folderAt(point.y)
    const asked = JSON.stringify([folder, links.map(({ place }) => place)])
    if (asked !== this.asked) {
      this.asked = asked
      this.found = null
      clearTimeout(this.timer)
      this.timer = setTimeout(async () => {
        const found = await this.findFirst(links, folder)
        if (!found || asked !== this.asked) return
        this.found = found
        this.surface.requestRender()
      }, rest)
    }
    return (this.found && links[this.found.index]) ?? null
  }

  async find(point: CellPoint): Promise<FilePlace | null> {
    return (await this.findFirst(this.read(point), this.surface.core.folderAt(point.y)))?.file ?? null
  }

  private read(point: CellPoint): FileLink[] {
    const { core, snapshot, options } = this.surface
    return snapshot && options.findFile ? findFileLinks(core, snapshot, point) : []
  }

  private async findFirst(links: FileLink[], folder: string | null): Promise<Found | null> {
    for (const [index, { place }] of links.entries()) {
      const path = await this.surface.options.findFile?.(place.path, folder)
      if (path) return { index, file: { ...place, path } }
    }
    return null
  }
}
