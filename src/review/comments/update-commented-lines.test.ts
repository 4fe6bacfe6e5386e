/*
 * Runs `updateCommentedLines` against a disk, a git status and a repository reader that live in
 * memory. A test fills `disk`, and `changed` where git matters, then hands in drafts and compares
 * the labels and lines that come back. Both are shared by all tests here, so leftovers stay until
 * a test clears them.
 */
import { expect, test, vi } from 'vitest'
import type { ChangedFile } from '../../contract/git'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { updateCommentedLines } from './update-commented-lines'

/**
 * Vitest lifts `vi.mock` above the imports; `vi.hoisted` lifts what the factories refer to along
 * with it.
 */
const disk = vi.hoisted(() => new Map<string, string>())
const changed = vi.hoisted(() => [] as ChangedFile[])
vi.mock('../../runtime/apis', () => ({
  // A path that isn't on the disk reads as empty, which is what sets off the search for a moved
  // file.
  getRuntimeApis: () => ({ files: { readFile: async (path: string) => ({ content: disk.get(path) ?? '' }) } }),
}))
vi.mock('../../git/api/repository-api', () => ({ getGitStatus: async () => ({ files: changed }) }))
vi.mock('../../sessions/worktrees/read-repository', () => ({
  // The first folder of a path is its checkout. `/tree` and `/shop` belong to one project, `/pier`
  // to another.
  readRepository: async (directory: string) => {
    const worktreeRoot = `/${directory.split('/')[1]}`
    return { repository: { worktreeRoot, projectDirectory: worktreeRoot === '/tree' ? '/shop' : worktreeRoot } }
  },
}))

// In the third case `a/list.ts` is still there, so nothing is searched for. In the fourth, two new
// files share its name and neither is taken.
test.each([
  ['was moved', [' D a/list.ts', '?? b/list.ts'], 'b/list.ts'],
  ['was moved, and git knows it', ['R  b/names.ts a/list.ts'], 'b/names.ts'],
  ['was emptied while another of its name was made', [' M a/list.ts', '?? b/list.ts'], 'a/list.ts'],
  ['is gone, with two that it may be now', [' D a/list.ts', '?? b/list.ts', '?? c/list.ts'], 'a/list.ts'],
])('a comment on a file that %s', async (_name, status, expected) => {
  disk.clear()
  for (const path of ['b/list.ts', 'b/names.ts', 'c/list.ts']) disk.set(`/shop/${path}`, 'first\nsecond\n')
  const files = status.map((line) => ({
    index: line[0]!,
    working_dir: line[1]!,
    path: line.slice(3).split(' ')[0]!,
    from: line.slice(3).split(' ')[1],
  }))
  // Filled in place, because the mock returns this very array.
  changed.splice(0, changed.length, ...files)
  const draft = { source: 'file', fileLabel: 'a/list.ts', startLine: 1, endLine: 1, code: 'second' } as InlineCommentDraft
  const [updated] = await updateCommentedLines([draft], '/shop')
  expect(updated).toMatchObject(
    expected === 'a/list.ts' ? { fileLabel: expected, isOutdated: true } : { fileLabel: expected, startLine: 2 },
  )
})

// Seen from `/tree`, these labels lie outside the directory. In the last case the project differs,
// so the draft comes back as it was.
test.each([
  ['of another checkout, which this one has too', '/shop/a/list.ts', 'third\nfirst\nsecond\n', { fileLabel: 'a/list.ts', startLine: 3 }],
  ['that only another checkout has', '/shop/a/list.ts', 'else\n', { fileLabel: '/shop/a/list.ts', isInOtherCheckout: true }],
  ['of another project', '/pier/a/list.ts', 'first\nsecond\n', { fileLabel: '/pier/a/list.ts', startLine: 2 }],
])('a comment on lines %s', async (_name, fileLabel, own, expected) => {
  disk.clear()
  disk.set(fileLabel, 'first\nsecond\n')
  disk.set('/tree/a/list.ts', own)
  const draft = { source: 'diff', fileLabel, startLine: 2, endLine: 2, code: 'second' } as InlineCommentDraft
  expect((await updateCommentedLines([draft], '/tree'))[0]).toMatchObject(expected)
})

test('a comment on a passage of a rendered document names the lines where that stands by now, or none', async () => {
  disk.set('/shop/plan.md', '# Plan\n\nA line that is new.\n\nFirst the **harbor** is counted.\n')
  const draft = { source: 'file-quote', fileLabel: 'plan.md', startLine: 3, endLine: 3 } as InlineCommentDraft
  const codes = ['First the **harbor** is counted.', 'Then the boats are painted.']
  const updated = await updateCommentedLines(
    codes.map((code) => ({ ...draft, code })),
    '/shop',
  )
  expect(updated.map(({ startLine, endLine }) => [startLine, endLine])).toEqual([
    [5, 5],
    [0, 0],
  ])
})
