/*
 * Checks, without any rendering, how the parts of an answer become a line about the agent's
 * activity, and how an idle session's messages, reported error and outcome become a trouble or
 * null. Small builders make partial records that are cast to the full types, so each case holds
 * only the fields that matter to it.
 */
import { describe, expect, it } from 'vitest'
import { translate, type Translate } from '../../../i18n/translate'
import type { MessageRecord, PartRecord, SessionRecord } from '../../../runtime/opencode/records'
import { describeMessageActivity } from './message-activity'
import { findSessionTrouble, readOutcomeFacts, summarizeLastMessage } from './session-trouble'

const t: Translate = (key, params) => translate({}, key, params)
const tool = (name: string, status: string, more = {}) => ({ type: 'tool', tool: name, state: { status, ...more } }) as PartRecord
/**
 * A part without an end is still being written: the open 'Well' gives 'composing', while the
 * finished 'Wait' leaves the line to the running command.
 */
const said = (type: string, text: string, end?: number) => ({ type, text, time: { end } }) as PartRecord
/**
 * Asks for an answer, yet only the running tool waits for one; with the same input a pending tool
 * is still drawing the page.
 */
const question = { title: 'Which?', html: '<p>Rye or spelt</p>', awaitAnswer: true }

// Each row holds a name, the parts, the expected text and the expected canBackground, which is
// true here only for the running bash command.
it.each<[string, PartRecord[], string, boolean]>([
  ['nothing yet', [said('text', ' ')], 'working', false],
  ['a thought', [said('reasoning', '')], 'thinking', false],
  ['a text after a thought', [said('reasoning', 'So', 1), said('text', 'Well')], 'composing', false],
  ['a command behind a finished text', [tool('bash', 'running'), said('text', 'Wait', 1)], 'running a command', true],
  ['the second change of a file', [tool('write', 'completed'), tool('edit', 'pending')], 'editing files', false],
  ['a page that asks', [tool('morvalen_render', 'running', { input: question })], 'waiting for your answer', false],
  ['a page that is not there yet', [tool('morvalen_render', 'pending', { input: question })], 'drawing a page', false],
  ['a tool named like a member of every object', [tool('constructor', 'running')], 'using Constructor', false],
])('says what the agent does: %s', (_, parts, statusText, canBackground) => {
  expect(describeMessageActivity(parts, t)).toMatchObject({ statusText, canBackground })
})

describe('why an idle session says no more', () => {
  const message = (role: string, created: number, more = {}) => ({ role, time: { created }, ...more }) as MessageRecord
  const error = { name: 'api', message: 'Down', responseBody: null }
  type Case = { messages: MessageRecord[]; errorAt?: number; outcome?: string; parent?: PartRecord[] }

  it.each<[string, Case, object | null]>([
    ['it has answered', { messages: [message('user', 1), message('assistant', 2)] }, null],
    ['an error was reported', { messages: [message('user', 1)], errorAt: 2 }, { kind: 'failed', error }],
    ['the answer shows the error itself', { messages: [message('assistant', 1, { error })], errorAt: 2, outcome: 'failed' }, null],
    ['the user has written since the error', { messages: [message('user', 3)], errorAt: 2 }, { kind: 'unanswered', since: 3 }],
    ['the user has written since the run ended', { messages: [message('user', 11)], outcome: 'failed' }, { kind: 'unanswered' }],
    ['it was stopped', { messages: [message('user', 1), message('synthetic', 2)], outcome: 'interrupted' }, { kind: 'interrupted' }],
    [
      'its call in the parent failed',
      {
        messages: [message('user', 1)],
        outcome: 'failed',
        parent: [tool('subagent', 'error', { error: 'No model', metadata: { sessionID: 's' } })],
      },
      { kind: 'failed', text: 'No model' },
    ],
  ])('%s', (_, { messages, errorAt, outcome, parent = [] }, expected) => {
    // The run ended at 10, so a prompt created at 11 came after its outcome and is unanswered,
    // while one created at 1 leaves a failed or interrupted outcome standing.
    const session = { id: 's', outcome, time: { idle: 10 } } as SessionRecord
    const trouble = findSessionTrouble({
      recorded: errorAt ? { time: errorAt, error } : undefined,
      last: summarizeLastMessage(messages),
      outcome: readOutcomeFacts(session, messages, () => parent),
    })
    // A null case passes through && and demands exactly null; otherwise the listed fields must
    // match and more may be there.
    expect(trouble).toEqual(expected && expect.objectContaining(expected))
  })
})
