import type { GitDiff } from '../../contract/git-changes'
import { readPatchHead, splitPatch, type WholeFiles } from './patch-file-diff'

/** Both versions of a file, out of a diff that leaves nothing out. Fails when `shown` is of other versions. */
export function readWholeFiles({ diff, isCut }: GitDiff, shown: string): WholeFiles {
  const { head, hunks } = splitPatch(diff)
  const versionsOf = (text: string) => /^index .+$/m.exec(text)?.[0]
  if (isCut || hunks.length !== 1 || versionsOf(head) !== versionsOf(readPatchHead(shown))) throw new Error('The file has changed.')
  const lines = hunks[0]!.split('\n').slice(1, -1)
  const sideOf = (other: '+' | '-') =>
    lines
      .flatMap((line, index) => {
        if (line.startsWith(other) || line.startsWith('\\')) return []
        const hasEnd = !lines[index + 1]?.startsWith('\\')
        return line.slice(1) + (hasEnd ? '\n' : '')
      })
      .join('')
  return { before: sideOf('+'), after: sideOf('-') }
}
