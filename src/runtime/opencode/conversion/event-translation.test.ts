/*
 * Checks that OpenCode's events, once translated, tell the same story as its message list. The
 * main test plays one session as a stream of events into a history, converts the listed messages
 * of the same session and compares the two. The other tests send single events and look at what
 * comes out: patches, ends of runs, shells, and the folder that an event belongs to. The numbers
 * given to the events serve as their times and ids, so expected values can be traced back to the
 * event that caused them.
 */
import type { SessionMessageInfo, V2Event } from '@opencode/client'
import { expect, test } from 'vitest'
import { applyToHistory, type History, withoutTextTimes } from '../test-history'
import { convertSessionMessage } from './convert-message'
import { unwrapOpenCodePayload } from './event-translation'

/**
 * Ties the data to the event's name, so an event in this test with fields of another kind does not
 * compile.
 */
type DataOf<Type extends V2Event['type']> = Extract<V2Event, { type: Type }>['data']

const sessionID = 'ses_1'

/** Event number n happens at time n and has the id evt_n. */
function event<Type extends V2Event['type']>(n: number, type: Type, data: DataOf<Type>): V2Event {
  // The cast is needed because the compiler cannot match a generic type and its data to one member
  // of the union. Each event lies in `/repo`, which the folder test below relies on.
  return { id: `evt_${n}`, created: n, type, data, location: { directory: '/repo' } } as unknown as V2Event
}

/**
 * Leaves out the folder, which has a test of its own.
 */
function translate(...sent: Parameters<typeof event>) {
  return unwrapOpenCodePayload(event(...sent)).events
}

/**
 * `id` is the model's id within its provider; message records call it `modelID`, while a switch of
 * model keeps this form.
 */
const model = { providerID: 'lab', id: 'large', variant: 'high' }
const tokens = { input: 5, output: 6, reasoning: 0, cache: { read: 1, write: 2 } }
/**
 * The ended form of the shell. Tests that need a running one override `status`. With empty
 * `metadata` it names no session, and `started` is 40 to agree with event 40.
 */
const shell = {
  id: 'sh_1',
  status: 'exited',
  command: 'ls',
  cwd: '/repo',
  shell: 'sh',
  file: '',
  exit: 0,
  metadata: {},
  time: { started: 40 },
} as const
const shellOutput = { output: 'a\n', cursor: 2, size: 2, truncated: false }
/**
 * With an inline source there is no URI to point to, so the part's address is built from `data`
 * and `mime`.
 */
const photo = { data: 'aGk=', mime: 'image/png', name: 'a.png', source: { type: 'inline' } } as const
/**
 * The same error ends the second step and, in a test further down, a whole run.
 */
const failure = { type: 'provider', message: 'Overloaded', status: 529 }
/**
 * Events of a step name the assistant message they write to. Spreading this into them keeps the
 * first step on `msg_a` and the second on `msg_b`.
 */
const step = { sessionID, assistantMessageID: 'msg_a' }
const second = { sessionID, assistantMessageID: 'msg_b' }

