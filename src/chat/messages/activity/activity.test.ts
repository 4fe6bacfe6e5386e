/*
 * Checks how a turn's work is counted and folded, from single patches up to whole turns. The
 * tables cover counting the lines of a patch, summing up tool calls, choosing which rows to hide,
 * finding the final answer and netting several patches of one file. Messages are built with the
 * helpers from `test-messages`, and only plain return values are compared.
 */
import { describe, expect, test } from 'vitest'
import type { AssistantMessage } from '../../../runtime/opencode/records'
import { answer, call, text, thought } from '../test-messages'
import { applyRowBudget, findFinalAnswer, hasTurnActivity } from './activity-rows'
import { summarizeTurnActivity } from './activity-summary'
import { countPatchLines } from './count-patch-lines'
import { countNetChanges } from './net-changes'

// The hunk header decides how many lines belong to the hunk, not their look. In the first case
// `--- note` and `+++i` stand inside a hunk of two lines a side, so they are a deletion and an
// addition rather than file headers. A hunk with fewer or more lines than announced, or a patch
// without a header, gives undefined instead of a guess.
test.each([
  ['--- a\n+++ b\n@@ -1,2 +1,2 @@\n x\n--- note\n+++i\n\\ No newline at end of file\n', { additions: 1, deletions: 1 }],
  ['@@ -1 +1 @@\n-a\n\\ No newline\n+b\n@@ -9,0 +10,2 @@\n+c\n+d', { additions: 3, deletions: 1 }],
  ['@@ -1,2 +1,2 @@\n-a\n+b', undefined],
  ['@@ -1,2 +1,2 @@\n-a\n@@ -5 +5 @@\n x', undefined],
  ['@@ -1 +1 @@\n-a\n-b\n+c', undefined],
  ['+a\n-b', undefined],
])('the lines of %j', (patch, counts) => expect(countPatchLines(patch)).toEqual(counts))

describe('what a turn has done', () => {
  // One patch call that lists its files in the metadata, as opposed to cases that carry a single
  // diff for the call.
  const changes = (...files: unknown[]) => call('patch', { metadata: { files } })
  const counted = (file: string, additions: number, more = {}) => ({ file, additions, deletions: 0, ...more })

  test('counts commands that have run, and nothing else that failed or still runs', () => {
    // The same part is put in twice below, and one call must count once, because calls are told
    // apart by their id within a message.
    const twice = call('shell')
    const failed = (tool: string, metadata = {}) => call(tool, { status: 'error', metadata })
    const halted = (halt: string) => call('shell', { status: 'error', halt })
    // Both calls name the same child session, so they make one subagent.
    const child = () => call('subagent', { metadata: { sessionID: 'ses_2' } })
    const parts = [
      twice,
      twice,
      failed('shell', { exit: 1 }),
      failed('shell'),
      failed('read'),
      call('shell', { status: 'running' }),
      halted('refused'),
      halted('stopped'),
    ]
    // The two commands are `twice`, counted once, and the failed shell call that has an exit code;
    // the one without a code never ran to an exit. The three failures are the two shell errors and
    // the failed read, as halted calls aren't failures. `explored` stays false because the only
    // read failed.
    expect(summarizeTurnActivity([answer(parts), answer([call('webfetch'), child(), child()])])).toMatchObject({
      commands: 2,
      explored: false,
      researched: true,
      subagents: 1,
      files: 0,
      failed: 3,
    })
  })

  // Each row holds a name, the parts, the expected files and whether every change could be
  // counted. In the first, 1 line in `a` and 2 in its move to `b` become 3 under `b`.
  test.each([
    [
      'a moved file is one',
      [changes(counted('a', 1)), changes(counted('a', 2, { movePath: 'b' }))],
      [{ path: 'b', additions: 3, deletions: 0 }],
      true,
    ],
    [
      'an edit that changes nothing is none',
      [changes(counted('a', 0), counted('b', 0, { status: 'added' }))],
      [{ path: 'b', additions: 0, deletions: 0 }],
      true,
    ],
    [
      'spellings of a Windows path',
      [changes(counted('C:/Repo/readme', 1)), changes(counted('c:\\repo\\.\\README', 1))],
      [{ path: 'C:/Repo/readme', additions: 2, deletions: 0 }],
      true,
    ],
    [
      'dots never leave a share',
      [changes(counted('//host/share/../../a', 1))],
      [{ path: '//host/share/a', additions: 1, deletions: 0 }],
      true,
    ],
    [
      'the call’s own diff',
      [call('edit', { input: { path: 'a' }, metadata: { diff: '@@ -1 +1 @@\n-a\n+b' } })],
      [{ path: 'a', additions: 1, deletions: 1 }],
      true,
    ],
    [
      'one that was made and deleted again',
      [
        call('write', { input: { path: 'a' }, metadata: { diff: '@@ -0,0 +1 @@\n+a' } }),
        call('edit', { input: { path: 'a' }, metadata: { diff: '@@ -1 +0,0 @@\n-a' } }),
        changes(counted('b', 1)),
      ],
      [{ path: 'b', additions: 1, deletions: 0 }],
      true,
    ],
    ['no counts at all', [changes(counted('a', 1)), call('write', { input: { path: 'a' } })], [{ path: 'a' }], false],
    ['an entry that can’t be read', [changes(null, counted('a', 1))], [{ path: 'a', additions: 1, deletions: 0 }], false],
  ])('files: %s', (_name, parts, changedFiles, hasCompleteDiff) => {
    const summary = summarizeTurnActivity([answer(parts)])
    // List and flag are compared together, so a failure shows both.
    expect([summary.changedFiles, summary.hasCompleteDiff]).toEqual([changedFiles, hasCompleteDiff])
  })
})

