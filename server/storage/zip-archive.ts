import { promisify } from 'node:util'
import { inflateRaw } from 'node:zlib'

// An archive says of itself how large its files are, and where each of them lies. Somebody who means harm writes down small sizes, or one
// place for thousands of files: nothing here grows beyond what was said, and all files together are no larger than the archive.

const inflate = promisify(inflateRaw)
const [endMark, entryMark, fileMark] = [0x06054b50, 0x02014b50, 0x04034b50]
const endLength = 22
const longestComment = 0xffff

/** By their paths, as written there. */
export type ArchiveFiles = Map<string, Uint8Array>

/** `isWanted`: called for every file, before anything is unpacked. Fails when the archive is damaged or lies. */
export async function readZipArchive(bytes: Uint8Array, isWanted: (path: string, size: number) => boolean): Promise<ArchiveFiles> {
  const archive = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const files: ArchiveFiles = new Map()
  let left = archive.length
  for (const { path, size, packedSize, method, start } of listEntries(archive)) {
    if (path.endsWith('/') || !isWanted(path, size)) continue
    const begin = start + 30 + archive.readUInt16LE(start + 26) + archive.readUInt16LE(start + 28)
    const packed = archive.subarray(begin, begin + packedSize)
    left -= packedSize
    if (archive.readUInt32LE(start) !== fileMark || packed.length !== packedSize || left < 0 || files.has(path)) throw damaged()
    // Fails as soon as there is more than was said.
    const content = method === 0 ? Buffer.from(packed) : method === 8 ? await inflate(packed, { maxOutputLength: size || 1 }) : null
    if (content?.length !== size) throw damaged()
    files.set(path, content)
  }
  return files
}

function* listEntries(archive: Buffer) {
  const end = findEnd(archive)
  let at = archive.readUInt32LE(end + 16)
  for (let count = archive.readUInt16LE(end + 10); count > 0; count--) {
    if (archive.readUInt32LE(at) !== entryMark) throw damaged()
    const isEncrypted = (archive.readUInt16LE(at + 8) & 1) !== 0
    if (isEncrypted) throw new Error('This archive has a password.')
    const pathEnd = at + 46 + archive.readUInt16LE(at + 28)
    yield {
      path: archive.toString('utf8', at + 46, pathEnd),
      method: archive.readUInt16LE(at + 10),
      packedSize: archive.readUInt32LE(at + 20),
      size: archive.readUInt32LE(at + 24),
      start: archive.readUInt32LE(at + 42),
    }
    at = pathEnd + archive.readUInt16LE(at + 30) + archive.readUInt16LE(at + 32)
  }
}

/** Only a comment may follow. */
function findEnd(archive: Buffer): number {
  for (let at = archive.length - endLength; at >= Math.max(0, archive.length - endLength - longestComment); at--) {
    if (archive.readUInt32LE(at) === endMark) return at
  }
  throw damaged()
}

function damaged(): Error {
  return new Error('This is no archive, or it is damaged.')
}
