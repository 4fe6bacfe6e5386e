/*
 * Checks which synthetic messages count as a session's report, and what remains of their text as
 * output.
 */
import { expect, test } from 'vitest'
import type { MessageRecord } from '../../runtime/opencode/records'
import { parseSyntheticSessionMessage } from './synthetic-session-report'

const metadata = { source: 'morvalen-session', sessionID: 's', state: 'completed' }

// In the first row one line break goes at each end of the wrapped text, so one of the two after
// "All done" stays. The third row's longer tag name is no wrapper, so its text stays whole.
test.each([
  ['<morvalen-session id="s">\nAll done\n\n</morvalen-session>\n', metadata, 'All done\n'],
  ['Bare text', { ...metadata, title: 'T' }, 'Bare text'],
  ['<morvalen-sessions>x</morvalen-session>', metadata, '<morvalen-sessions>x</morvalen-session>'],
  ['x', { ...metadata, state: 'running' }, null],
  ['x', { ...metadata, title: 7 }, null],
  ['x', { ...metadata, sessionID: '' }, null],
  ['x', undefined, null],
])('the message %j of %j reports %j', (text, given, output) => {
  const message = { id: 'm', sessionID: 'p', role: 'synthetic', text, metadata: given, time: { created: 5 } } as MessageRecord
  const report = parseSyntheticSessionMessage(message)
  if (output === null) expect(report).toBeNull()
  else expect(report).toMatchObject({ sessionID: 's', state: 'completed', output, reportedAt: 5 })
})
