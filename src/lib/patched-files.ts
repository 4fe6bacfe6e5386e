import { splitPatches } from './split-patches'

/** What a diff says of one file. */
export type PatchedFile = {
  path: string
  /** The file's former path, where it has another one now. */
  from?: string
  /** As git calls it: "A", "D", "R" or "M". */
  change: string
  insertions: number
  deletions: number
  patch: string
  /** Its host has told of the change, but not which lines it has. */
  isLeftOut?: true
}

/** Stands in the place of lines that a host keeps to itself. Agents read it, too. */
export const leftOutMark = 'changed lines: left out by the host, as there are too many'

/** The files of a diff in git's form that comes without a list of them, such as that of a pull request. */
export function listPatchedFiles(diff: string): PatchedFile[] {
  return splitPatches(diff).flatMap((parts) => {
    const [first, ...others] = parts.flatMap((part) => readPart(part) ?? [])
    if (!first) return []
    const file = others.reduce(
      (sum, part) => ({ ...sum, insertions: sum.insertions + part.insertions, deletions: sum.deletions + part.deletions }),
      first,
    )
    return { ...file, ...(others.length > 0 && { change: 'T' }), patch: parts.join('') }
  })
}

/** Only a line feed ends a line: others that a file holds could begin a file of their own here, and hide what follows. */
function readPart(patch: string): PatchedFile | null {
  const begin = patch.indexOf('\n@@ ') + 1
  const head = (begin > 0 ? patch.slice(0, begin) : patch).split('\n')
  const lines = begin > 0 ? patch.slice(begin).split('\n') : []
  const after = (...beginnings: string[]) => {
    const beginning = beginnings.find((words) => head.some((line) => line.startsWith(words)))
    return beginning && readPath(head.find((line) => line.startsWith(beginning))?.slice(beginning.length))
  }
  const from = after('rename from ', 'copy from ')
  const path = after('rename to ', 'copy to ') || withoutSide(after('+++ ')) || withoutSide(after('--- ')) || readOnlyPath(head[0])
  if (!path) return null
  const says = (words: string) => head.some((line) => line.startsWith(words))
  const count = (sign: string) => lines.filter((line) => line.startsWith(sign)).length
  return {
    path,
    ...(from && { from }),
    change: from ? 'R' : says('new file mode') ? 'A' : says('deleted file mode') ? 'D' : 'M',
    insertions: count('+'),
    deletions: count('-'),
    patch,
    ...(head.includes(leftOutMark) && { isLeftOut: true }),
  }
}

const withoutSide = (path: string | null | undefined) => (!path || path === '/dev/null' ? null : path.replace(/^[ab]\//, ''))

const begins = 'diff --git '

/** Of a file without lines only the first line tells the path, twice: "a/lamp.png b/lamp.png". */
function readOnlyPath(header = ''): string | null {
  const names = header.startsWith(begins) ? header.slice(begins.length) : ''
  return withoutSide(readPath(names.slice(0, (names.length - 1) / 2)))
}

/** Git writes unusual paths in quotes, their letters as bytes: "a/\303\244". */
function readPath(text: string | undefined): string | null {
  const written = text?.replace(/[\t\r]+$/, '')
  if (!written) return null
  if (!/^"[^]*"$/.test(written)) return written
  const signs: Record<string, string> = { n: '\n', t: '\t', r: '\r' }
  const bytes = [...written.slice(1, -1).matchAll(/\\([0-7]{3})|\\(.)|([^\\]+)/g)].flatMap(([, octal, sign, plain]) => {
    return octal ? Number.parseInt(octal, 8) : [...new TextEncoder().encode(plain ?? signs[sign!] ?? sign)]
  })
  return new TextDecoder().decode(new Uint8Array(bytes))
}

/** As git writes it: in quotes where a sign in it would end the line, or the quotes. */
export function writePath(path: string): string {
  const quoted = path.replace(/["\\]|[^ -\u{10ffff}]/gu, (sign) => {
    return sign < ' ' ? `\\${sign.charCodeAt(0).toString(8).padStart(3, '0')}` : `\\${sign}`
  })
  return quoted === path ? path : `"${quoted}"`
}
