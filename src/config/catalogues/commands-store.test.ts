/*
 * Runs the commands store against a fake server whose answers are keyed by method and path. The
 * first test follows a load, in which each listed command is completed from its file or from
 * OpenCode's configuration. The other two check which bodies the changes send, what the list then
 * shows, and when a deletion clears the selection; they add entries to `server.answers` to let a
 * call succeed.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { useCommandsStore } from './commands-store'

let server: ReturnType<typeof createFakeServer>
const store = () => useCommandsStore.getState()

beforeEach(() => {
  for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  // Only `team/ship` has a scope and a path, so only its config counts as read from a file. The
  // other two fall back to `GET /api/config`, which knows just `toast`. The slash is encoded in
  // the key because the store encodes names.
  server = createFakeServer({
    'GET /api/command': {
      data: [
        { name: 'init', description: 'Looks around' },
        { name: 'team/ship', description: 'Ships' },
        { name: 'toast', description: 'Toasts' },
      ],
    },
    'GET /api/config': [
      {
        type: 'document',
        info: {
          commands: { toast: { template: 'Toast $1', subtask: true, model: { providerID: 'acme', model: 'a/b', variant: 'deep' } } },
        },
      },
    ],
    'GET /api/config/commands/init/config': { config: {}, scope: null, path: null },
    'GET /api/config/commands/toast/config': { config: {}, scope: null, path: null },
    'GET /api/config/commands/team%2Fship/config': {
      config: { template: 'Ship $1' },
      scope: 'project',
      path: '/shop/.opencode/commands/team/ship.md',
    },
  })
  opencodeClient.reconnectToRuntimeBaseUrl()
})

test('commands show what stands in their files, or else in what OpenCode has read elsewhere', async () => {
  expect(await store().loadCommands('/shop')).toBe(true)
  // For `toast`, `subtask` shows as `subagent`, and provider `acme`, model `a/b` and variant
  // `deep` become `acme/a/b#deep`.
  expect(store().commandsByDirectory['/shop']).toEqual([
    { name: 'init', description: 'Looks around' },
    { name: 'team/ship', template: 'Ship $1', description: 'Ships', scope: 'project', path: '/shop/.opencode/commands/team/ship.md' },
    { name: 'toast', template: 'Toast $1', description: 'Toasts', subagent: true, model: 'acme/a/b#deep' },
  ])
})

test('changes send what is given, and null takes away', async () => {
  server.answers['POST /api/config/commands/new'] = { requiresManualRestart: true }
  server.answers['PATCH /api/config/commands/new'] = { requiresManualRestart: true }
  expect(
    await store().createCommand(
      { name: 'new', template: ' Do\n', agent: '', model: 'acme/a', subagent: false, projectPath: '/blog' },
      '/blog',
    ),
  ).toMatchObject({ ok: true })
  expect(await store().updateCommand('new', { model: null, description: 'New' }, '/blog')).toMatchObject({ ok: true })
  // The empty agent is left out, while `subagent: false` and the template's outer whitespace are
  // kept.
  expect(server.sent.map(({ body }) => body)).toEqual([
    { template: ' Do\n', model: 'acme/a', subagent: false },
    { model: null, description: 'New' },
  ])
  // The list keeps the draft's empty agent, though the request omitted it; null has removed the
  // model.
  const shown = { name: 'new', template: ' Do\n', agent: '', subagent: false, description: 'New' }
  expect(store().getCommandByName('new', '/blog')).toEqual(shown)
})

test('a deleted command is selected no more; a failed deletion leaves it', async () => {
  store().setSelectedCommand('team/ship')
  // DELETE has no answer yet, so the call fails before the selection is touched.
  await expect(store().deleteCommand('team/ship', '/shop')).rejects.toThrow()
  expect(store().selectedCommandName).toBe('team/ship')
  server.answers['DELETE /api/config/commands/team%2Fship'] = {}
  // The selection is cleared only when the name can no longer be found for `/shop`.
  server.answers['GET /api/command'] = { data: [] }
  await store().deleteCommand('team/ship', '/shop')
  expect(store().selectedCommandName).toBeNull()
})
