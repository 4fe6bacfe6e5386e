/*
 * Checks two pure functions on hand-made records, with nothing rendered: the one that lays the
 * state of a background shell over its launching call, and the one that picks the session of a
 * subagent. Each table row is one case, and its first column also fills in the test name.
 */
import { expect, it } from 'vitest'
import { translate } from '../../../i18n/translate'
import type { SessionRecord, ToolPart } from '../../../runtime/opencode/records'
import { getCompactedOutputInfo, compactFinishedToolOutput } from '../../../runtime/opencode/tool-calls/finished-tool-output'
import { applyBackgroundShellOverlay, type BackgroundShellState } from './background-overlays'
import { matchSubagentSession } from './subagent-session'

const call = (tool: string, metadata: Record<string, unknown>) =>
  ({
    id: 'other',
    type: 'tool',
    tool,
    state: { status: 'completed', input: {}, output: 'Started', metadata, time: { start: 100, end: 101 } },
  }) as ToolPart

/**
 * The end at 50 lies before the launch's start at 100. The case for exit code 0 expects an end of
 * 100, so a call is not shown as ending before it began.
 */
const finished = (exit: number) => ({ kind: 'finished', completion: { status: 'exited', exit, endedAt: 50, output: 'all' } }) as const

it.each<[BackgroundShellState, object]>([
  [
    { kind: 'running', output: 'so far' },
    { status: 'running', metadata: { output: 'so far' } },
  ],
  [finished(0), { status: 'completed', output: 'all', time: { end: 100 } }],
  [finished(2), { error: 'The command exited with code 2.', output: 'all' }],
  [
    { kind: 'stopped', endedAt: 300, output: 'Stopped' },
    { status: 'completed', output: 'Stopped', time: { end: 300 } },
  ],
])('shows a background shell that is %j, also after the output of its launch was dropped', (overlay, state) => {
  // The launch is compacted first, so the overlay has to bring its own output and also clear the
  // mark of a dropped one, which the last expectation checks.
  const launch = compactFinishedToolOutput(call('shell', { background: true, shellID: 'sh' }))
  const shown = applyBackgroundShellOverlay(launch, overlay, (key, params) => translate({}, key, params))
  expect(shown.state).toMatchObject(state)
  expect(getCompactedOutputInfo(shown)).toBeNull()
})

const child = (id: string, more: object = {}) => {
  return { id, parentID: 'parent', agent: 'explore', title: id, time: { created: 100 }, ...more } as SessionRecord
}

// In the first case only 'a' passes: 'b' has another parent, 'c' another agent, and 'd' was
// created at 99, before the call began at 100. In the second, 'b' has no agent, which does not
// rule it out, so the title decides.
it.each([
  [
    'the only one',
    [child('a'), child('b', { parentID: 'else' }), child('c', { agent: 'general' }), child('d', { time: { created: 99 } })],
    'a',
  ],
  ['the one named like the task', [child('a'), child('b', { title: 'Task', agent: undefined })], 'b'],
  ['none of two alike', [child('a', { title: 'Task' }), child('b', { title: 'Task' })], undefined],
  ['none that another call has named', [child('taken')], undefined],
])('takes for the session of a subagent %s', (_, sessions, id) => {
  const siblingParts = [call('task', { sessionID: 'taken' })]
  const own = { parentSessionID: 'parent', partID: 'own', startedAt: 100, agent: 'explore', description: 'Task' }
  expect(matchSubagentSession({ ...own, sessions, siblingParts })).toBe(id)
})
