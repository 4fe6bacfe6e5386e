import { expect, test, vi } from 'vitest'
import type { WorktreeBootstrap } from '../../contract/git'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { emptyDraft, useSessionUiStore } from '../../sessions/session-ui-store'
import { recordWorktreeBootstrapStatus } from '../../sessions/worktrees/worktree-bootstrap'
import { awaitProjectFolder } from './session-from-draft'

test.each<[rule: string, state: Partial<WorktreeBootstrap>, answer: string]>([
  ['without its files takes none, however often one is sent', { setup: 'none', error: 'The disk is full' }, 'The disk is full'],
  ['whose setup failed takes it', { setup: 'failed', error: 'npm' }, '/trees/fix'],
])('a new worktree %s', async (_rule, state, answer) => {
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: 'host:1' })
  const bootstrap = { status: 'failed', lifecycleVersion: 1, ...state } as WorktreeBootstrap
  vi.stubGlobal('fetch', async () => Response.json({ bootstrap }))
  recordWorktreeBootstrapStatus('/trees/fix', bootstrap)
  const draft = { ...emptyDraft, directoryOverride: '/trees/fix' }
  const send = () => awaitProjectFolder(draft, getRuntimeKey()).catch((error: Error) => error.message)
  expect([await send(), await send()]).toEqual([answer, answer])
})

test('after a reload a message waits for the files of its new worktree, too', async () => {
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: 'host:2' })
  const worktree = { path: '/trees/new', worktreeStatus: 'pending' }
  useSessionUiStore.getState().setAvailableWorktrees(new Map([['/code', [worktree]]]) as never)
  const states = ['pending', 'ready']
  vi.stubGlobal('fetch', async (request: Request | string | URL) => {
    // The window asks for other things, too.
    if (!String(request instanceof Request ? request.url : request).includes('bootstrap')) return Response.json({})
    return Response.json({ bootstrap: { status: states.shift(), setup: 'none', lifecycleVersion: 1 } })
  })
  expect(await awaitProjectFolder({ ...emptyDraft, directoryOverride: '/trees/new' }, getRuntimeKey())).toBe('/trees/new')
  expect(states).toEqual([])
})
