/*
 * Runs short message lists through the whole modeller and checks the rows that come out, often as
 * a one-line outline such as '[1 2] 3'. Builders make messages with short ids whose order matters,
 * since context finds its prompt by id. Other tests look at object identity, because unchanged
 * rows must stay the very same objects, and at the retry notice and the live row.
 */
import { describe, expect, it } from 'vitest'
import type { MessageRecord, MessageWithParts, PartRecord } from '../../../runtime/opencode/records'
import { projectLiveEntry } from './project-turns'
import type { RetryOverlay } from './retry-notice'
import { createTranscriptModeller, type TranscriptModel } from './transcript-model'
import type { TurnEntry } from './turn-types'

const text = (messageID: string, value: string): PartRecord => {
  return { id: `${messageID}:text`, sessionID: 's', messageID, type: 'text', text: value, time: {} }
}

function message(id: string, fields: object, value?: string): MessageWithParts {
  const info = { id, sessionID: 's', time: { created: 1 }, ...fields } as MessageRecord
  return { info, parts: value === undefined ? [] : [text(id, value)] }
}

const user = (id: string, value = 'Hello') => message(id, { role: 'user' }, value)
/**
 * The finish 'stop' ends a run, so a note after it can open the next turn; after 'tool-calls' the
 * run goes on and a note opens none.
 */
const answer = (id: string, finish = 'stop', value = 'Hi') => message(id, { role: 'assistant', finish }, value)
const step = (id: string) => answer(id, 'tool-calls')
const shell = (id: string) => message(id, { role: 'shell' })
const compaction = (id: string) => message(id, { role: 'compaction' })
const note = (id: string) => message(id, { role: 'synthetic', text: 'A shell has ended' })
/**
 * The metadata makes this message context to be folded into a prompt, where a note stays a plain
 * hidden message.
 */
const quote = (id: string) => {
  const metadata = { morvalenContext: { kind: 'chat-quote', quote: 'Quoted', text: '' } }
  return message(id, { role: 'synthetic', text: 'Quoted', metadata })
}

const options = { retryOverlay: null as RetryOverlay | null, showTurnChangedFiles: true, groupsActivity: true }
const model = (messages: MessageWithParts[], retryOverlay = options.retryOverlay) => {
  // A fresh modeller for each call, so no case inherits rows from another.
  return createTranscriptModeller()(messages, { ...options, retryOverlay })
}
const turnAt = ({ entries }: TranscriptModel, index: number) => (entries.at(index) as TurnEntry).turn

/** Turns in brackets. */
function outline({ entries }: TranscriptModel): string {
  const rows = entries.map((entry) => {
    return entry.kind === 'turn' ? `[${entry.turn.messages.map(({ info }) => info.id).join(' ')}]` : entry.message.info.id
  })
  return rows.join(' ')
}

