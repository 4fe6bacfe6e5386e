/*
 * Checks how stored OpenCode messages, tool calls and configuration become the application's
 * records, and how those records are then read: model references, one-line summaries, shortened
 * outputs and question cards. Most tests are tables of inputs with their expected results, and
 * several feed in data that breaks the client's types, to show that one odd entry does not spoil
 * its neighbours. `toStrictEqual` is used where a key that is present but undefined would be
 * wrong; `toMatchObject` where only some fields matter.
 */
import type { ConfigEntry, SessionMessageAssistant, SessionMessageAssistantTool, SessionMessageInfo } from '@opencode/client'
import { expect, test } from 'vitest'
import { parseModelReference } from '../model-reference'
import type { FilePart, ToolPart, ToolState } from '../records'
import { compactFinishedToolOutput, getCompactedOutputInfo } from '../tool-calls/finished-tool-output'
import { getHtmlQuestionCardState } from '../tool-calls/html-question-card'
import { summarizeToolCall } from '../tool-calls/tool-call-summary'
import { convertSessionMessage } from './convert-message'
import { deniesAnyProvider, integrationPolicies, mergeConfig } from './convert-records'
import { convertToolCall, readHalt } from './convert-tool-call'

/**
 * Shared by the finished states and their expected results, so a changed time shows up as a
 * difference.
 */
const time = { start: 1, end: 2 }

/**
 * The id is the one `toolPartId` makes for call "c", so the result can be compared with a
 * converted part as a whole.
 */
function toolPart(tool: string, state: ToolState): ToolPart {
  return { id: 'tool:c', sessionID: 's', messageID: 'm', type: 'tool', callID: 'c', tool, state }
}

// ---- conversion; what events and history have in common is tested with the events

test('while an answer is being written only its last text is open', () => {
  const call: SessionMessageAssistantTool = {
    type: 'tool',
    id: 'c',
    name: 'read',
    state: { status: 'streaming', input: '{"p' },
    time: { created: 11 },
  }
  const message: SessionMessageAssistant = {
    id: 'm',
    type: 'assistant',
    time: { created: 10 },
    agent: 'build',
    model: { providerID: 'lab', id: 'x' },
    content: [{ type: 'text', text: 'a' }, call, { type: 'text', text: 'b' }],
  }
  const parts = convertSessionMessage(message, 's')?.parts
  // The texts have no times of their own and take the message's 10. "a" is followed by more
  // content, so it is closed with end 10; "b" is last and has no end. The tool part keeps its
  // times in its state, so the map gives its type.
  expect(parts?.map((part) => ('time' in part ? part.time : part.type))).toEqual([{ start: 10, end: 10 }, 'tool', { start: 10 }])
  // The input is still broken JSON, so it stays as text in `raw` while `input` is empty.
  expect(parts?.[1]).toStrictEqual(toolPart('read', { status: 'pending', input: {}, raw: '{"p' }))
})

// A call that never ran has only `created`, so 1 serves as both start and end. Once it ran, `ran`
// counts and not `created`: 3 to 5.
test.each([
  [{ created: 1 }, { start: 1, end: 1 }],
  [
    { created: 1, ran: 3, completed: 5 },
    { start: 3, end: 5 },
  ],
])('a failed call with the times %j and no content has no output at all', (times, expected) => {
  const call: SessionMessageAssistantTool = {
    type: 'tool',
    id: 'c',
    name: 'read',
    time: times,
    state: { status: 'error', input: {}, error: { type: 'x', message: 'No' } },
  }
  expect(convertToolCall(call, { sessionID: 's', messageID: 'm' }).state).toStrictEqual({
    status: 'error',
    input: {},
    error: 'No',
    time: expected,
  })
})

// Each row is laid over a sound call: an unknown status, metadata that is null, a name that is a
// number with no times. All must come out as completed. In the last row the start of 1 has to come
// from the message.
test.each([
  { state: { status: 'paused', input: {} } },
  { state: { status: 'completed', input: {}, metadata: null } },
  { name: 7, time: undefined },
])('a call that has %j costs nothing but itself', (odd) => {
  const call = { type: 'tool', id: 'c', name: 'read', time: { created: 1 }, state: { status: 'completed', input: {} }, ...odd }
  const text = { type: 'text', text: 'Done' }
  const message = { id: 'm', type: 'assistant', time: { created: 1 }, agent: 'build', model: {}, content: [call, text] }
  const parts = convertSessionMessage(message as unknown as SessionMessageInfo, 's')!.parts
  // Matching an array also checks its length, so the odd call is neither dropped nor doubled, and
  // the text after it survives.
  expect(parts).toMatchObject([{ tool: expect.any(String), state: { status: 'completed', time: { start: 1 } } }, text])
})

