/*
 * Checks two things about bindings by replacing `fetch`: which folder is picked when several
 * repositories are loaded, and that a change of server does not ask again for folders of the
 * former one. The bindings store is shared by both tests, as it belongs to the module.
 */
import { expect, test, vi } from 'vitest'
import { pause } from '../lib/pause'
import { setRuntimeEndpoint } from '../runtime/endpoint'
import { installRuntimeSwitchReset } from '../runtime/switch-reset'
import { useAccountsStore } from './accounts-store'
import { loadBindingOnce, peekFolderWith } from './repository-bindings'

/**
 * The third part of the path serves as repository name and id: '/code/quay/trees/fix' splits into
 * '', 'code', 'quay' and so on, which gives 'quay'. A worktree therefore shares its binding with
 * '/code/quay'.
 */
async function load(folder: string): Promise<void> {
  const repo = folder.split('/')[2]!
  const hosted = [{ provider: 'github', instance: 'github.com', owner: 'harbor', repo, remote: 'origin', accountId: '7' }]
  const repository = { repositoryId: repo, remotes: [] }
  vi.stubGlobal('fetch', async () => Response.json({ repository, revision: 1, state: 'bound', remotes: [], auxiliary: [], hosted }))
  await loadBindingOnce(folder)
}

test('of several repositories in a folder the one counts that leads to what is meant', async () => {
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: 'host:1' })
  for (const folder of ['/code/quay', '/code/quay/trees/fix', '/code/beacon', '/elsewhere/tide']) await load(folder)
  const find = (usual: string, wanted: string) => peekFolderWith(usual, '/code', ({ repo }) => repo === wanted)
  // 'beacon' is found in another folder, a usual folder that already fits is returned as given,
  // and 'tide' lies outside '/code', so the usual one stays.
  expect([find('/code/quay', 'beacon'), find('/code/quay/trees/fix', 'quay'), find('/code/quay', 'tide')]).toEqual([
    '/code/beacon',
    '/code/quay/trees/fix',
    '/code/quay',
  ])
})

test('the next server hears nothing of the folders of the former one', async () => {
  const stop = installRuntimeSwitchReset()
  await load('/code/quay')
  // A list that is not null is needed here, as the subscription that reloads bindings ignores
  // changes from or to null.
  useAccountsStore.setState({ hosts: [] })
  const asked: string[] = []
  vi.stubGlobal('fetch', async (address: string) => {
    asked.push(address)
    return Response.json({})
  })
  setRuntimeEndpoint({ apiBaseUrl: 'http://other.invalid', runtimeKey: 'host:2' })
  await pause(20)
  expect(asked.join()).not.toContain('binding')
  stop()
})
