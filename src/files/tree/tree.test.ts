/*
 * Checks the pure functions behind the file tree: which rows a set of listings and open folders
 * gives, where typed letters lead, where a dragged entry may go, and how git entries become marks.
 * The first two tests share one tree, flattened once while the module loads, so the row positions
 * in the second depend on the listings set up for the first.
 */
import { expect, test } from 'vitest'
import { findMoveTarget } from './file-operations'
import { gitStatusDecorations } from './git-marks'
import { findByName } from './tree-keys'
import { flattenFileTree, toTreeNodes, type TreeFolder } from './tree-rows'

/**
 * A trailing slash makes a folder: 'lib/' in /p becomes the directory /p/lib.
 */
const list = (directory: string, ...names: string[]): TreeFolder => {
  return {
    nodes: toTreeNodes(
      names.map((name) => ({
        name: name.replace('/', ''),
        path: `${directory}/${name.replace('/', '')}`,
        isDirectory: name.endsWith('/'),
      })),
    ),
  }
}
const folders = new Map([
  ['/p', list('/p', '.env', 'a.ts', 'lib/', 'src/', 'Zoo/')],
  ['/p/src', { ...list('/p/src', 'main.ts', 'more/'), error: 'No access' }],
  ['/p/lib', list('/p/lib', 'hidden.ts')],
])
/**
 * /p/lib is closed though its listing is known, and /p/lib/x is open inside it: neither may give a
 * row or a request.
 */
const tree = { root: '/p', folders, expandedPaths: new Set(['/p/src', '/p/src/more', '/p/lib/x']) }
const { rows, unlisted } = flattenFileTree({ ...tree, showHidden: false })

test('shows open folders with their failures, and asks for those that are not known yet', () => {
  expect(rows.map(({ key, depth }) => `${' '.repeat(depth)}${key}`)).toEqual([
    '/p/lib',
    '/p/src',
    ' error:/p/src',
    ' /p/src/more',
    ' /p/src/main.ts',
    '/p/Zoo',
    '/p/a.ts',
  ])
  expect(unlisted).toEqual(['/p/src/more'])
  expect(flattenFileTree({ ...tree, showHidden: true }).rows.map(({ key }) => key)).toContain('/p/.env')
})

test('typed letters find the next name, from the top again after the last one', () => {
  // Row 3 is more and row 4 is main.ts. The row at the start position counts too, so 4 answers 4,
  // while 5 wraps round to 3.
  expect([findByName(rows, 'm', 0), findByName(rows, 'm', 4), findByName(rows, 'm', 5), findByName(rows, 'x', 0)]).toEqual([3, 4, 3, -1])
})

test.each([
  ['/p/src', 'directory', '/p/src', null],
  ['/p/src', 'directory', '/p/src/more', null],
  ['/p/src', 'directory', '/p', null],
  ['/p/src', 'directory', '/p/src-old', '/p/src-old'],
  ['/p/a', 'file', '/p/src', '/p/src'],
] as const)('%s (%s) dropped on %s goes to %s', (path, type, folder, target) => {
  expect(findMoveTarget({ name: '', path, type }, folder)).toBe(target)
})

test('marks files, and counts their changes for every folder above', () => {
  const entries = [
    { path: 'src/a', index: 'A', working_dir: 'M' },
    { path: 'src/b/c', index: ' ', working_dir: '?' },
    { path: 'd', index: 'D', working_dir: ' ' },
    { path: 'e', index: 'R', working_dir: 'M' },
    { path: 'f', index: 'U', working_dir: 'U' },
  ]
  const { letterByPath, countsByDir } = gitStatusDecorations('/p', entries)
  expect([...letterByPath]).toEqual([
    ['/p/src/a', 'A'],
    ['/p/src/b/c', '?'],
    ['/p/d', 'D'],
    ['/p/e', 'M'],
    ['/p/f', 'U'],
  ])
  // The order is checked as well: folders stand as they are first met going up from each entry.
  expect([...countsByDir]).toEqual([
    ['/p/src', { modified: 0, added: 2 }],
    ['/p', { modified: 2, added: 2 }],
    ['/p/src/b', { modified: 0, added: 1 }],
  ])
})
