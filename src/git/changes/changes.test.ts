/*
 * Feeds hand-made file lists straight to the functions behind the changes list and compares plain
 * results. Most cases write a file's state as two letters and flatten the outcome to a short
 * string, so a table row reads as before and after.
 */
import { expect, test } from 'vitest'
import type { ChangedFile, GitStatus, LineCounts } from '../../contract/git'
import { buildChangesRows, filesToCommit, findChangedLines, groupChanges, keepPlaces } from './changes-rows'
import { moveFiles } from './moved-files'

/**
 * The first letter is the index, the second the working tree: "M " is staged as a whole, " M" not
 * at all, "MM" in part.
 */
const file = (letters: string, path = 'a'): ChangedFile => ({ path, index: letters[0]!, working_dir: letters[1]! })
const status = (...files: ChangedFile[]): GitStatus => ({
  current: 'main',
  commit: null,
  tracking: null,
  ahead: 0,
  behind: 0,
  isClean: false,
  files,
})

// An empty result means that the file has left the list.
test.each([
  ['stage', '??', 'A '],
  ['stage', ' M', 'M '],
  ['stage', 'MM', 'M '],
  ['stage', 'AD', ''],
  ['stage', 'UU', 'M '],
  ['stage', 'R ', 'R '],
  ['unstage', 'A ', '??'],
  ['unstage', 'M ', ' M'],
  ['unstage', 'MD', ' D'],
  ['unstage', ' M', ' M'],
  ['unstage', 'UU', 'UU'],
  ['revert', '??', ''],
  ['revert', 'MM', 'M '],
  ['revert', 'UU', 'UU'],
] as const)('%s turns "%s" into "%s", and a second time changes nothing', (direction, before, after) => {
  const once = moveFiles(status(file(before), file(' M', 'other')), new Set(['a']), direction)
  const letters = once.files.filter(({ path }) => path === 'a').map(({ index, working_dir }) => index + working_dir)
  expect(letters.join()).toBe(after)
  // Starts from the first result, so where "a" is gone the set names a file that is no longer
  // listed.
  expect(moveFiles(once, new Set(['a']), direction).files).toEqual(once.files)
})

// The repository "own" is left out of "everything". " staged" begins with a blank because no file
// comes before it.
test.each([
  ['what is staged', [file(' M', 'a'), file('M ', 'b')], false, 'b staged'],
  ['everything when nothing is', [file(' M', 'a'), file('??', 'b'), { ...file('??', 'own'), nested: 'repository' as const }], false, 'a b'],
  ['only the message of an amended one', [file(' M', 'a')], true, ' staged'],
  ['nothing beside a conflict', [file(' M', 'a'), file('UU', 'b')], false, ' staged'],
])('a commit takes %s', (_, changed, isAmending, expected) => {
  const { files, areStaged } = filesToCommit(status(...changed), isAmending)
  expect(files.map(({ path }) => path).join(' ') + (areStaged ? ' staged' : '')).toBe(expected)
})

// "gone" stays as it was shown, "new" is swapped for its present entry, "old" goes because it is
// the `from` of that entry, and "come" has to wait.
test('a file that is gone keeps its row for a while, but not beside the new name that it was staged under', () => {
  const renamed = { ...file('R ', 'new'), from: 'old' }
  const shown = [file(' M', 'gone'), file('??', 'new'), file(' D', 'old')]
  expect(keepPlaces(shown, [file('??', 'come'), renamed])).toEqual([shown[0], renamed])
})

// The other side's count stands in only if one side alone has changes: "M " finds 7 under working,
// "MM" finds nothing. A count on its own side wins, so 3 beats 7.
test.each([
  ['staged as a whole', 'M ', 'staged', { working: 7 }, 7],
  ['unstaged as a whole', ' M', 'working', { staged: 7 }, 7],
  ['new and unstaged again', '??', 'working', { staged: 7 }, 7],
  ['counted again', 'M ', 'staged', { staged: 3, working: 7 }, 3],
  ['changed again since it was staged', 'MM', 'working', { staged: 7 }, undefined],
] as const)('the changed lines of a file that was %s', (_, letters, group, counted: { staged?: number; working?: number }, expected) => {
  // No count must mean no entry, as even one with zeros would end the search before the other
  // side.
  const count = (insertions?: number): LineCounts => (insertions === undefined ? {} : { a: { insertions, deletions: 0 } })
  const lines = { staged: count(counted.staged), working: count(counted.working) }
  expect(findChangedLines(lines, file(letters), group)?.insertions).toBe(expected)
})

test('the tree joins folders that hold nothing else, keeps closed ones closed, and shows what is new', () => {
  const files = ['z.txt', 'src/app/ui/b.ts', 'src/app/ui/a.ts', 'docs/x/1', 'docs/y/2'].map((path) => file(' M', path))
  const show = (closed: string[], more: ChangedFile[] = []) => {
    return buildChangesRows(groupChanges([...files, ...more]), true, new Set(closed)).map((row) => {
      return row.kind === 'header' ? row.group.id : `${row.depth} ${row.kind === 'file' ? row.file.path : row.label}`
    })
  }
  // "staged" shows without files because there are working ones to stage. "docs" isn't joined
  // further, since its files part into x and y.
  expect(show(['working docs/'])).toEqual([
    'staged',
    'working',
    '0 docs',
    '0 src/app/ui',
    '1 src/app/ui/a.ts',
    '1 src/app/ui/b.ts',
    '0 z.txt',
  ])
  // A joined chain is closed by its deepest path: "working src/" would match no row.
  expect(show(['working docs/', 'working src/app/ui/'], [file('??', 'new/n')])).toEqual([
    'staged',
    'working',
    '0 docs',
    '0 new',
    '1 new/n',
    '0 src/app/ui',
    '0 z.txt',
  ])
})
