import { embeddedPackage } from '../../contract/extension-policy'

/** Asks the server for a file of the package, by its path there. */
export type LoadFile = (path: string) => Promise<Response>
export type PackageFile = { type: string; bytes: Uint8Array<ArrayBuffer> }

const mostBytes = 32 * 1024 * 1024
const mostFiles = 1_000
const mostEmbedded = 64 * 1024 * 1024

/** The files that one page needs, each of them once. */
export class PackageReader {
  readonly #files = new Map<string, Promise<PackageFile | null>>()
  #bytes = 0
  #embedded = 0

  constructor(private readonly load: LoadFile) {}

  /** Null: there is none, as happens to pictures that nobody misses. */
  read(address: string): Promise<PackageFile | null> {
    const known = this.#files.get(address)
    if (known) return known
    if (this.#files.size >= mostFiles) throw new Error('Extension document has too many resources')
    const file = this.#fetch(address)
    this.#files.set(address, file)
    return file
  }

  async #fetch(address: string): Promise<PackageFile | null> {
    if (!isInPackage(address)) throw new Error('Extension resource is outside its package')
    const response = await this.load(address.slice(embeddedPackage.length))
    if (response.status === 404) return null
    if (!response.ok) throw new Error(`Could not load extension resource (HTTP ${response.status})`)
    const bytes = new Uint8Array(await response.arrayBuffer())
    this.#bytes += bytes.length
    if (this.#bytes > mostBytes) throw new Error('Extension document exceeds the resource size limit')
    return { type: response.headers.get('content-type')?.split(';')[0]!.trim() || 'application/octet-stream', bytes }
  }

  /** The file as a part of the document. */
  embed({ type, bytes }: PackageFile): string {
    return this.count(`data:${type};base64,${encodeBase64(bytes)}`)
  }

  count(embedded: string): string {
    this.#embedded += embedded.length
    if (this.#embedded > mostEmbedded) throw new Error('Extension document exceeds the embedded size limit')
    return embedded
  }
}

export function isInPackage(address: string): boolean {
  return address.startsWith(embeddedPackage)
}

export function textOf({ bytes }: PackageFile): string {
  return new TextDecoder().decode(bytes)
}

export function encodeText(type: string, text: string): PackageFile {
  return { type: `${type};charset=utf-8`, bytes: new TextEncoder().encode(text) }
}

function encodeBase64(bytes: Uint8Array): string {
  let text = ''
  for (let start = 0; start < bytes.length; start += 0x8000) text += String.fromCharCode(...bytes.subarray(start, start + 0x8000))
  return btoa(text)
}
