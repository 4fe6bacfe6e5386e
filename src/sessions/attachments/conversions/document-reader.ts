import { type Archive, expandsTooFar, normalizeArchivePath } from './document-archive'
import type { PictureCollector } from './document-pictures'
import { withoutAsides, withoutInnerParagraphs, withUsualPrefixes } from './usual-xml'
import { listTags, readAttribute } from './xml-text'

/** In characters. Converters may stop once they have more. */
export const longestDocumentText = 500_000

/** A part that a thousand slides refer to is read a thousand times. */
const mostBytesRead = 100 * 1024 * 1024

export type DocumentPart = {
  xml: string
  /** The archive path of something that the part names. */
  resolve(target: string | undefined): string | null
  /** The archive path of what the part names by the id of a relationship. */
  related(id: string | undefined): string | null
  relatedByType(ending: string): string | null
}

/** What the converters have of a document. */
export class DocumentReader {
  private bytesRead = 0

  constructor(
    private readonly archive: Archive,
    readonly pictures: PictureCollector,
  ) {}

  paths(pattern: RegExp): string[] {
    return [...this.archive.keys()].filter((path) => pattern.test(path))
  }

  /** A missing part is empty. */
  part(path: string): DocumentPart {
    const folder = path.slice(0, path.lastIndexOf('/') + 1)
    const relationships = new Map(
      listTags(this.text(`${folder}_rels/${path.slice(folder.length)}.rels`), 'Relationship').flatMap((tag) => {
        const [id, target] = [readAttribute(tag, 'Id'), readAttribute(tag, 'Target')]
        return id && target ? [[id, { target, type: readAttribute(tag, 'Type') ?? '' }] as const] : []
      }),
    )
    const resolve = (target: string | undefined) => {
      return target ? normalizeArchivePath(target.startsWith('/') ? target : folder + target) : null
    }
    return {
      xml: withoutInnerParagraphs(withoutAsides(this.text(path))),
      resolve,
      related: (id) => resolve(relationships.get(id ?? '')?.target),
      relatedByType: (ending) => resolve([...relationships.values()].find(({ type }) => type.endsWith(ending))?.target),
    }
  }

  private text(path: string): string {
    const bytes = this.archive.get(path)
    if ((this.bytesRead += bytes?.length ?? 0) > mostBytesRead) throw new Error(expandsTooFar)
    return withUsualPrefixes(new TextDecoder().decode(bytes))
  }
}
