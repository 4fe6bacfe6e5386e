/*
 * Checks how hunks are shared out among the stops of a tour, and how a file of a tour is named.
 */
import { expect, test } from 'vitest'
import { buildTour, toReviewFile } from './build-tour'

/**
 * The head line stands before the @@ line, so a joined patch shows whether the head of a later
 * hunk was dropped.
 */
const hunk = (id: string, path: string) => ({ id, path, added: 1, deleted: 0, patch: `head of ${path}\n@@ ${id} @@\n+${id}\n` })
const stop = (id: string, ...hunkIds: string[]) => ({ id, title: id, prose: '', importance: 'normal' as const, hunkIds })

test('a tour shows the hunks that are there, tells of those that are gone, and leaves nothing out', () => {
  // The first stop names a2 before a1, no stop names b2, and 'gone' matches no hunk.
  const tour = buildTour({
    hunks: [hunk('a1', 'a'), hunk('b1', 'b'), hunk('a2', 'a'), hunk('b2', 'b'), hunk('c1', 'c')],
    walkthrough: {
      chapters: [
        { id: 'one', title: '', icon: 'path', stops: [stop('first', 'a2', 'b1', 'a1'), stop('second', 'gone')] },
        { id: 'two', title: '', icon: 'path', stops: [stop('third', 'c1', 'gone')] },
      ],
    },
  })
  // Positions run on over the chapters, so the second chapter begins with 3. A stop whose hunks
  // are gone stays, without files.
  expect(tour?.stops.map(({ position, missing, files }) => [position, missing, files.map(({ path }) => path)])).toEqual([
    [1, 0, ['a', 'b']],
    [2, 1, []],
    [3, 1, ['c']],
  ])
  // Whatever order the model named them in, a patch goes down the file.
  expect(tour?.stops[0]?.files[0]).toEqual({
    path: 'a',
    added: 2,
    deleted: 0,
    isCut: false,
    patch: 'head of a\n@@ a1 @@\n+a1\n@@ a2 @@\n+a2\n',
  })
  // The first stop took b1, so b is in the tour and in the rest as well, there with b2 alone.
  expect(tour?.rest.map(({ path, patch }) => [path, patch])).toEqual([['b', 'head of b\n@@ b2 @@\n+b2\n']])
})

test('a file above the folder of the chat is named from that folder, as one below it may have the same name', () => {
  const file = { path: 'src/a.ts', patch: '', added: 1, deleted: 0, isCut: false }
  // An empty path puts the chat at the root, 'web' one folder below it.
  const names = ['', 'web'].map(
    (pathInRoot) => toReviewFile(file, { root: '/project', directory: `/project/${pathInRoot}`, pathInRoot }).label,
  )
  expect(names).toEqual(['src/a.ts', '../src/a.ts'])
})
