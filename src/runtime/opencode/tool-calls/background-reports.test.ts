/*
 * Checks the readers of background reports on small message lists, oldest first. The stop notes
 * come from the real builders, so builders and readers must agree on the metadata for these tests
 * to pass.
 */
import { expect, test } from 'vitest'
import type { MessageRecord } from '../records'
import { findShellCompletion, findShellStop, findSubagentRun, hasUserStoppedSubagent, isFailedShellCompletion } from './background-reports'
import { buildShellsStoppedNote, buildSubagentStoppedNote } from './stop-notes'

/**
 * The one number serves as id and as time of creation.
 */
const note = (created: number, text: string, metadata: object) => {
  return { id: `m${created}`, sessionID: 's', role: 'synthetic', text, metadata, time: { created } } as MessageRecord
}

test.each([
  [{ status: 'exited', exit: 0 }, false],
  [{ status: 'exited', exit: 2 }, true],
  [{ status: 'exited' }, false],
  [{ status: 'timeout' }, true],
  [{ status: 'killed' }, true],
])('a shell that ended with %j has failed: %s', (end, expected) => {
  // The newer message belongs to shell "b" and has to be passed over. The end is 5 and not the
  // creation time 1, as the metadata's own time goes first.
  const messages = [
    note(1, 'output', { source: 'shell', shellID: 'a', endedAt: 5, ...end }),
    note(2, '', { source: 'shell', shellID: 'b' }),
  ]
  const completion = findShellCompletion(messages, 'a')!
  expect(completion).toEqual({ ...end, endedAt: 5, output: 'output' })
  expect(isFailedShellCompletion(completion)).toBe(expected)
})

test('finds what the user stopped, and the newest report of a subagent', () => {
  const shells = buildShellsStoppedNote(
    [
      { shellID: 'a', command: 'x' },
      { shellID: 'b', command: 'y' },
    ],
    7,
  )
  const subagent = buildSubagentStoppedNote('child')
  const report = (state: string) => ({ source: 'subagent', sessionID: 'child', state })
  const messages = [
    note(1, shells.text, shells.metadata),
    note(2, subagent.text, subagent.metadata),
    note(3, '', report('running')),
    note(4, 'Done', report('completed')),
    note(5, '', { source: 'subagent', sessionID: 'child', state: 'unheard of' }),
  ]
  // The 7 comes out of the note's metadata; its message was created at 1.
  expect([findShellStop(messages, 'b'), findShellStop(messages, 'c')]).toEqual([{ stoppedAt: 7 }, undefined])
  expect([hasUserStoppedSubagent(messages, 'child'), hasUserStoppedSubagent(messages, 'other')]).toEqual([true, false])
  // Message 5 is newer, but its state is unknown, so the report of message 4 counts.
  expect(findSubagentRun(messages, 'child')).toEqual({ childSessionID: 'child', state: 'completed', output: 'Done', reportedAt: 4 })
})
