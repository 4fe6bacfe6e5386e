import { decodeAddress } from '../../lib/decode-address'

export type FileReference = { path: string; line?: number; column?: number; endLine?: number; heading?: string }

/** "src/app.ts", "src/app.ts:12:5", "src/app.ts:10-12", "src/app.ts#L12C5": a file and a place in it. Null for any other text. */
export function parseFileReference(text: string): FileReference | null {
  const reference = splitPlace(normalizeReference(normalizeReference(text).split(';')[0] ?? ''))
  return reference && isFilePath(reference.path) ? reference : null
}

/** The file that a link leads to. Null when it leads to a page, to another application or to another part of the text. */
export function parseFileAddress(address: string): FileReference | null {
  if (/^(?:[a-z][a-z\d+.-]*:|#)|\?/i.test(address)) return null
  // "#L3" is a line of the file. Any other "#" is a heading in it.
  const [, place = '', heading] = /^(?:\.\/)?(.*?)(?:#(?!L\d)(.*))?$/is.exec(address) ?? []
  const reference = splitPlace(decodeAddress(place))
  // "//host/x" is another computer.
  return reference?.path && !/^[\\/]{2}/.test(reference.path) ? { ...reference, ...(heading && { heading }) } : null
}

/** Null for lines that end before they begin. */
export function splitPlace(text: string): FileReference | null {
  const [, path = text, ...place] = /^(.+?)(?::|#L)(\d+)(?:[:C](\d+))?(?:-L?(\d+)(?:C\d+)?)?$/i.exec(text) ?? []
  const [line, column, endLine] = place.map((digits) => (digits ? Number.parseInt(digits, 10) : undefined))
  return line && endLine && endLine < line ? null : { path, line, column, endLine }
}

/** Without blanks and quotes around it. */
function normalizeReference(text: string): string {
  return text
    .trim()
    .replace(/^(["'`])(.*)\1$/, '$2')
    .replace(/^file:\/\/(?:\/(?=[a-z]:[\\/])|(?=\/))/i, '')
    .trim()
}

/**
 * A name with an ending, one that is known without (".env", "Makefile"), or a path: what else stands in code ("npm test", "1.2.3",
 * "list[0]") is no file.
 */
function isFilePath(text: string): boolean {
  if (text.length > 1_000 || /[^\S ]| {2}|[<>|*?"'`{}=,&%!#]|:\/\//.test(text) || /^[~-]/.test(text)) return false
  // Commands have blanks, too, but no ending.
  if (text.includes(' ') && !/\.[a-z][a-z\d]{0,9}$/i.test(text)) return false
  const path = text.replaceAll('\\', '/').replace(/^[a-z]:(?=\/)/i, '')
  // "/undo" is a command.
  if (path.includes(':') || path.includes('//') || /^\/[\w-]+$/.test(text)) return false
  return path.includes('/') ? endOfPath.test(path) && anyLetter.test(path) : fileName.test(path)
}

/** Of any script. */
const letters = String.raw`\p{L}\p{M}\p{N}_`
const endOfPath = new RegExp(String.raw`[${letters}.]\/?$`, 'u')
const anyLetter = new RegExp(`[${letters}]`, 'u')
const fileName = new RegExp(
  String.raw`^(?:(?:\[[${letters}.]+\]|\$?(?:[${letters}@.+-]+ )*[${letters}@.+-]*[${letters}])\.[A-Za-z][A-Za-z0-9]{0,9}|\.[a-z][\w.-]*|[A-Z]\w*file|README|LICENSE|CODEOWNERS)$`,
  'u',
)

/**
 * Of a folder or file: frameworks also name them "[id]", "(auth)" and "$user". A search that may go on without an end takes seconds in
 * 20,000 characters without a blank.
 */
const nameInCode = String.raw`(?:[${letters}@.+$-]|\[[${letters}.]{1,255}\]|\([${letters}.]{1,255}\)){1,255}`

/** Paths in listings and messages of programs: only with a folder, because any word with a dot could be a name. */
const pathInCode = new RegExp(
  String.raw`(?<![${letters}@./\\:-])(?:[a-z]:[\\/]|\.{0,2}\/)?(?:${nameInCode}[\\/]){1,50}${nameInCode}(?<=[${letters}\])])\.[a-z]\w{0,9}(?::\d+(?::\d+)?)?(?![\w/\\])`,
  'giu',
)

export function findPathsInCode(code: string): { start: number; end: number; raw: string }[] {
  return Array.from(code.matchAll(pathInCode), ({ 0: raw, index }) => ({ start: index, end: index + raw.length, raw }))
}
