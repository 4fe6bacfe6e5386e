import { attachmentExtension } from '../../../lib/prompt/attachment-types'
import { type Archive, normalizeArchivePath } from './document-archive'

const mebibyte = 1024 * 1024
const limits = { count: 50, size: 20 * mebibyte, total: 40 * mebibyte }

const jpeg = { type: 'image/jpeg', extension: 'jpg', signature: /^ffd8ff/ }
/** Signatures are the first bytes in hexadecimal. */
const pictureKinds = new Map(
  Object.entries({
    png: { type: 'image/png', extension: 'png', signature: /^89504e470d0a1a0a/ },
    jpg: jpeg,
    jpeg,
    gif: { type: 'image/gif', extension: 'gif', signature: /^474946383[79]61/ },
    webp: { type: 'image/webp', extension: 'webp', signature: /^52494646.{8}57454250/ },
  }),
)

/** Takes the pictures out of one document, each once and under a name of its own. */
export class PictureCollector {
  readonly files: File[] = []
  private readonly namesByPath = new Map<string, string>()
  private readonly reserved: Set<string>
  private readonly base: string
  private counter = 0
  private total = 0

  constructor(
    private readonly archive: Archive,
    documentName: string,
    takenNames: readonly string[],
  ) {
    this.reserved = new Set(takenNames.map((name) => name.toLowerCase()))
    const name = documentName.split(/[/\\]/).at(-1) ?? ''
    this.base = name.replace(/(?<=.)\.[^.]*$/, '').replace(/[^\w.-]+/g, '-') || 'document'
  }

  /** What stands in the text for a picture: its name in brackets, or why it is left out. */
  cite(target: string | null | undefined): string {
    if (!target) return '[Embedded image reference could not be resolved]'
    const path = normalizeArchivePath(target)
    if (!path) return '[Unsafe embedded image path omitted]'
    const known = this.namesByPath.get(path)
    if (known) return `[${known}]`

    const shown = path
      .slice(path.lastIndexOf('/') + 1)
      .slice(0, 200)
      .replace(/[[\]\p{Cc}]/gu, '_')
    const [bytes, kind] = [this.archive.get(path), pictureKinds.get(attachmentExtension(path))]
    if (!bytes || !kind) return `[Unsupported embedded image omitted: ${shown}]`
    const start = Array.from(bytes.subarray(0, 12), (byte) => byte.toString(16).padStart(2, '0')).join('')
    if (!kind.signature.test(start)) return `[Invalid embedded image omitted: ${shown}]`
    if (this.files.length >= limits.count || bytes.length > limits.size || this.total + bytes.length > limits.total) {
      return `[Embedded image omitted by attachment limits: ${shown}]`
    }

    let name: string
    do name = `${this.base}-image-${(this.counter += 1)}.${kind.extension}`
    while (this.reserved.has(name.toLowerCase()))
    this.namesByPath.set(path, name)
    this.files.push(new File([bytes], name, { type: kind.type }))
    this.total += bytes.length
    return `[${name}]`
  }
}