describe('the rows of a transcript', () => {
  // In the compaction case the shown row 3 stays the parent although note 4 follows, so answer 5
  // gives [3 5]. Of two waking notes the later one opens the turn, giving [4 5].
  it.each<[string, MessageWithParts[], string]>([
    ['no messages', [], ''],
    ['answers whose prompt is not loaded', [answer('1'), user('2'), step('3'), answer('4')], '[2 3 4]'],
    ['commands between and after turns', [user('1'), answer('2'), shell('3'), user('4'), answer('5'), shell('6')], '[1 2] 3 [4 5] 6'],
    ['an empty prompt', [user('1', ' '), answer('2'), user('3', ''), answer('4')], '[1 2 3 4]'],
    ['an empty prompt below a command', [user('1'), answer('2'), shell('3'), user('4', ''), answer('5')], '[1 2] 3 [4 5]'],
    ['a run that goes on after a compaction', [user('1'), step('2'), compaction('3'), note('4'), answer('5')], '[1 2] [3 5]'],
    ['a note in the middle of a run', [user('1'), note('2'), step('3'), note('4'), answer('5'), note('6')], '[1 3 5]'],
    ['a note that wakes the agent', [user('1'), answer('2'), note('3'), note('4'), answer('5')], '[1 2] [4 5]'],
    ['a message that came twice', [user('1'), answer('2'), user('1'), user('3')], '[1 2] [3]'],
  ])('%s', (_, messages, expected) => expect(outline(model(messages))).toBe(expected))

  it('shows answers that nobody asked for once it is known that there is no prompt', () => {
    const messages = [step('1'), answer('2'), user('3'), answer('4')]
    expect(outline(createTranscriptModeller()(messages, { ...options, hasStart: true }))).toBe('[1 2] [3 4]')
    // The opening message is itself an answer and must be counted as one, so 1 and 2 make two.
    expect(turnAt(createTranscriptModeller()(messages, { ...options, hasStart: true }), 0).assistantMessages).toHaveLength(2)
  })

  it('shows context with the prompt it came with, from before and from after it, and over a step of the run that they steer', () => {
    // Quote 1 sorts before prompt 3 and joins it from behind; 5 follows an answer and 7 sorts
    // after prompt 6, so both wait for the next prompt.
    const shown = model([quote('2'), user('3'), quote('1'), answer('4'), quote('5'), user('6'), quote('7'), step('8'), user('9')])
    const sources = shown.projection.turns.map(({ userMessage }) => userMessage.parts.map(({ messageID }) => messageID))
    expect(sources).toEqual([
      ['1', '2', '3'],
      ['5', '6'],
      ['7', '9'],
    ])
  })

  it('keeps every row that did not change when the end grows or history arrives', () => {
    const build = createTranscriptModeller()
    const held = [quote('b'), user('c'), quote('a'), answer('d'), shell('e'), user('f'), step('g')]
    const first = build(held, options)
    // A new array with the same messages must give back the very same model, not just an equal
    // one.
    expect(build([...held], options)).toBe(first)
    const next = build([user('0'), answer('1'), ...held, answer('h')], options)
    // Only the new turn [0 1] and the last one, which gains h, are made anew; [c d] and the
    // command e are kept.
    expect(next.entries.map((entry) => first.entries.includes(entry))).toEqual([false, true, true, false])
    expect(next.entryIndexByMessageId.get('h')).toBe(3)
  })

  it('tells a turn of a later answer, but not of a later prompt', () => {
    const { entries } = model([user('1'), step('2'), user('3'), step('4'), user('5')])
    // The last answered turn has index 1, so only index 0 lies before it; the unanswered prompt 5
    // does not count.
    expect(entries.map((entry) => (entry as TurnEntry).hasLaterAssistant)).toEqual([true, false, false])
  })
})

describe('a retry', () => {
  const overlay = { sessionId: 's', message: 'Too many requests', fallbackTimestamp: 5 }
  const notice = { type: 'SessionRetry', message: 'Too many requests' }
  // The error's message is empty, yet the error object alone is enough to keep the notice off.
  const failed = message('2', { role: 'assistant', error: { type: 'own', message: '' } })

  // In the second case answer 2 stands before prompt 3, so it does not count and an answer is made
  // up behind the prompt.
  it.each<[string, MessageWithParts[], object]>([
    ['stands on the last answer', [user('1'), step('2'), step('3')], { id: '3', error: notice }],
    ['gets an answer of its own', [user('1'), answer('2'), user('3')], { id: 'synthetic_retry_notice_s', error: notice }],
    ['leaves an error as it is', [user('1'), failed], { id: '2', error: { type: 'own' } }],
  ])('%s', (_, messages, info) => expect(turnAt(model(messages, overlay), -1).assistantMessages.at(-1)?.info).toMatchObject(info))
})

it('gives the live row the text so far, and leaves its other messages alone', () => {
  const messages = [compaction('1'), step('2'), step('3')]
  const entry = model(messages).entries[0]!
  const project = (parts: PartRecord[]) => projectLiveEntry(entry, { livePartsByMessageId: { 3: parts }, showTurnChangedFiles: false })
  // Another array with the same part objects counts as no change.
  expect(project([...messages[2]!.parts])).toBe(entry)
  const { turn } = project([text('3', 'Hi there')]) as TurnEntry
  expect(turn).toMatchObject({ turnId: '1', assistantMessages: [{}, { parts: [{ text: 'Hi there' }] }] })
  // Only message 3 has live parts, so message 2 keeps its object.
  expect(turn.assistantMessages[0]).toBe(messages[1])
})
