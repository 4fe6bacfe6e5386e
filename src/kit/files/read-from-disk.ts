import type { FileVersion } from '../../contract/files'
import { looksBinaryText } from '../../lib/file-kinds'
import { pause } from '../../lib/pause'
import { type FileAccessOptions, FileSystemError } from '../../runtime/files/files-api'
import { bytesFormOf } from './file-forms'
import { getFilesApi } from './files-api'
import { isSameVersion } from './merge-draft'
import { readText, type TextForm } from './text-form'

export type FileOnDisk = { version?: FileVersion } & ({ kind: 'bytes' } | { kind: 'text'; text: string; form: TextForm; isUtf8: boolean })

/** In milliseconds. */
const writingPause = 100
const mostPauses = 5

/**
 * Many programs empty a file before they write into it: what is shorter than it was (`formerLength`, in characters) is read again
 * until nobody writes any more, or half a text would be taken for all of it.
 */
export async function readFromDisk(path: string, access: FileAccessOptions, formerLength = 0): Promise<FileOnDisk> {
  const { readFile, statFile } = getFilesApi() ?? {}
  if (!readFile || !statFile) throw new Error()
  const readVersion = async () => {
    const { isFile, size, mtimeMs = 0 } = await statFile(path, access)
    if (!isFile) throw new FileSystemError('', 'is-directory')
    return { size, mtimeMs }
  }
  if (bytesFormOf(path)) return { kind: 'bytes', version: await readVersion() }
  for (let pauses = 0; ; pauses += 1) {
    const { content, isUtf8, version } = await readFile(path, access)
    const isWhole = content.length >= formerLength || pauses === mostPauses || !version
    if (isWhole || isSameVersion(version, await pause(writingPause).then(readVersion))) {
      return looksBinaryText(content) ? { kind: 'bytes', version } : { kind: 'text', ...readText(content), isUtf8, version }
    }
  }
}
