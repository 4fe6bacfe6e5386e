/*
 * Tests which folder a message gets when its draft points into a new worktree, and when it is
 * refused. The first group records the worktree's state in the window beforehand; the second
 * empties that store, so that only the listed worktree and the server's answers count. Rejections
 * are turned into their messages, which lets a folder and an error be compared as plain strings.
 */
import { expect, test, vi } from 'vitest'
import type { WorktreeBootstrap } from '../../contract/git'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { emptyDraft, useSessionUiStore } from '../../sessions/session-ui-store'
import { recordWorktreeBootstrapStatus, useWorktreeBootstrapStore } from '../../sessions/worktrees/worktree-bootstrap'
import { awaitProjectFolder } from './session-from-draft'

// Replaces just this one setting: the project "waits" holds messages until the setup ends, "sends"
// does not. The rest of the module stays real.
vi.mock('../../sessions/projects/project-setup', async (original) => ({
  ...(await original<object>()),
  getWorktreeSetupWaitEnabled: async ({ id }: { id: string }) => id === 'waits',
}))

test.each<[rule: string, state: Partial<WorktreeBootstrap>, answer: string]>([
  ['without its files takes none, however often one is sent', { setup: 'none', error: 'The disk is full' }, 'The disk is full'],
  ['whose setup failed takes it, also where the first one has waited for that', { setup: 'failed', error: 'npm' }, '/trees/fix'],
])('a new worktree %s', async (_rule, state, answer) => {
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: 'host:1' })
  const bootstrap = { status: 'failed', lifecycleVersion: 1, ...state } as WorktreeBootstrap
  vi.stubGlobal('fetch', async () => Response.json({ bootstrap }))
  recordWorktreeBootstrapStatus('/trees/fix', bootstrap)
  useProjectsStore.setState({ projects: ['sends', 'waits'].map((id) => ({ id, path: `/${id}` })) })
  const send = (selectedProjectId: string) => {
    const draft = { ...emptyDraft, selectedProjectId, directoryOverride: '/trees/fix' }
    return awaitProjectFolder(draft, getRuntimeKey()).catch((error: Error) => error.message)
  }
  // "sends" comes twice to show that a first refusal doesn't let the second message through.
  expect([await send('sends'), await send('sends'), await send('waits')]).toEqual([answer, answer, answer])
})

test.each([
  ['waits for the files of its new worktree', 'pending', [{ status: 'pending' }, { status: 'ready' }], '/trees/new'],
  ['stays out of one whose files never came', 'invalid', [{ status: 'failed', error: 'The disk is full' }], 'The disk is full'],
  ['goes to one whose setup failed', 'invalid', [{ status: 'failed', setup: 'failed' }], '/trees/new'],
])('after a reload a message %s', async (_rule, worktreeStatus, states, answer) => {
  // Each row has a runtime key of its own, such as "host:/trees/new:pending:2" for the first, so
  // that no two rows share a runtime.
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: `host:${answer}:${worktreeStatus}:${states.length}` })
  useWorktreeBootstrapStore.setState({ entries: new Map() })
  useSessionUiStore.getState().setAvailableWorktrees(new Map([['/code', [{ path: '/trees/new', worktreeStatus }]]]) as never)
  // Each request uses up one state. The row's own fields come last and override the defaults, as
  // `setup` does in the third row.
  const told = states.map((state) => ({ setup: 'none', lifecycleVersion: 1, ...state }))
  vi.stubGlobal('fetch', async () => Response.json({ bootstrap: told.shift() }))
  const sending = awaitProjectFolder({ ...emptyDraft, directoryOverride: '/trees/new' }, getRuntimeKey())
  expect(await sending.catch((error: Error) => error.message)).toBe(answer)
  // An empty list proves that the server was asked as often as the row says: after "pending" there
  // has to be a second request.
  expect(told).toEqual([])
})
