/*
 * Checks both ends of a readback: which messages go into the request and how they are laid out,
 * and how replies of many forms become none, one or two readings.
 */
import { expect, test } from 'vitest'
import {
  buildReadbackPrompt,
  formatReadbackTranscript,
  parseReadbackReadings,
  selectReadbackMessages,
  type ReadbackMessage,
} from './readback'

const messages = ['user 1', 'assistant 2', 'user 3', 'assistant 4', 'user 5'].map((text): ReadbackMessage => {
  return { role: text.startsWith('user') ? 'user' : 'assistant', text }
})

// With 2 exchanges the count starts at the second last user message, 3, and takes all that
// follows. 2.7 is rounded down to 2, and 0 counts as not given, so the usual 6 applies and all
// three user messages come.
test.each([
  ['conversation', { exchanges: 2 }, '3 4 5'],
  ['conversation', { exchanges: 9 }, '1 2 3 4 5'],
  ['user-only', { userMessages: 2.7 }, '3 5'],
  ['user-only', { userMessages: 0 }, '1 3 5'],
  ['prompt-only', {}, ''],
] as const)('%s with %j sends the messages %s', (mode, limits, expected) => {
  const selected = selectReadbackMessages(messages, mode, limits)
  expect(selected.map(({ text }) => text.split(' ')[1]).join(' ')).toBe(expected)
})

test('the request holds the conversation, if there is one, and the prompt', () => {
  const transcript = formatReadbackTranscript(messages.slice(0, 2))
  expect(buildReadbackPrompt(transcript, ' go ')).toBe(
    'Recent conversation:\nUser: user 1\n\nAssistant: assistant 2\n\nNew prompt the user just sent:\ngo',
  )
  expect(buildReadbackPrompt(' ', 'go')).toBe('Recent conversation: none.\n\nNew prompt the user just sent:\ngo')
})

const reading = (label: string, prompt = 'p') => ({ label, prompt })
/**
 * `ambiguous` is false in every reply built here, so a result of kind "ambiguous" can only come
 * from the number of readings.
 */
const reply = (...readings: unknown[]) => JSON.stringify({ ambiguous: false, readings })

// 241 and 1601 are one character above the limits. In the fenced case the empty readings before
// the fence would win if the whole reply were read first. One entry of another form spoils the
// whole reply, the good entry included.
test.each([
  [
    'prose around three readings',
    `Well: ${reply(reading('a'), reading('b'), reading('c'))} So.`,
    { kind: 'ambiguous', readings: [reading('a'), reading('b')] },
  ],
  ['a first span that is no JSON', `{not this} ${reply(reading(' a  b '))}`, { kind: 'single', reading: reading('a b') }],
  [
    'a fenced block',
    `{"readings":[]}\n\`\`\`JSON\n${reply(reading('a } "quoted" {'))}\n\`\`\``,
    { kind: 'single', reading: reading('a } "quoted" {') },
  ],
  ['readings too long or empty', reply(reading('x'.repeat(241)), reading('a', 'x'.repeat(1601)), reading('', 'p')), { kind: 'none' }],
  ['code fenced in a prompt', reply(reading('a', '```\n{}\n```')), { kind: 'single', reading: reading('a', '```\n{}\n```') }],
  ['another form', reply(reading('a'), { label: 1 }), { kind: 'none' }],
  ['an object that never ends', '{"readings": [', { kind: 'none' }],
])('an answer with %s', (_name, text, expected) => {
  expect(parseReadbackReadings(text)).toEqual(expected)
})
