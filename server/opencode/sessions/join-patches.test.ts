/*
 * Makes patches with diffFile, joins them, and applies the result to the oldest text, which has to
 * give the newest one. The strict apply helper compares positions as well as shown lines, so a
 * wrong hunk header fails just like wrong content. Fixed cases cover the edges, and a seeded
 * random run covers overlapping edits together with limitContext.
 */
import { describe, expect, it } from 'vitest'
import { diffFile } from '../../agent/tools/files/file-diff'
import { countChanges, joinPatches, limitContext } from './join-patches'

/** Applies a patch as a strict reader would: every shown line has to stand where the patch says. */
function apply(text: string, patch: string): string {
  const lines = text === '' ? [] : text.split(/(?<=\n)/)
  const result: string[] = []
  let at = 0
  for (const hunk of patch.split(/^(?=@@ )/m).filter((part) => part.startsWith('@@'))) {
    const [, start, count, newStart] = /^@@ -(\d+),(\d+) \+(\d+),/.exec(hunk)!.map(Number)
    // A count of 0 names the line in front of the gap: `-3,0` copies three lines first, `-3,2`
    // only two.
    const first = count === 0 ? start! : start! - 1
    result.push(...lines.slice(at, first))
    at = first
    // The NUL marks where a row without line break ends, so that the split still finds it; the
    // next step drops it.
    const marked = hunk.slice(hunk.indexOf('\n') + 1).replaceAll('\n\\ No newline at end of file\n', '\0')
    const rows = marked.split(/(?<=[\n\0])/).map((row) => row.replace('\0', ''))
    // A new side without lines names the line in front of it, so this check would be off by one
    // there.
    if (!/^@@ .* \+\d+,0 @@/.test(hunk)) expect(result.length).toBe(newStart! - 1)
    for (const row of rows) {
      if (row[0] !== '+') expect(lines[at++]).toBe(row.slice(1))
      if (row[0] !== '-') result.push(row.slice(1))
    }
  }
  return [...result, ...lines.slice(at)].join('')
}

const lines = (...names: string[]) => names.map((name) => `${name}\n`).join('')
const numbered = (count: number) => lines(...Array.from({ length: count }, (_, index) => `line ${index}`))
const patch = (before: string, after: string) => diffFile('file', before, after).patch

describe('joinPatches', () => {
  it.each([
    ['changes far apart', numbered(40), numbered(40).replace('line 3\n', ''), numbered(40).replace(/line 3\n|line 30\n/g, '')],
    ['the same line twice', numbered(9), numbered(9).replace('line 4', 'four'), numbered(9).replace('line 4', 'FOUR')],
    ['a change inside new lines', lines('a', 'z'), lines('a', 'b', 'c', 'd', 'z'), lines('a', 'b', 'x', 'd', 'z')],
    ['a new file that is edited', '', lines('a', 'b'), lines('a', 'c')],
    ['a last line without line break', 'a\nb', 'a\nb\nc', 'a\nB\nc\n'],
    ['a file that is emptied', lines('a', 'b'), lines('b'), ''],
  ])('joins %s', (_name, first, middle, last) => {
    const joined = joinPatches(patch(first, middle), patch(middle, last))
    expect(apply(first, joined!)).toBe(last)
  })

  it('is right for any two edits of any text', () => {
    let seed = 7
    // The fixed seed gives the same rounds in each run, so a failure can be repeated. It must not
    // be 0, which would stay 0.
    const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
    const edit = (text: string) => {
      const rows = text.split(/(?<=\n)/)
      for (let left = 1 + random(4); left > 0; left--) {
        const added = Array.from({ length: random(4) }, () => `${random(5)}\n`)
        rows.splice(random(rows.length + 1), random(4), ...added)
      }
      return rows.join('')
    }
    for (let round = 0; round < 500; round++) {
      // Only five different texts, so that many lines repeat and a line joined at the wrong place
      // is likely to meet its double.
      const first = lines(...Array.from({ length: random(60) }, () => String(random(5))))
      const middle = edit(first)
      const last = edit(middle)
      expect(apply(first, limitContext(joinPatches(patch(first, middle), patch(middle, last))!, random(4)))).toBe(last)
    }
  })

  it('has nothing left of what was changed and changed back', () => {
    // settle turns the equal removed and added line into an unchanged one, and writeHunks drops a
    // hunk without changes.
    const changed = numbered(20).replace('line 8', 'eight')
    expect(joinPatches(patch(numbered(20), changed), patch(changed, numbered(20)))).toBe('')
  })

  it('refuses a patch that was made of another text', () => {
    expect(joinPatches(patch(lines('a', 'b'), lines('a', 'c')), patch(lines('a', 'x'), lines('a', 'y')))).toBeNull()
  })
})

it('counts changed lines that look like the names of files', () => {
  // In the patch these rows read `--- note` and `+++i`. They count because parseHunks goes by the
  // line counts of the hunk header.
  expect(countChanges(patch(lines('-- note', 'a'), lines('a', '++i')))).toEqual({ additions: 1, deletions: 1 })
})
