/*
 * Checks the way back from what was sent to what was typed: a filled template becomes its slash
 * command again, and files that the text names are dropped from the attachments. The first table
 * hands its commands straight to recognizeCommand; the second lets convertUserContent make the
 * parts that readTypedPrompt reads.
 */
import { expect, test } from 'vitest'
import { convertUserContent } from '../../runtime/opencode/conversion/convert-message'
import { readTypedPrompt, recognizeCommand } from './typed-prompt'

/**
 * Without its placeholder "show" leaves 4 characters, fewer than the 20 that recognizeCommand asks
 * for, so "Show me the way" stays a sentence.
 */
const commands = [
  { name: 'show', template: 'Show $ARGUMENTS' },
  { name: 'ship', template: 'Release $ARGUMENTS.\n\nTag it $ARGUMENTS, then write the notes.' },
  { name: 'tidy', template: 'Tidy up what this session has changed.\n' },
]

// Two gaps in "ship" share 4 leftover characters, 2 each: "v2" must then fill both, which fails
// where the second one says "v3".
test.each([
  ['Release v2.\n\nTag it v2, then write the notes.', '/ship v2'],
  ['Release v2.\n\nTag it v3, then write the notes.', null],
  ['Tidy up what this session has changed.', '/tidy'],
  ['Tidy up what this session has changed.\n\nand the tests', '/tidy and the tests'],
  ['Show me the way', null],
])('%j was typed as %j', (text, typed) => {
  expect(recognizeCommand(text, commands)).toBe(typed)
})

test.each([
  ['Look at @src/a.ts, please', ['src/a.ts'], []],
  ['Look at @src/', ['src/'], []],
  ['Look at @src/a.ts', ['src/b.ts'], ['src/b.ts']],
  ['Look at this', ['src/a.ts'], ['src/a.ts']],
  ['Unlike the other one, @a.ts is fine', ['src/a.ts', 'a.ts'], ['src/a.ts']],
  ['Do as @/home/harbor/a.ts does, which is of another project', ['a.ts'], ['a.ts']],
  ['Compare @a.ts with @/home/harbor/a.ts', ['lantern/a.ts', 'a.ts'], ['a.ts']],
])('what %j names is not attached to it, too: of %j there are %j', (text, sent, attached) => {
  const files = sent.map((path) => {
    return { data: 'b2xk', mime: 'text/plain', name: path, source: { type: 'uri' as const, uri: `file:///home/harbor/${path}` } }
  })
  const parts = convertUserContent({ text, files }, { sessionID: 'ses_1', messageID: 'msg_1', created: 0 })
  const message = { id: 'msg_1', sessionID: 'ses_1', role: 'user' as const, time: { created: 0 } }
  expect(readTypedPrompt(message, parts).files.map((file) => file.filename)).toEqual(attached)
})
