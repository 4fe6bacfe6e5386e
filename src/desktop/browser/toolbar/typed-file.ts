import { decodeAddress } from '../../../lib/decode-address'
import { isBinaryFileName } from '../../../lib/file-kinds'
import { getLanguageForPath } from '../../../lib/languages'
import { parseUrl } from '../../../lib/parse-url'
import { isAbsolutePath, normalizePath, resolvePath } from '../../../lib/paths'
import { checkFileReferenceExists } from '../../../markdown/links/file-lookups'

/** The file that somebody has typed in place of an address: by its whole path, or as the folder has it. Null for a page of the web. */
export async function findTypedFile(typed: string, folder: string): Promise<string | null> {
  // Windows copies paths with quotes.
  const text = typed.trim().replace(/^"(.*)"$/, '$1')
  const path = /^file:/i.test(text) ? decodeAddress(parseUrl(text)?.pathname ?? '') : text
  if (isAbsolutePath(path) && !path.startsWith('//')) return normalizePath(path)
  // Only names with the ending of a file are looked up: other addresses need not wait for the server.
  if (path.includes(':') || !(getLanguageForPath(path) || isBinaryFileName(path))) return null
  const file = resolvePath(folder, path)
  return (await checkFileReferenceExists(file, folder)) ? file : null
}
