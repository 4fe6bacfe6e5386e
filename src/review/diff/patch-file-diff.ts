import { hydratePartialDiff, processFile, type FileDiffMetadata } from '@pierre/diffs'
import { digestKey, digestText } from '../../markdown/text-digest'

/** One file's change, as the viewer draws it. It is never changed, but for the lines that the viewer reads later. */
export type ParsedFileDiff = FileDiffMetadata
export type ParsedHunk = ParsedFileDiff['hunks'][number]
export type HunkContentRun = ParsedHunk['hunkContent'][number]

/** Both versions of a file. */
export type WholeFiles = { before: string; after: string }

/** What comes before the first hunk. */
export function readPatchHead(patch: string): string {
  if (patch.startsWith('@@ ')) return ''
  const end = patch.indexOf('\n@@ ')
  return end < 0 ? patch : patch.slice(0, end + 1)
}

/** The head of a patch, and each hunk from its line "@@" on. */
export function splitPatch(patch: string): { head: string; hunks: string[] } {
  const head = readPatchHead(patch)
  return {
    head,
    hunks: patch
      .slice(head.length)
      .split(/(?<=\n)(?=@@ )/)
      .filter(Boolean),
  }
}

/** Patches that hold no lines of text. */
export function isBinaryPatch(head: string): boolean {
  return /^(Binary files .+ differ|GIT binary patch)$/m.test(head)
}

/**
 * Null: the patch has no lines. Names in heads come in many forms, and tools leave heads out: the path is known anyway.
 * `pairsLines`: lines that resemble each other stand side by side.
 */
export function parsePatchFileDiff(path: string, patch: string, { pairsLines = true } = {}): ParsedFileDiff | null {
  const { head, hunks } = splitPatch(patch)
  if (hunks.length === 0) return null
  const isNew = /^--- \/dev\/null/m.test(head)
  const isDeleted = /^\+\+\+ \/dev\/null/m.test(head)
  const names = `--- ${isNew ? '/dev/null' : 'a/file'}\n+++ ${isDeleted ? '/dev/null' : 'b/file'}\n`
  const mode = isNew ? 'new file mode 100644\n' : isDeleted ? 'deleted file mode 100644\n' : ''
  // Git can be told to leave out the blank that marks an empty line as unchanged.
  const body = hunks
    .with(-1, countLinesAnew(hunks.at(-1)!))
    .join('')
    .replaceAll(/\n(?=\n)/g, '\n ')
  // Whoever opens a file again finds its colours.
  const cacheKey = digestKey(digestText(`${path}\n${pairsLines}\n${patch}`))
  const diff = processFile(`diff --git a/file b/file\n${mode}${names}${body}`, {
    cacheKey,
    isGitDiff: true,
    disableLineMatching: !pairsLines,
  })
  return diff ? { ...diff, name: path, isPartial: !isWholeFile(diff) } : null
}

/** The last hunk of a long patch may be cut: then it has fewer lines than its head says. */
function countLinesAnew(hunk: string): string {
  const count = (other: string) =>
    hunk
      .split('\n')
      .slice(1, hunk.endsWith('\n') ? -1 : undefined)
      .filter((line) => line[0] !== other && line[0] !== '\\').length
  return hunk.replace(/^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))?/, (_head, before: string, removed = '1', after: string, added = '1') => {
    return `@@ -${before},${Math.min(removed, count('+'))} +${after},${Math.min(added, count('-'))}`
  })
}

/** Git leaves out unchanged lines only where there are three of them around a change: without these nothing follows the last one. */
export function reachesEndOfFile({ hunks }: ParsedFileDiff): boolean {
  const last = hunks.at(-1)?.hunkContent.at(-1)
  return last?.type === 'change' || (last?.lines ?? 0) < 3
}

function isWholeFile(diff: ParsedFileDiff): boolean {
  const [first, ...others] = diff.hunks
  return first !== undefined && others.length === 0 && first.deletionStart <= 1 && first.additionStart <= 1 && reachesEndOfFile(diff)
}

/** Gives a diff the unchanged lines that its patch leaves out. */
export function addWholeFiles(diff: ParsedFileDiff, { before, after }: WholeFiles): void {
  const { name, isPartial } = diff
  if (isPartial) hydratePartialDiff('merge', diff, { oldFile: { name, contents: before }, newFile: { name, contents: after } })
}

/** Whether a hunk holds this line of one version, changed or not. */
export function holdsLine(hunk: ParsedHunk, side: 'deletions' | 'additions', lineNumber: number): boolean {
  const [start, count] = side === 'additions' ? [hunk.additionStart, hunk.additionCount] : [hunk.deletionStart, hunk.deletionCount]
  return lineNumber >= start && lineNumber < start + count
}

/** Where the buttons of a hunk stand: at its last changed line. `key`: it keeps that when others go, and when it moves. */
export type HunkAnchor = { key: string; index: number; side: 'deletions' | 'additions'; lineNumber: number }

export function getHunkAnchors({ hunks, deletionLines, additionLines }: ParsedFileDiff): HunkAnchor[] {
  const twins = new Map<string, number>()
  return hunks.flatMap((hunk, index): HunkAnchor[] => {
    const changes = hunk.hunkContent.filter((run) => run.type === 'change')
    const last = changes.at(-1)
    if (!last) return []
    const text = changes
      .flatMap((run) => [
        ...deletionLines.slice(run.deletionLineIndex, run.deletionLineIndex + run.deletions),
        '\0',
        ...additionLines.slice(run.additionLineIndex, run.additionLineIndex + run.additions),
        '\0',
      ])
      .join('')
    const count = twins.get(text) ?? 0
    twins.set(text, count + 1)
    const lineOf = (start: number, first: number, line: number) => start + line - first
    return [
      {
        key: digestKey(digestText(`${count} ${text}`)),
        index,
        ...(last.additions > 0
          ? {
              side: 'additions',
              lineNumber: lineOf(hunk.additionStart, hunk.additionLineIndex, last.additionLineIndex + last.additions - 1),
            }
          : {
              side: 'deletions',
              lineNumber: lineOf(hunk.deletionStart, hunk.deletionLineIndex, last.deletionLineIndex + last.deletions - 1),
            }),
      },
    ]
  })
}

export function countChangedLines({ hunks }: ParsedFileDiff): { added: number; removed: number } {
  return hunks.reduce(
    ({ added, removed }, { additionLines, deletionLines }) => {
      return { added: added + additionLines, removed: removed + deletionLines }
    },
    { added: 0, removed: 0 },
  )
}
