/*
 * Checks when the setup commands from a repository need the user's consent, and that one answer
 * serves several callers. The first test replaces the question with a ready answer; the second
 * leaves it real and answers it by hand.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { isAnybodyAsked } from '../../ui/dialogs/question'
import { sharedTrustQuestion } from '../../ui/dialogs/shared-trust'
import { projectSetupCommandsFor } from './project-setup'

afterEach(() => {
  vi.unstubAllGlobals()
  // Puts the real question back, which the second test needs.
  vi.restoreAllMocks()
})

const lists = { projectActions: [], draftStarters: [] }
/**
 * Mode "append" brings in the shared commands, and a hash that isn't trusted yet makes the
 * question necessary.
 */
const setup = {
  ...lists,
  shared: { ...lists, status: 'ok', path: '.morvalen.json', setupWorktree: ['install'] },
  personal: { ...lists, hiddenSharedActionIds: [], setupWorktree: ['mine'], setupWorktreeMode: 'append' },
  setupWorktreeWait: false,
  trust: { hash: 'abc', trusted: false },
}

test.each([
  ['space', false],
  ['project', true],
] as const)('that the commands of a repository may run in a %s is remembered: %s', async (runsIn, isRemembered) => {
  const server = createFakeServer({ 'GET /api/projects/p/config': setup, 'POST /api/projects/p/config/trust': setup })
  const ask = vi.spyOn(sharedTrustQuestion, 'ask').mockResolvedValue('trust')
  expect(await projectSetupCommandsFor({ id: 'p', path: '/p' }, runsIn)).toEqual(['install', 'mine'])
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ runsIn, setupCommands: ['install'] }))
  // The fake server would accept the POST in both cases, so the recorded calls alone tell whether
  // consent was stored.
  expect(server.calls().some((call) => call.startsWith('POST'))).toBe(isRemembered)
})

test('of two worktrees that are made at once both are set up after one answer', async () => {
  createFakeServer({ 'GET /api/projects/p/config': setup, 'POST /api/projects/p/config/trust': setup })
  const project = { id: 'p', path: '/p' }
  const both = Promise.all([projectSetupCommandsFor(project), projectSetupCommandsFor(project)])
  // The question opens only after the setup has loaded; an earlier answer would reach nobody.
  await vi.waitFor(() => expect(isAnybodyAsked()).toBe(true))
  sharedTrustQuestion.answer('trust')
  expect(await both).toEqual([
    ['install', 'mine'],
    ['install', 'mine'],
  ])
  // Had each call asked for itself, a second question would still be open.
  expect(isAnybodyAsked()).toBe(false)
})
