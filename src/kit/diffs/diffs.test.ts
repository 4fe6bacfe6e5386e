/*
 * Checks the path from patch text to what is shown: hunks are parsed, headers recounted, patches
 * parted by file, and lines numbered and paired. Much of it turns on lines that only look like
 * headers, and on patches with missing or odd ones. The last tests cover the entries of a tool
 * call and the side-by-side rows.
 */
import { describe, expect, it } from 'vitest'
import { parseUnifiedDiffHunks } from './diff-hunks'
import { buildDiffRows, pairDiffRows } from './diff-rows'
import { buildToolDiffSections, firstChangedLine, normalizeHunkHeaders } from './patch-text'
import { collectChangedFiles, getToolDiffCounts, getToolDiffSections } from './tool-changes'

const head = (name: string) => `--- a/${name}\n+++ b/${name}\n`
/** A patch whose changed lines look like the head of a file. */
const tricky = `${head('a.sql')}@@ -9,9 +10,9 @@ begin\n keep\n--- note\n+++i\n+more\n\\ No newline at end of file\n`

describe('lines that look like headers', () => {
  it('count', () => {
    // The old side has "keep" and "-- note", which makes 2; the new side has "keep", "++i" and
    // "more", which makes 3. The line with the backslash belongs to neither.
    expect(normalizeHunkHeaders(tricky)).toBe(tricky.replace('-9,9 +10,9', '-9,2 +10,3'))
    expect(getToolDiffCounts({ patch: tricky })).toEqual({ added: 2, removed: 1 })
  })
  // The new side starts at 10 with the unchanged "keep", so the change after it is at 11.
  it('can be the first change', () => expect(firstChangedLine(tricky)).toBe(11))
  it('begin no other file', () => expect(buildToolDiffSections(tricky, '', 'p', String)).toHaveLength(1))
})

// In the second case the new side starts at 0, as nothing is left of the file, yet the line to
// open is 1.
it.each([
  ['@@ -10,3 +10,2 @@\n a\n-b\n c\n@@ -20 +19 @@\n+d', 11],
  ['@@ -1 +0,0 @@\n-a', 1],
  ['no hunk', undefined],
])('opens %j at line %s', (patch, line) => {
  expect(firstChangedLine(patch)).toBe(line)
})

it('reads hunks without counts, and those of the next file as its own', () => {
  // The header "odd" has no numbers, so both starts fall back to 0. The "--- " line before it
  // closes the first hunk and is not read as a removed line.
  expect(parseUnifiedDiffHunks(`Index: src/a\n@@ -12 +14 @@\n-x\n+y\n${head('b')}@@ odd @@\n+z`)).toMatchObject([
    {
      file: 'a',
      lines: [
        { type: 'removed', lineNumber: 12 },
        { type: 'added', lineNumber: 14 },
      ],
    },
    { newStart: 0, lines: [{ content: 'z' }] },
  ])
})

// A deleted file keeps its old name, a patch that names no file gets the default title, and a hunk
// header without numbers is shown as plain text.
it.each([
  [
    `diff --git a/a b/a\n${head('a')}@@ -1 +1 @@\n-x\n+y\n--- a/b\n+++ /dev/null\n@@ -1 +0,0 @@\n-x`,
    [
      ['a', 'diff'],
      ['b', 'diff'],
    ],
  ],
  ['@@ -1 +1 @@\n-x\n+y', [['default', 'diff']]],
  [`${head('a')}@@ function\n+y`, [['a', 'text']]],
  ['*** Begin Patch\n*** Add File: a\n+x', [['default', 'text']]],
  ['just words', [['default', 'text']]],
  ['\n', []],
])('parts %j by file', (patch, sections) => {
  expect(buildToolDiffSections(patch, 'default', 'p', String).map(({ title, renderMode }) => [title, renderMode])).toEqual(sections)
})

it('takes files and counts from the entries of a call', () => {
  const files = [
    { file: '/p/a', movePath: '/p/b', patch: tricky, additions: 1, deletions: 2 },
    { file: 'b', additions: 3 },
  ]
  // Only the entry with a patch gives a section, under the path that the file was moved to.
  expect(getToolDiffSections({ files }, '/p')).toMatchObject([{ title: 'b', filePath: '/p/b' }])
  // Both entries end at "b" and are added up: 1 + 3 = 4. The stated 1 and 2 go before the 2 and 1
  // that the patch itself would give.
  expect(collectChangedFiles({ files }, '/p')).toMatchObject([{ path: 'b', added: 4, removed: 2 }])
  expect(getToolDiffCounts({ files, patch: tricky })).toBeNull()
})

it('lays changed lines side by side, with the gaps between hunks', () => {
  const { rows } = buildDiffRows('@@ -1,4 +1,3 @@\n-a\n-b\n+A\n c\n+d\n-e\n@@ -9 +8,2 @@\n-f\n+F\n+G')
  const shown = pairDiffRows(rows).map((row) =>
    row.type === 'gap' ? row.count : `${row.before?.content ?? ''}|${row.after?.content ?? ''}`,
  )
  // "d" stands before "e" in the patch and finds no removed line free, so the two stay on rows of
  // their own.
  expect(shown).toEqual(['a|A', 'b|', 'c|c', '|d', 'e|', 4, 'f|F', '|G'])
  expect(rows[3]).toMatchObject({ content: 'c', oldNumber: 3, newNumber: 2 })
})
