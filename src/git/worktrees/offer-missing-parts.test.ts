/*
 * Follows one notice through several worktrees with the server calls stubbed. The steps build on
 * each other: offers stay in the module between calls, so each count depends on what was offered
 * or fetched before.
 */
import { expect, test, vi } from 'vitest'
import { offerMissingParts } from './offer-missing-parts'

/**
 * Hoisted because vi.mock factories run before ordinary constants of this module exist.
 */
const { info, runTransfer } = vi.hoisted(() => ({ info: vi.fn(), runTransfer: vi.fn(async () => true) }))
vi.mock('../../ui/toast', () => ({ toast: { info } }))
vi.mock('../network/run-transfer', () => ({ runTransfer }))
vi.mock('../../sessions/worktrees/follow-bootstrap', () => ({ waitForWorktreeBootstrap: async () => {} }))
vi.mock('../identities/identities-api', () => ({
  getCheckoutParts: async (directory: string) => ({
    parts: [
      { kind: 'submodule', path: 'lib', missing: directory === '/whole' ? 0 : 1 },
      { kind: 'lfs', path: null, missing: 1 },
    ],
    bringsLarge: directory === '/large',
  }),
}))
vi.mock('../../sessions/worktrees/read-remotes', () => ({ getGitRemotes: async () => [{ name: 'origin', fetch: 'https://x.test/a' }] }))

test('one notice gets the submodules of all worktrees that were made together, and of none twice', async () => {
  // '/whole' lacks only large files, which don't count without bringsLarge, so three calls give a
  // count of 2.
  for (const directory of ['/one', '/whole', '/two']) await offerMissingParts(directory)
  const [text, { id, description, action }] = info.mock.lastCall!
  expect([text, description]).toEqual(['The folders of submodules are still empty in 2 new worktrees', 'lib'])
  action.onClick()
  await vi.waitFor(() => expect(runTransfer.mock.calls.map(([directory]: unknown[]) => directory)).toEqual(['/one', '/two']))

  // The click emptied the offers, so this one counts alone.
  await offerMissingParts('/three')
  expect(info.mock.lastCall).toEqual(['The folders of submodules are still empty in this worktree', expect.objectContaining({ id })])

  // '/three' was never fetched and still counts: 1 + 1 = 2, with the shared 'lib' named once.
  await offerMissingParts('/large')
  const [both, { description: names }] = info.mock.lastCall!
  expect([both, names]).toEqual(['Some files are still missing in 2 new worktrees', 'lib, Large files'])
})