/** One session as it was watched... */
const live: V2Event[] = [
  event(1, 'session.agent.selected', { sessionID, agent: 'plan', previous: 'build' }),
  event(2, 'session.inbox.enqueued', {
    sessionID,
    inboxID: 'msg_user',
    item: {
      type: 'user',
      delivery: 'queue',
      payload: {
        text: 'Look',
        files: [photo],
        agents: [{ name: 'explore', mention: { start: 0, end: 2, text: '@e' } }],
        metadata: { a: 1 },
      },
    },
  }),
  event(3, 'session.inbox.enqueued', {
    sessionID,
    inboxID: 'msg_note',
    item: { type: 'synthetic', delivery: 'queue', payload: { text: 'Context', description: 'A file' } },
  }),
  event(4, 'session.inbox.enqueued', {
    sessionID,
    inboxID: 'msg_gone',
    item: { type: 'user', delivery: 'queue', payload: { text: 'Never mind' } },
  }),
  event(5, 'session.inbox.cancelled', { sessionID, inboxID: 'msg_gone' }),
  event(6, 'session.inbox.delivered', { sessionID, inboxID: 'msg_user' }),
  event(10, 'session.step.started', { ...step, agent: 'plan', model, snapshot: 's1', started: 8 }),
  event(11, 'session.retry.scheduled', { ...step, attempt: 1, at: 12, error: failure }),
  event(13, 'session.reasoning.started', { ...step, ordinal: 0 }),
  event(14, 'session.reasoning.delta', { ...step, ordinal: 0, delta: 'Hm' }),
  event(15, 'session.reasoning.ended', { ...step, ordinal: 0, text: 'Hm.' }),
  event(16, 'session.text.started', { ...step, ordinal: 0 }),
  event(17, 'session.text.delta', { ...step, ordinal: 0, delta: 'I ' }),
  event(18, 'session.text.delta', { ...step, ordinal: 0, delta: 'look' }),
  event(19, 'session.text.ended', { ...step, ordinal: 0, text: 'I look' }),
  event(20, 'session.tool.input.started', { ...step, id: 'call_1', name: 'render_chart' }),
  event(21, 'session.tool.input.delta', { ...step, id: 'call_1', delta: '{"a"' }),
  event(22, 'session.tool.input.ended', { ...step, id: 'call_1', text: '{"a":1}' }),
  event(23, 'session.tool.called', { ...step, id: 'call_1', input: { a: 1 }, executed: false }),
  event(24, 'session.tool.progress', { ...step, id: 'call_1', metadata: { done: 1 } }),
  event(25, 'session.tool.success', {
    ...step,
    id: 'call_1',
    executed: false,
    metadata: { done: 2 },
    content: [
      { type: 'text', text: 'one' },
      { type: 'file', uri: 'data:image/png;base64,aGk=', mime: 'image/png', name: 'c.png' },
      { type: 'text', text: 'two' },
    ],
  }),
  event(26, 'session.text.started', { ...step, ordinal: 1 }),
  event(27, 'session.text.ended', { ...step, ordinal: 1, text: 'Done' }),
  event(28, 'session.step.ended', { ...step, finish: 'tool-calls', cost: 0.5, tokens, snapshot: 's2', files: ['a.ts'] }),
  event(30, 'session.step.started', { ...second, agent: 'plan', model: { providerID: 'lab', id: 'small' }, started: 30 }),
  event(31, 'session.tool.input.started', { ...second, id: 'call_2', name: 'edit' }),
  event(32, 'session.tool.called', { ...second, id: 'call_2', input: { path: 'a.ts' }, executed: true }),
  event(33, 'session.tool.failed', { ...second, id: 'call_2', executed: true, error: { type: 'tool', message: 'No such file' } }),
  event(34, 'session.step.failed', { ...second, error: failure }),
  event(40, 'session.shell.started', { sessionID, shell: { ...shell, status: 'running', exit: undefined } }),
  event(41, 'session.shell.ended', { sessionID, shell, output: shellOutput }),
  event(50, 'session.compaction.started', { sessionID, reason: 'manual', inputID: 'msg_compaction' }),
  event(51, 'session.compaction.delta', { sessionID, text: 'So ' }),
  event(52, 'session.compaction.delta', { sessionID, text: 'far' }),
  event(53, 'session.compaction.ended', { sessionID, reason: 'manual', text: 'So far.', cost: 0.1, tokens }),
  event(60, 'session.skill.activated', { sessionID, id: 'css', name: 'CSS', text: 'Write CSS' }),
  event(61, 'session.instructions.updated', { sessionID, delta: { 'AGENTS.md': 'x' }, text: 'Be kind' }),
  event(62, 'session.instructions.updated', { sessionID, delta: { 'AGENTS.md': 'removed' } }),
  event(63, 'session.model.selected', { sessionID, model, previous: { providerID: 'lab', id: 'small' } }),
]

