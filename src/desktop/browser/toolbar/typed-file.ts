import { decodeAddress } from '../../../lib/decode-address'
import { isBinaryFileName } from '../../../lib/file-kinds'
import { getLanguageForPath } from '../../../lib/languages'
import { pause } from '../../../lib/pause'
import { parseUrl } from '../../../lib/parse-url'
import { isAbsolutePath, normalizePath, resolvePath } from '../../../lib/paths'
import { checkFileReferenceExists } from '../../../markdown/links/file-lookups'
import { type FileReference, splitPlace } from '../../../markdown/links/file-reference'

/** In milliseconds. Many pages of the web have an address like a file, and must not wait long for the server. */
const longestQuestion = 1_500

/**
 * The file that somebody has typed in place of an address: by its whole path, or as the folder has it, perhaps with a line. Null for a
 * page of the web.
 */
export async function findTypedFile(typed: string, folder: string): Promise<FileReference | null> {
  // Windows copies paths with quotes.
  const text = typed.trim().replace(/^"(.*)"$/, '$1')
  const reference = splitPlace(/^file:/i.test(text) ? decodeAddress(parseUrl(text)?.pathname ?? '') : text)
  if (!reference) return null
  const { path } = reference
  if (isAbsolutePath(path) && !path.startsWith('//')) return { ...reference, path: normalizePath(path) }
  if (path.includes(':') || !(getLanguageForPath(path) || isBinaryFileName(path))) return null
  const file = resolvePath(folder, path)
  return (await Promise.race([checkFileReferenceExists(file, folder), pause(longestQuestion)])) ? { ...reference, path: file } : null
}
