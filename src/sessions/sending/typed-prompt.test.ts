import { expect, test } from 'vitest'
import { recognizeCommand } from './typed-prompt'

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
