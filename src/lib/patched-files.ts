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
  // Lines of files have a sign before them, so none of these begins like that.
  return diff.split(/^(?=diff --git )/m).flatMap((patch) => readFile(patch) ?? [])
}

function readFile(patch: string): PatchedFile | null {
  const begin = patch.search(/^@@ /m)
  const [head, lines] = begin < 0 ? [patch, ''] : [patch.slice(0, begin), patch.slice(begin)]
  const read = (pattern: RegExp) => readPath(pattern.exec(head)?.[1])
  const [before, after] = [read(/^--- (.+)$/m), read(/^\+\+\+ (.+)$/m)]
  const from = read(/^(?:rename|copy) from (.+)$/m)
  const renamed = read(/^(?:rename|copy) to (.+)$/m)
  const path = renamed ?? withoutSide(after) ?? withoutSide(before) ?? readOnlyPath(head)
  if (!path) return null
  const change = from ? 'R' : /^new file mode/m.test(head) ? 'A' : /^deleted file mode/m.test(head) ? 'D' : 'M'
  const count = (sign: RegExp) => lines.match(sign)?.length ?? 0
  const isLeftOut = head.split('\n').includes(leftOutMark)
  return {
    path,
    ...(from && { from }),
    change,
    insertions: count(/^\+/gm),
    deletions: count(/^-/gm),
    patch,
    ...(isLeftOut && { isLeftOut }),
  }
}

const withoutSide = (path: string | null) => (path === null || path === '/dev/null' ? null : path.replace(/^[ab]\//, ''))

/** Of a file without lines only the first line tells the path, twice: "a/lamp.png b/lamp.png". */
function readOnlyPath(head: string): string | null {
  const names = /^diff --git (.+)$/m.exec(head)?.[1] ?? ''
  return withoutSide(readPath(names.slice(0, (names.length - 1) / 2)))
}

/** Git writes unusual paths in quotes, their letters as bytes: "a/\303\244". */
function readPath(text: string | undefined): string | null {
  const written = text?.replace(/[\t\r]+$/, '')
  if (!written) return null
  if (!/^".*"$/.test(written)) return written
  const signs: Record<string, string> = { n: '\n', t: '\t', r: '\r' }
  const bytes = [...written.slice(1, -1).matchAll(/\\([0-7]{3})|\\(.)|([^\\]+)/g)].flatMap(([, octal, sign, plain]) => {
    return octal ? Number.parseInt(octal, 8) : [...new TextEncoder().encode(plain ?? signs[sign!] ?? sign)]
  })
  return new TextDecoder().decode(new Uint8Array(bytes))
}
