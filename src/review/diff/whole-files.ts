import type { GitDiff } from '../../contract/git-changes'
import { readPatchHead, splitPatch, type WholeFiles } from './patch-file-diff'

/** Both versions of a file, out of the newer one and the patch that has led to it. Fails when it has led elsewhere. */
export function takePatchBack(patch: string, after: string): WholeFiles {
  const lines = after.split(/(?<=\n)/)
  const before: string[] = []
  let next = 0
  for (const hunk of splitPatch(patch).hunks) {
    const [head = '', ...changes] = hunk.split(/(?<=\n)/)
    const [, start, count = '1'] = /^@@ -\S+ \+(\d+)(?:,(\d+))? @@/.exec(head) ?? []
    // Of no lines the head names the one before them.
    const begin = Number(start) - (count === '0' ? 0 : 1)
    before.push(...lines.slice(next, begin))
    next = begin
    for (const [index, change] of changes.entries()) {
      if (change.startsWith('\\')) continue
      const hasEnd = !changes[index + 1]?.startsWith('\\')
      const line = hasEnd ? change.slice(1) : change.slice(1, -1)
      if (!change.startsWith('-') && lines[next++] !== line) throw new Error('The file has changed.')
      if (!change.startsWith('+')) before.push(line)
    }
  }
  return { before: [...before, ...lines.slice(next)].join(''), after }
}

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
