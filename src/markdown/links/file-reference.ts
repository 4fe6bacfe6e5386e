export type FileReference = { path: string; line?: number; column?: number; endLine?: number }

/** "src/app.ts", "src/app.ts:12:5", "src/app.ts:10-12", "src/app.ts#L12C5": a file and a place in it. Null for any other text. */
export function parseFileReference(text: string): FileReference | null {
  const reference = normalizeReference(normalizeReference(text).split(';')[0] ?? '')
  const [, rangePath = '', start, end] = /^(.+?):(\d+)-(\d+)$/.exec(reference) ?? []
  if (start && end) {
    const [line, endLine] = [Number.parseInt(start, 10), Number.parseInt(end, 10)]
    return isFilePath(rangePath) && Number.isFinite(endLine) && endLine >= line ? { path: rangePath, line, endLine } : null
  }
  const [, path = '', line, column] = /^(.+?)#L(\d+)(?:C(\d+))?$/i.exec(reference) ?? /^(.+?):(\d+)(?::(\d+))?$/.exec(reference) ?? []
  if (line && isFilePath(path)) {
    return { path, line: Number.parseInt(line, 10), ...(column ? { column: Number.parseInt(column, 10) } : {}) }
  }
  return isFilePath(reference) ? { path: reference } : null
}

/** Without blanks and quotes around it. */
function normalizeReference(text: string): string {
  return text.trim().replace(/^(["'`])(.*)\1$/, '$2').replace(/^file:\/\/(?:\/(?=[a-z]:[\\/])|(?=\/))/i, '').trim()
}

/** A name with an ending, or a path: what else stands in code ("npm test", "1.2.3", "list[0]") is no file. */
function isFilePath(text: string): boolean {
  if (text.length > 1_000 || /[\s<>|*?"'`(){}[\]=,&$%!#]|:\/\//.test(text) || /^[~-]/.test(text)) return false
  const path = text.replaceAll('\\', '/').replace(/^[a-z]:(?=\/)/i, '')
  // "/undo" is a command.
  if (path.includes(':') || path.includes('//') || /^\/[\w-]+$/.test(text)) return false
  return path.includes('/') ? /[\w.]\/?$/.test(path) && /\w/.test(path) : /^[\w@.+-]*\w\.[a-z][a-z0-9]{0,9}$/i.test(path)
}

/** Paths in listings and messages of programs: only with a folder, because any word with a dot could be a name. */
const pathInCode = /(?<![\w@./\\:-])(?:[a-z]:[\\/]|\.{0,2}\/)?(?:[\w@.+-]+[\\/])+[\w@.+-]*\w\.[a-z]\w{0,9}(?::\d+(?::\d+)?)?(?![\w/\\])/gi

export function findPathsInCode(code: string): { start: number; end: number; raw: string }[] {
  return Array.from(code.matchAll(pathInCode), ({ 0: raw, index }) => ({ start: index, end: index + raw.length, raw }))
}
