import { Unzip, UnzipInflate, unzipSync } from 'fflate'
import { pause } from '../../../lib/pause'
import { attachmentExtension } from '../../../lib/prompt/attachment-types'

// Office documents are zip archives, and anybody may have made them: nothing that one says about itself is believed.

const mebibyte = 1024 * 1024
const limits = { file: 20 * mebibyte, entries: 5000, entry: 25 * mebibyte, xml: 8 * mebibyte, total: 100 * mebibyte }
export const expandsTooFar = 'Document expands beyond the 100 MB safety limit'

/** Compressed bytes grow a thousandfold at most, so one step yields some megabytes before it can be stopped. */
const step = 8 * 1024
const longestWithoutPause = 12

export type Archive = ReadonlyMap<string, Uint8Array<ArrayBuffer>>

/** The XML and the pictures of a document, by their paths. Fails when it is too large, unsafe or damaged. */
export async function readDocumentArchive(file: File): Promise<Archive> {
  if (file.size > limits.file) throw new Error('Document exceeds the 20 MB attachment limit')
  const bytes = new Uint8Array(await file.arrayBuffer())
  return extract(bytes, listWantedEntries(bytes))
}

/** Null when the path climbs above the archive's root. */
export function normalizeArchivePath(path: string): string | null {
  const segments: string[] = []
  for (const segment of path.split(/[/\\]/)) {
    if (segment !== '..' && segment !== '.' && segment) segments.push(segment)
    else if (segment === '..' && segments.pop() === undefined) return null
  }
  return segments.join('/')
}

function checkSize(name: string, size: number, total: number): void {
  if (size > limits.entry) throw new Error('Document contains an oversized file')
  if (size > limits.xml && /\.(?:xml|rels)$/i.test(name)) throw new Error('Document contains XML that is too large to process safely')
  if (total > limits.total) throw new Error(expandsTooFar)
}

function listWantedEntries(bytes: Uint8Array): Set<string> {
  const wanted = new Set<string>()
  let [count, total] = [0, 0]
  unzipSync(bytes, {
    filter({ name, originalSize }) {
      if ((count += 1) > limits.entries) throw new Error('Document contains too many files')
      checkSize(name, originalSize, (total += originalSize))
      const path = normalizeArchivePath(name)
      const isUnsafe = !path || path !== name.replace(/\/$/, '') || /^[a-z]:|\p{Cc}/iu.test(name)
      if (isUnsafe) throw new Error('Document contains an unsafe file path')
      if (/^(?:xml|rels|png|jpe?g|gif|webp)$/.test(attachmentExtension(name))) wanted.add(name)
      return false
    },
  })
  return wanted
}

/** Unpacks step by step and counts what really comes out: unpacking at once would trust the declared sizes. */
async function extract(bytes: Uint8Array, wanted: Set<string>): Promise<Archive> {
  const archive = new Map<string, Uint8Array<ArrayBuffer>>()
  let total = 0
  const unzip = new Unzip((entry) => {
    if (!wanted.delete(entry.name)) return
    const chunks: Uint8Array[] = []
    let size = 0
    entry.ondata = (error, chunk, isLast) => {
      if (error) throw error
      checkSize(entry.name, (size += chunk.length), (total += chunk.length))
      chunks.push(chunk)
      if (isLast) archive.set(entry.name, join(chunks, size))
    }
    entry.start()
  })
  unzip.register(UnzipInflate)

  let lastPause = performance.now()
  for (let offset = 0; offset < bytes.length; offset += step) {
    unzip.push(bytes.subarray(offset, offset + step), offset + step >= bytes.length)
    if (performance.now() - lastPause < longestWithoutPause) continue
    await pause(0)
    lastPause = performance.now()
  }
  return archive
}

function join(chunks: readonly Uint8Array[], size: number): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(size)
  chunks.reduce((offset, chunk) => (whole.set(chunk, offset), offset + chunk.length), 0)
  return whole
}