/** ... and as the message list tells it afterwards. */
const listed: SessionMessageInfo[] = [
  { id: 'msg_1', type: 'agent-switched', time: { created: 1 }, agent: 'plan', previous: 'build' },
  {
    id: 'msg_user',
    type: 'user',
    time: { created: 6 },
    text: 'Look',
    metadata: { a: 1 },
    files: [photo],
    agents: [{ name: 'explore', mention: { start: 0, end: 2, text: '@e' } }],
  },
  { id: 'msg_note', type: 'synthetic', time: { created: 3 }, text: 'Context', description: 'A file' },
  {
    id: 'msg_a',
    type: 'assistant',
    time: { created: 8, completed: 28 },
    agent: 'plan',
    model,
    finish: 'tool-calls',
    cost: 0.5,
    tokens,
    snapshot: { start: 's1', end: 's2', files: ['a.ts'] },
    content: [
      { type: 'reasoning', text: 'Hm.', time: { created: 13, completed: 15 } },
      { type: 'text', text: 'I look' },
      {
        type: 'tool',
        id: 'call_1',
        name: 'render_chart',
        executed: false,
        time: { created: 20, ran: 23, completed: 25 },
        state: {
          status: 'completed',
          input: { a: 1 },
          metadata: { done: 2 },
          content: [
            { type: 'text', text: 'one' },
            { type: 'file', uri: 'data:image/png;base64,aGk=', mime: 'image/png', name: 'c.png' },
            { type: 'text', text: 'two' },
          ],
        },
      },
      { type: 'text', text: 'Done' },
    ],
  },
  {
    id: 'msg_b',
    type: 'assistant',
    time: { created: 30, completed: 34 },
    agent: 'plan',
    model: { providerID: 'lab', id: 'small' },
    finish: 'error',
    error: failure,
    content: [
      {
        type: 'tool',
        id: 'call_2',
        name: 'edit',
        executed: true,
        time: { created: 31, ran: 32, completed: 33 },
        state: { status: 'error', input: { path: 'a.ts' }, error: { type: 'tool', message: 'No such file' } },
      },
    ],
  },
  {
    id: 'msg_40',
    type: 'shell',
    time: { created: 40, completed: 41 },
    shellID: 'sh_1',
    command: 'ls',
    status: 'exited',
    exit: 0,
    output: shellOutput,
  },
  {
    id: 'msg_compaction',
    type: 'compaction',
    time: { created: 50 },
    status: 'completed',
    reason: 'manual',
    summary: 'So far.',
    cost: 0.1,
    tokens,
  },
  { id: 'msg_60', type: 'skill', time: { created: 60 }, skill: 'css', name: 'CSS', text: 'Write CSS' },
  { id: 'msg_61', type: 'system', time: { created: 61 }, text: 'Be kind', description: 'Instructions updated: AGENTS.md' },
  { id: 'msg_63', type: 'model-switched', time: { created: 63 }, model, previous: { providerID: 'lab', id: 'small' } },
]

// Both ways must agree on ids, too. A message that comes from a lone event is named after it, so
// `evt_1` gives `msg_1` and `evt_40` gives `msg_40`. Messages from the inbox keep their inbox id,
// and the compaction takes its `inputID`.
test('a session that was watched equals the same session read from its history', () => {
  // Some times do not follow the first event: `msg_user` is queued at 2 but counts from its
  // delivery at 6, and `msg_a` counts from `started`, 8, though its event comes at 10. The
  // cancelled `msg_gone` and event 62, which has no text, must leave no message behind.
  const watched: History = new Map()
  // Applied in order to the same map, as later events complete earlier ones: the ended reasoning
  // `Hm.` replaces the streamed `Hm`, the tool's last metadata `{ done: 2 }` replaces `{ done: 1
  // }`, and the retry of event 11 is gone once the step has ended.
  for (const sent of live) applyToHistory(watched, unwrapOpenCodePayload(sent).events)
  // The assertion holds because the list has only kinds that `convertSessionMessage` knows; for
  // another kind it would return null.
  const read: History = new Map(listed.map((message) => [message.id, convertSessionMessage(message, sessionID)!]))
  // The times of texts are taken out on both sides, because the list has none for texts and the
  // conversion fills in those of the message. The strict comparison also fails when one side has a
  // field set to undefined that the other lacks.
  expect(withoutTextTimes(watched)).toStrictEqual(withoutTextTimes(read))
})

// Each row holds the arguments for `event` and the properties expected from it, as one object or
// as a list where one event becomes several, as with the cleared revert. Times come from the
// event's number: archiving at 5 gives `archived: 5`, and a shell that exits at 7 gives `endedAt:
// 7`. A deleted shell has an empty `end`, since its event tells neither status nor exit code.
test.each([
  [[1, 'session.renamed', { sessionID, title: 'New' }], { sessionID, patch: { title: 'New' } }],
  [[5, 'session.archived', { sessionID }], { sessionID, patch: { time: { archived: 5 } } }],
  [
    [1, 'session.revert.cleared', { sessionID }],
    [
      { sessionID, patch: { revert: null } },
      { sessionID, at: 1, revert: null },
    ],
  ],
  [[1, 'form.replied', { id: 'frm_1', sessionID, answer: { name: 'Corner' } }], { sessionID, formID: 'frm_1', answer: { name: 'Corner' } }],
  [[1, 'permission.replied', { sessionID, requestID: 'per_1', reply: 'once' }], { sessionID, requestID: 'per_1' }],
  [[7, 'shell.exited', { id: 'sh_1', exit: 3, status: 'exited' }], { shellID: 'sh_1', end: { status: 'exited', exit: 3 }, endedAt: 7 }],
  [[7, 'shell.deleted', { id: 'sh_1' }], { shellID: 'sh_1', end: {}, endedAt: 7 }],
  [[1, 'models-dev.refreshed', {}], { kind: 'model' }],
] as [Parameters<typeof event>, object][])('%j becomes %j', (sent, properties) => {
  // Only the properties are compared, not the types of the events. `flat` turns a single object
  // and a list into the same form.
  expect(translate(...sent).map((one) => one.properties)).toEqual([properties].flat())
})