test('an attachment without content or place costs nothing but itself', () => {
  const message = { id: 'm', type: 'user', time: { created: 1 }, text: 'Look', files: [{ mime: 'image/png' }] }
  // The file has neither content nor a place, yet it remains a part, so the user still sees that
  // something was attached.
  expect(convertSessionMessage(message as unknown as SessionMessageInfo, 's')!.parts).toMatchObject([{ text: 'Look' }, { type: 'file' }])
})

// Undefined marks an ordinary fault. "question.empty" shows that the part before the dot does not
// decide: "question.dismissed" is a refusal.
test.each([
  ['permission.refused', 'refused'],
  ['question.dismissed', 'refused'],
  ['aborted', 'stopped'],
  ['question.empty', undefined],
  ['file.missing', undefined],
])('a call that ended with "%s" was held up, not at fault: %s', (type, halt) => expect(readHalt({ type, message: 'No' })).toBe(halt))

test('a failed compaction has an empty summary, and an unknown kind of message is nothing', () => {
  const failed = {
    id: 'm',
    type: 'compaction',
    time: { created: 1 },
    status: 'failed',
    reason: 'auto',
    error: { type: 'x', message: 'No' },
  } as const
  expect(convertSessionMessage(failed, 's')?.message).toMatchObject({ status: 'failed', summary: '', error: failed.error })
  // This null is what `updateMessage` turns into an empty list of events.
  expect(convertSessionMessage({ ...failed, type: 'from the future' } as unknown as SessionMessageInfo, 's')).toBeNull()
})

test('later configuration files override earlier ones; what any of them forbids counts unless it is allowed again', () => {
  const deny = (resource: string) => ({ action: 'provider.use', resource, effect: 'deny' }) as const
  const allow = { action: 'provider.use', resource: 'lab', effect: 'allow' } as const
  const entries: ConfigEntry[] = [
    {
      type: 'document',
      info: {
        model: 'a/b',
        default_agent: 'plan',
        mcp: { servers: { x: { type: 'remote', url: 'u' } } },
        experimental: { policies: [deny('lab'), { action: 'tool.use', resource: 'shell', effect: 'deny' }] },
      },
    },
    { type: 'directory', path: '/x' },
    { type: 'document', info: { model: 'c/d', mcp: { timeout: { startup: 1 } } } },
  ]
  // The second document's model wins, while `default_agent` stays because only the first sets it.
  // `mcp` is merged in depth: servers from one file, timeout from the other. The directory entry
  // adds nothing.
  expect(mergeConfig(entries)).toMatchObject({
    model: 'c/d',
    default_agent: 'plan',
    mcp: { servers: { x: { url: 'u' } }, timeout: { startup: 1 } },
  })
  expect(deniesAnyProvider(integrationPolicies(entries))).toBe(true)
  // The list is changed in place, so the check before must come first. The permission stands under
  // `policies` and the ban under `experimental.policies`, so both places have to be read.
  entries.push({ type: 'document', info: { policies: [allow] } })
  expect(deniesAnyProvider(integrationPolicies(entries))).toBe(false)
})

// ---- reading records

test.each([
  [' lab/large ', undefined, { providerID: 'lab', modelID: 'large' }],
  ['lab/vendor/large#high', 'low', { providerID: 'lab', modelID: 'vendor/large', variant: 'high' }],
  ['lab/large', ' low ', { providerID: 'lab', modelID: 'large', variant: 'low' }],
  ['lab/large#', 'low', { providerID: 'lab', modelID: 'large' }],
  ['lab/large#a#b', undefined, { providerID: 'lab', modelID: 'large' }],
  ['la#b/large', undefined, null],
  ['/large', undefined, null],
  ['lab/', undefined, null],
  ['large', undefined, null],
])('the model reference %j with %j', (text, fallback, expected) => {
  // A variant in the text beats the fallback. A bare "#" counts as a choice of none, so "low" is
  // not used either. Only the first slash splits: "lab/vendor/large" has the model "vendor/large".
  expect(parseModelReference(text, fallback)).toEqual(expected)
})

