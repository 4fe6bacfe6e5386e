/*
 * Checks which file names `findFilePlaces` reads out of a line of text around a given position,
 * with line and column where the text gives them. The table holds forms found in compiler
 * messages, stack traces and shell errors. Two further tests check the returned range in a long
 * line, and the time taken on long lines of repeated pieces.
 */
import { expect, test } from 'vitest'
import { findFilePlaces } from './file-places'

// The pointer is at the sign "^", which is no part of the line.
test.each([
  [' ❯ src/lib/pa^rse-url.test.ts:6:32', 'src/lib/parse-url.test.ts:6:32'],
  [' ❯ src/lib/parse-url.test.ts:6:3^2', 'src/lib/parse-url.test.ts:6:32'],
  ['^src/a.ts(12,5): error TS2304: Cannot find name', 'src/a.ts:12:5'],
  ['src/a.ts:12^:const b = 1', 'none'],
  ['src/a.t^s:12:const b = 1', 'src/a.ts:12:1'],
  ['    at run (/home/me/a^pp/b.js:3:4)', '/home/me/app/b.js:3:4'],
  ['    at file:///home/me/a^pp/b.mjs:3:4', 'file:///home/me/app/b.mjs:3:4'],
  ['  File "my tools/x^.py", line 12, in <module>', 'my tools/x.py:12:1, tools/x.py'],
  ['  File "x.py", li^ne 12, in <module>', 'x.py:12:1, line'],
  ['bin/se^tup.sh: line 3: nope: command not found', 'bin/setup.sh:3:1'],
  ['Warning: no key in src/in^dex.php on line 4', 'src/index.php:4:1'],
  ['"my notes/a.^ts":3:4', 'my notes/a.ts:3:4, notes/a.ts'],
  ['see src/a.t^s#L12', 'src/a.ts:12:1'],
  ['cannot open ‘src/a.t^s’', 'src/a.ts'],
  ['    at run (/home/me/My Pro^jects/b.js:3:4)', 'Projects/b.js:3:4, /home/me/My Projects/b.js:3:4'],
  ['my notes/a.^txt:3:found', 'notes/a.txt:3:1, my notes/a.txt:3:1'],
  ["'my fil^e.txt'   other.txt", 'my file.txt, file.txt'],
  ["it isn't in 'my fil^e.txt'", 'my file.txt, file.txt'],
  ['edited ~/no^tes.md, and (see b.md).', '~/notes.md'],
  ['edited ~/notes.md, and (see b.m^d).', 'b.md'],
  ['app/(group)/[id]/pa^ge.tsx', 'app/(group)/[id]/page.tsx'],
  ['([id].ts^x:4)', '[id].tsx:4:1'],
  ['letter(1).tx^t', 'letter(1).txt'],
  ['--config=vi^te.config.ts', 'vite.config.ts'],
  ['FAILED tests/test_^a.py::test_b - assert 1 == 2', 'tests/test_a.py'],
  ['src/a.t^s:import b', 'src/a.ts'],
  ['two ^ words', 'none'],
])('%s names %s', (marked, expected) => {
  const text = marked.replace('^', '')
  // Once the sign is gone, its index is that of the character after it: in `src/a.t^s` it is 7,
  // the `s`.
  const found = findFilePlaces(text, marked.indexOf('^'))
  // The candidates are joined as they come, so their order counts too. Without a line number only
  // the path remains; a line without a column is expected with column 1.
  const names = found.map(({ path, line, column }) => [path, line, column].filter((part) => part !== undefined).join(':'))
  expect(names.join(', ') || 'none').toBe(expected)
})

test('says where the name stands, however long the line is', () => {
  const text = `${'x '.repeat(20_000)}(src/a.ts:3), b`
  // The filler takes 40,000 characters and the bracket one, so `src` begins at 40,001 and 40,005
  // is the `a`.
  const [place] = findFilePlaces(text, 40_005)
  expect(text.slice(place?.start, place?.end)).toBe('src/a.ts:3')
})

test.each([')', '(', '[a', '"', "'a ", ':1', '(1', 'a:', '::', '/ ', ' /', 'line '])(
  'a line of nothing but %j holds nobody up',
  (piece) => {
    const text = piece.repeat(50_000)
    const start = performance.now()
    // For `line ` these are 250,000 characters and 50 calls, which together have to stay under a
    // second. Time that grows with the square of the length would show here.
    for (let index = 0; index < text.length; index += 5_000) findFilePlaces(text, index)
    expect(performance.now() - start).toBeLessThan(1_000)
  },
)