test('a running turn keeps its last rows; thoughts count only while they are shown', () => {
  // With thoughts these messages have 2, 0 and 3 rows; without them 1, 0 and 2.
  const messages = [answer([thought('a'), call('read')]), answer([text('b')]), answer([thought('c'), call('read'), call('read')])]
  // Five rows less a budget of two hides three. The first message uses up two of them, the second
  // has no rows and goes as well, and one is skipped in the third.
  expect(applyRowBudget(messages, true, { budget: 2 })).toEqual({ hiddenMessages: 2, skippedRows: 1, hiddenRows: 3 })
  // One of three rows is hidden, which is the whole first message. The count is then used up, so
  // the message without rows stays.
  expect(applyRowBudget(messages, false, { budget: 2 })).toEqual({ hiddenMessages: 1, skippedRows: 0, hiddenRows: 1 })
  expect(applyRowBudget(messages, true, { budget: 5 }).hiddenRows).toBe(0)
  // A given `hidden` takes the place of the budget: one row goes, although all five would fit.
  expect(applyRowBudget(messages, true, { hidden: 1 })).toEqual({ hiddenMessages: 0, skippedRows: 1, hiddenRows: 1 })
  expect(hasTurnActivity({ assistantMessages: [answer([thought('a'), text('b')])] }, true)).toBe(false)
  expect(hasTurnActivity({ assistantMessages: messages }, false)).toBe(true)
})

const done = { created: 1, completed: 2 }
// A finished message ends the turn unless it stopped for tool calls. An error decides by itself: a
// retry notice means that more will come, while an abort ends the turn even with `tool-calls` as
// the finish.
test.each<[Partial<AssistantMessage>, boolean]>([
  [{}, false],
  [{ time: done, finish: 'tool-calls' }, false],
  [{ time: done, finish: 'stop', error: { type: 'SessionRetry', message: 'Later' } }, false],
  [{ time: done, finish: 'length' }, true],
  [{ time: done, finish: 'tool-calls', error: { type: 'aborted', message: 'aborted' } }, true],
])('%j ends its turn: %s', (fields, ends) => expect(findFinalAnswer([answer([text('a')], fields)]) !== undefined).toBe(ends))

test('a turn that nobody works on any more has ended with its tool calls, unless one of them is still to end', () => {
  expect(findFinalAnswer([answer([call('read')], { time: done, finish: 'tool-calls' })], true)).toBeDefined()
  // Without a completion time the answer stays open, even when `isOver` is true.
  expect(findFinalAnswer([answer([call('read')])], true)).toBeUndefined()
})

// Patches are in the order they were made, and the numbers are what remains between the first and
// the last state. In the first case 3 lines are added, then 2 more and 1 removed; the removed one
// was itself new, so 4 additions and no deletions are left. A line that only got another line
// ending still counts as changed.
test.each([
  ['a new file that is changed again', ['@@ -0,0 +1,3 @@\n+a\n+b\n+c', '@@ -1,3 +1,4 @@\n+x\n a\n-b\n+B\n c'], 4, 0],
  [
    'a line taken back, and an old one below it',
    ['@@ -1,2 +1,3 @@\n a\n+new\n b', '@@ -1,3 +1,3 @@\n+top\n a\n-new\n b', '@@ -2,2 +2,1 @@\n a\n-b'],
    1,
    1,
  ],
  ['a changed line that is changed back', ['@@ -1,2 +1,2 @@\n a\n-b\n+B', '@@ -1,2 +1,2 @@\n a\n-B\n+b'], 0, 0],
  [
    'a line that was broken for a moment, while a longer change was made below it',
    ['@@ -1,2 +1,2 @@\n a\n-b\n+B', '@@ -8 +8,2 @@\n-h\n+H\n+i', '@@ -1,2 +1,2 @@\n a\n-B\n+b'],
    2,
    1,
  ],
  [
    'a line that was broken beside a new one, and put right alone',
    ['@@ -1,3 +1,4 @@\n {\n-a,\n+a\n+new,\n b', '@@ -1,4 +1,4 @@\n {\n-a\n+a,\n new,\n b'],
    1,
    0,
  ],
  [
    'lines that have other ends now',
    ['@@ -1 +1 @@\n-a\r\n+a', '@@ -5 +5 @@\n-b\n\\ No newline at end of file\n+B', '@@ -5 +5 @@\n-B\n+b'],
    2,
    2,
  ],
])('what is left of %s', (_, patches, additions, deletions) => {
  expect(countNetChanges(patches)).toEqual({ additions, deletions })
})
