export type DiffLineKind = 'added' | 'removed' | 'context' | 'header'

/**
 * Tells what each line of a patch is. A hunk says how many lines it has, and only that tells a removed "-- note" from the
 * header of a file; where there are no such numbers the signs must do.
 */
export function readDiffLines(diff: string): { text: string; kind: DiffLineKind }[] {
  let removable = 0
  let addable = 0
  return diff
    .replace(/\r?\n$/, '')
    .split(/\r?\n/)
    .map((text) => {
      const isInHunk = (removable > 0 || addable > 0) && /^(?:[-+ \\]|$)/.test(text)
      const kind = isInHunk ? kindBySign(text) : kindOutside(text)
      if (isInHunk) {
        if (kind === 'removed' || kind === 'context') removable -= 1
        if (kind === 'added' || kind === 'context') addable -= 1
        return { text, kind }
      }
      const hunk = /^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@/.exec(text)
      removable = hunk ? Number(hunk[1] ?? 1) : 0
      addable = hunk ? Number(hunk[2] ?? 1) : 0
      return { text, kind }
    })
}

function kindBySign(text: string): DiffLineKind {
  switch (text[0]) {
    case '+':
      return 'added'
    case '-':
      return 'removed'
    // "\ No newline at end of file" belongs to the line before it.
    case '\\':
      return 'header'
    default:
      return 'context'
  }
}

function kindOutside(text: string): DiffLineKind {
  return /^(?:\+\+\+ |--- |@@|diff |index |Index: |=====|\*\*\* )/.test(text) ? 'header' : kindBySign(text)
}
