/*
 * Runs parseComposerCommand over a table of texts, modes and session states, then against a
 * stubbed commands store to settle who wins when a project has a command of the same name.
 */
import { expect, test, vi } from 'vitest'
import { useCommandsStore } from '../../../config/catalogues/commands-store'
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
  // "/constructor" has to give null: the prompts are looked up as own keys only, and a name
  // inherited from Object would otherwise count as one.
  expect(parseComposerCommand(text, mode, hasSession)).toEqual(command)
})

// OpenCode may have one that stands in no file which the server can read.
test('the commands of a project come before prompts of the same name, and before no action', () => {
  const store = useCommandsStore.getState()
  vi.spyOn(useCommandsStore, 'getState').mockReturnValue({
    ...store,
    // "/harbor" has a command for whatever name is asked, "/lantern" none. "/debug" thus gives way
    // in the first and stays a prompt in the second, while "/undo" stays an action.
    getCommandByName: (name, directory) => (directory === '/harbor' ? { name } : undefined),
  })
  const parse = (text: string, directory: string) => parseComposerCommand(text, 'normal', true, directory)?.kind ?? null
  expect([parse('/debug', '/harbor'), parse('/debug', '/lantern'), parse('/undo', '/harbor')]).toEqual([null, 'prompt', 'action'])
})
