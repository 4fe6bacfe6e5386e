import { expect, test } from 'vitest'
import { parseComposerCommand } from './composer-commands'

test.each([
  ['/undo ', 'normal', true, { kind: 'action', name: 'undo', argument: '' }],
  ['/fork\ntry it another way', 'normal', true, { kind: 'action', name: 'fork', argument: 'try it another way' }],
  ['/btw why?', 'normal', true, { kind: 'side-question', argument: 'why?' }],
  ['/debug it hangs', 'normal', false, { kind: 'prompt', name: 'debug', argument: 'it hangs' }],
  ['/undo the renaming', 'normal', true, null],
  ['/undo', 'shell', true, null],
  ['/undo', 'normal', false, { kind: 'action', name: 'undo', argument: '' }],
  ['/btw why?', 'normal', false, null],
  ['/summary', 'normal', false, null],
  ['/constructor', 'normal', true, null],
] as const)('%j (%s, with a session: %s)', (text, mode, hasSession, command) => {
  expect(parseComposerCommand(text, mode, hasSession)).toEqual(command)
})
