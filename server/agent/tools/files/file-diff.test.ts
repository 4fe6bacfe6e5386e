/*
 * Hands the patches of `diffFile` to the real `git apply` and compares the resulting file with the
 * wanted content, so git judges the format and not a stored text.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newTestCall } from '../test-call'
import { diffFile } from './file-diff'

/**
 * Both ends count: `numbers(2, 4)` gives `2\n3\n4\n`.
 */
const numbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => `${from + index}\n`).join('')

test.each([
  ['a new file', null, 'a\nb\n'],
  ['a deleted file', 'a\nb\n', null],
  ['an emptied file', 'a\n', ''],
  ['no line break at the end', 'a\nb', 'a\nb\n'],
  ['two places far apart', numbers(1, 40), `0\n${numbers(2, 29)}x\ny\n${numbers(31, 40)}`],
  ['two places close together', numbers(1, 12), `${numbers(1, 3)}x\n${numbers(5, 9)}${numbers(11, 12)}`],
  ['lines that look like marks', '-- a\n++ b\n', '++ b\n-- c\n'],
  ['every line', numbers(1, 9), numbers(11, 15)],
])('git can apply the difference: %s', async (_, before, after) => {
  const { directory } = await newTestCall()
  const change = diffFile('a.txt', before, after)
  if (before !== null) writeFileSync(join(directory, 'a.txt'), before)
  // `--unidiff-zero` lets git take hunks without context lines, as when every line changes.
  execFileSync('git', ['apply', '--unidiff-zero', '-'], { cwd: directory, input: change.patch })
  // A deleted file cannot be read and becomes null, just like `after`.
  expect(await readFile(join(directory, 'a.txt'), 'utf8').catch(() => null)).toBe(after)
  // The first two lines are the `---` and `+++` header, which would be counted as changes.
  const count = (mark: string) =>
    change.patch
      .split('\n')
      .slice(2)
      .filter((line) => line.startsWith(mark)).length
  expect([change.additions, change.deletions]).toEqual([count('+'), count('-')])
})