test('how a run ended goes into the session, except when OpenCode shut down and will go on', () => {
  // Keeps type and properties together, because here the kind of event and the order matter as
  // much as the content.
  const ends = (...sent: Parameters<typeof event>) => translate(...sent).map(({ type, properties }) => [type, properties])
  // The event happens at 9, so the session counts as both updated and idle since 9.
  const patch = (outcome: string) => ['session.patched', { sessionID, patch: { outcome, time: { updated: 9, idle: 9 } } }]
  // The patch comes before the idle event, so whoever reacts to the end of the run can already
  // find the outcome in the session.
  expect(ends(9, 'session.execution.succeeded', { sessionID })).toEqual([patch('succeeded'), ['session.idle', { sessionID }]])
  // A failed run is closed by `session.error`, with no `session.idle` beside it.
  expect(ends(9, 'session.execution.failed', { sessionID, error: failure })).toEqual([
    patch('failed'),
    ['session.error', { sessionID, error: failure }],
  ])
  const interrupted = ['session.idle', { sessionID, outcome: 'interrupted' }]
  expect(ends(9, 'session.execution.interrupted', { sessionID, reason: 'user' })).toEqual([patch('interrupted'), interrupted])
  // No patch here: the run will go on, so the session must not get an outcome. `isShutdown` lets a
  // listener tell this pause from an interruption by the user.
  expect(ends(9, 'session.execution.interrupted', { sessionID, reason: 'shutdown' })).toEqual([
    ['session.idle', { sessionID, outcome: 'interrupted', isShutdown: true }],
  ])
})

test('a new session has no absent fields, and a move takes the old subpath away', () => {
  // `slug` and `version` have no place in the session record and must not turn up in it.
  const created = { sessionID, projectID: 'p', location: { directory: '/repo' }, slug: 's', version: '2' }
  // The event has no title, cost or tokens, so they start out empty or at zero, and both times are
  // that of the event, 4. The strict comparison would also fail on a field that is present but
  // undefined, such as `parentID`.
  expect(translate(4, 'session.created', created)[0]?.properties).toStrictEqual({
    info: {
      id: sessionID,
      title: '',
      directory: '/repo',
      projectID: 'p',
      cost: 0,
      tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
      time: { created: 4, updated: 4 },
    },
  })
  // `subpath` is null and not just missing: a patch that left it out would say nothing about it,
  // and the old subpath would stay beside the new directory.
  expect(translate(5, 'session.moved', { sessionID, projectID: 'q', location: { directory: '/other' } })[0]?.properties).toEqual({
    sessionID,
    patch: { directory: '/other', projectID: 'q', subpath: null },
  })
})

test('a background shell shows only when OpenCode says whose it is', () => {
  const running = { ...shell, status: 'running' as const }
  // `metadata` is empty, so there is no session to show the shell in, and the event is dropped
  // although the shell is running.
  expect(translate(1, 'shell.created', { info: running })).toEqual([])
  const owned = { ...running, metadata: { sessionID } }
  // `startedAt` is the shell's own start, 40, and not the time of the event, 1.
  expect(translate(1, 'shell.created', { info: owned })[0]?.properties).toEqual({ shell: { ...owned, sessionID, startedAt: 40 } })
})

test("the folder is the frame's, else the event's, else none in particular; unknown events say nothing", () => {
  const branch = event(1, 'vcs.branch.updated', { branch: 'main' })
  // The event itself says `/repo`, so this shows that the frame wins when both name a folder.
  expect(unwrapOpenCodePayload(branch, '/frame').directory).toBe('/frame')
  expect(unwrapOpenCodePayload(branch).directory).toBe('/repo')
  // Has neither a frame nor a location, which leaves `global`. The event itself is passed on
  // unchanged.
  const shutdown = { type: 'location.shutdown' as const, properties: {} }
  expect(unwrapOpenCodePayload(shutdown)).toEqual({ directory: 'global', events: [shutdown] })
  // `session.idle` is a name that the translation gives out, not one it accepts. `toString` is
  // inherited by every plain object, so looking up a handler by type must not mistake it for a
  // known event.
  for (const type of ['session.idle', 'toString', 'some.new.event']) {
    expect(unwrapOpenCodePayload({ ...branch, type, data: {} } as unknown as V2Event).events).toEqual([])
  }
})
