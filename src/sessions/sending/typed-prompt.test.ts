import { expect, test } from 'vitest'
import { convertUserContent } from '../../runtime/opencode/conversion/convert-message'
import { readTypedPrompt, recognizeCommand } from './typed-prompt'

const commands = [
  { name: 'show', template: 'Show $ARGUMENTS' },
  { name: 'ship', template: 'Release $ARGUMENTS.\n\nTag it $ARGUMENTS, then write the notes.' },
  { name: 'tidy', template: 'Tidy up what this session has changed.\n' },
]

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
  ['Look at @src/a.ts, please', 'file:///home/harbor/src/a.ts', false],
  ['Look at @src/', 'file:///home/harbor/src/', false],
  ['Look at @src/a.ts', 'file:///home/harbor/src/b.ts', true],
  ['Look at this', 'file:///home/harbor/src/a.ts', true],
])('what %j names is not attached to it, too: %s', (text, uri, isAttached) => {
  const file = { data: 'b2xk', mime: 'text/plain', name: 'a.ts', source: { type: 'uri' as const, uri } }
  const parts = convertUserContent({ text, files: [file] }, { sessionID: 'ses_1', messageID: 'msg_1', created: 0 })
  const message = { id: 'msg_1', sessionID: 'ses_1', role: 'user' as const, time: { created: 0 } }
  expect(readTypedPrompt(message, parts).files).toHaveLength(isAttached ? 1 : 0)
})