test.each([
  ['bash', { command: 'npm test\nnpm run build' }, {}, { kind: 'text', value: 'npm test' }],
  ['shell', {}, {}, null],
  [
    'execute',
    { code: 'go()' },
    { calls: [{ tool: 'read' }, { tool: 'grep' }, { tool: 'grep' }, { tool: 'glob' }, { tool: 'edit' }] },
    {
      kind: 'tools',
      calls: [
        { name: 'read', count: 1 },
        { name: 'grep', count: 2 },
        { name: 'glob', count: 1 },
      ],
      overflow: 1,
    },
  ],
  [
    'patch',
    { patchText: '*** Begin Patch\n*** Update File: a.ts\n*** Add File: b.ts\n' },
    {},
    { kind: 'files', count: 2, files: ['a.ts', 'b.ts'] },
  ],
  ['patch', {}, { files: [{ file: 'a.ts', movePath: 'c.ts' }] }, { kind: 'path', value: 'c.ts' }],
  ['edit', { file_path: 'a.ts' }, {}, { kind: 'path', value: 'a.ts' }],
  ['skill', { id: 'css' }, { name: 'Styles' }, { kind: 'text', value: 'Styles' }],
  ['question', { questions: [{}, {}] }, {}, { kind: 'questions', count: 2 }],
  ['question', { questions: [] }, {}, null],
  ['mcp_tool', { description: ' ', path: '/a' }, {}, { kind: 'path', value: '/a' }],
  ['read', null, undefined, null],
] as const)('the call %s of %j in one line', (tool, input, metadata, expected) => {
  // Of the four tool names in "execute" three are listed, with both "grep" calls counted together,
  // and "edit" goes into the overflow. For a moved file the new path is shown, and a blank
  // description gives way to the path.
  expect(summarizeToolCall(tool, input, metadata)).toEqual(expected)
})

const attachment: FilePart = { id: 'f', sessionID: 's', messageID: 'm', type: 'file', mime: 'image/png', url: 'data:,' }

test('long outputs of finished calls are dropped, and their length is kept', () => {
  const done = toolPart('read', { status: 'completed', input: {}, output: 'hello', metadata: { a: 1 }, time })
  const dropped = compactFinishedToolOutput(done)
  // "hello" has 5 characters. The count joins the metadata that was there, so `a` survives.
  expect(dropped.state).toStrictEqual({
    status: 'completed',
    input: {},
    output: '',
    metadata: { a: 1, morvalenOutput: { chars: 5 } },
    time,
  })
  expect(getCompactedOutputInfo(dropped)).toEqual({ chars: 5 })
  const failed = toolPart('shell', { status: 'error', input: {}, error: 'No', output: 'hello', time })
  // A failed call loses its `output` key altogether, whereas a completed one keeps an empty
  // string.
  expect(compactFinishedToolOutput(failed).state).toStrictEqual({
    status: 'error',
    input: {},
    error: 'No',
    metadata: { morvalenOutput: { chars: 5 } },
    time,
  })
  // Attachments are dropped as well, so a call with files is shortened even when its output is
  // empty, with a count of 0.
  const withFiles = toolPart('read', { status: 'completed', input: {}, output: '', attachments: [attachment], time })
  expect(compactFinishedToolOutput(withFiles).state).toStrictEqual({
    status: 'completed',
    input: {},
    output: '',
    metadata: { morvalenOutput: { chars: 0 } },
    time,
  })
  // `toBe` demands the very same object back: for a call already shortened, for an edit, for one
  // with nothing to drop and for one still running. Shortening twice therefore does not overwrite
  // the count of 5 with 0.
  for (const kept of [
    dropped,
    toolPart('edit', { status: 'completed', input: {}, output: 'hello', time }),
    toolPart('read', { status: 'completed', input: {}, output: '', time }),
    toolPart('read', { status: 'running', input: {}, time: { start: 1 } }),
  ])
    expect(compactFinishedToolOutput(kept)).toBe(kept)
})

test.each([
  [{ status: 'running', time: { start: 1 } }, true, 'waiting'],
  [{ status: 'error', error: 'No', time }, true, 'unanswered'],
  [{ status: 'error', error: 'No', time }, false, undefined],
  [{ status: 'completed', output: '', time, metadata: { morvalen: { ok: true } } }, true, 'show'],
  [{ status: 'completed', output: '', time, metadata: { morvalen: { ok: true, answer: { answered: false } } } }, true, 'answered-in-chat'],
  [
    {
      status: 'completed',
      output: '',
      time,
      metadata: { morvalen: { ok: true, answer: { answered: true, summary: 'A', data: 1 } } },
    },
    true,
    'answered',
  ],
  [{ status: 'completed', output: '', time, metadata: { morvalen: { ok: false } } }, true, undefined],
])('a page whose call is %j (waits for an answer: %s) shows as %s', (state, awaitAnswer, kind) => {
  const input = { html: '<p>', title: 'Choose', awaitAnswer }
  // The arguments may come directly or wrapped in `parameters`; both must give the same card.
  for (const sent of [input, { parameters: input }]) {
    expect(getHtmlQuestionCardState('morvalen_render', { ...state, input: sent } as ToolState)?.ask.kind).toBe(kind)
  }
  // The same state under another tool's name gives no card, so the name decides before the
  // metadata does.
  expect(getHtmlQuestionCardState('read', { ...state, input } as ToolState)).toBeNull()
})
