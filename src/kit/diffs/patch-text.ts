import { hunkHeader, parseUnifiedDiffHunks, startsNextFile } from './diff-hunks'

/** The patch of one file. "text": it can only be shown as it stands. */
export type ToolDiffSection = { id: string; title: string; filePath?: string; patch: string; renderMode: 'diff' | 'text' }

/** Patches in the agents' own envelope have no line numbers, and those of binary files no lines. */
export function isPlainTextDiff(patch: string): boolean {
  return /^(?:\*\*\* Begin Patch|GIT binary patch|Binary files .* differ)/m.test(patch)
}

/** Models count badly: the numbers of lines are taken from the hunks themselves. */
export function normalizeHunkHeaders(patch: string): string {
  const lines = patch.split('\n')
  const end = lines.at(-1) === '' ? lines.length - 1 : lines.length
  const recount = (line: string, index: number) => {
    const header = hunkHeader.exec(line)
    if (!header) return line
    let [oldCount, newCount] = [0, 0]
    for (let next = index + 1; next < end && !lines[next]!.startsWith('@@') && !startsNextFile(lines, next); next++) {
      const sign = lines[next]![0]
      if (sign !== '+' && sign !== '\\') oldCount += 1
      if (sign !== '-' && sign !== '\\') newCount += 1
    }
    return `@@ -${header[1]},${oldCount} +${header[3]},${newCount} @@${header[5]}`
  }
  return lines.map(recount).join('\n')
}

/** Where to open a file that the patch has changed: at its first change, or where lines were removed at what follows them. */
export function firstChangedLine(patch: string | undefined): number | undefined {
  const [hunk] = parseUnifiedDiffHunks(patch ?? '')
  if (!hunk) return undefined
  const unchanged = hunk.lines.findIndex(({ type }) => type !== 'context')
  return Math.max(1, hunk.newStart + Math.max(0, unchanged))
}

export function buildToolDiffSections(
  patch: string,
  defaultTitle: string,
  idPrefix: string,
  mapTitle: (path: string) => string,
): ToolDiffSection[] {
  const section = (text: string, renderMode: 'diff' | 'text', index: number, path = defaultTitle): ToolDiffSection => {
    return { id: `${idPrefix}-${index}`, title: mapTitle(path), ...(path && { filePath: path }), patch: text, renderMode }
  }
  if (isPlainTextDiff(patch)) return [section(patch, 'text', 0)]
  const cleaned = patch.replaceAll('\r\n', '\n').replace(/^\n+|\n+$/g, '')
  if (cleaned.trim() === '') return []
  const chunks = splitPatchByFile(cleaned).filter((chunk) => /^(?:@@|diff --git |Index: |--- |\+\+\+ )/m.test(chunk))
  if (chunks.length === 0) return [section(cleaned, 'text', 0)]
  return chunks.map((chunk, index) => {
    const path = readPatchPath(chunk)
    return hasReadableHunks(chunk) ? section(normalizeHunkHeaders(chunk), 'diff', index, path) : section(chunk, 'text', index, path)
  })
}

export function hasReadableHunks(patch: string): boolean {
  const headers = patch.split('\n').filter((line) => line.startsWith('@@'))
  return headers.length > 0 && headers.every((line) => hunkHeader.test(line))
}

/** The file that the head of a patch names: where it is now, or where it was if it is gone. */
export function readPatchPath(patch: string): string | undefined {
  const head = patch.split(/^@@/m, 1)[0]!
  const names = [/^\+\+\+ (?:b\/)?([^\t\n]+)/m, /^--- (?:a\/)?([^\t\n]+)/m, /^Index: (.+)/m, /^diff --git a\/.+ b\/(.+)/m]
  return names.map((name) => name.exec(head)?.[1]?.trim()).find((path) => path && path !== '/dev/null')
}

function splitPatchByFile(patch: string): string[] {
  const lines = patch.split('\n')
  const chunks: string[][] = [[]]
  // A head may name its file several times over before the first hunk.
  let hasHunk = false
  for (const [index, line] of lines.entries()) {
    if (startsNextFile(lines, index) && (hasHunk || line.startsWith('diff --git'))) {
      chunks.push([])
      hasHunk = false
    }
    hasHunk ||= line.startsWith('@@')
    chunks.at(-1)!.push(line)
  }
  return chunks.map((chunk) => chunk.join('\n'))
}
