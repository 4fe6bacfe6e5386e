import { expect, test, vi } from 'vitest'
import { setRuntimeEndpoint } from '../runtime/endpoint'
import { loadBindingOnce, peekFolderWith } from './repository-bindings'

test('of several repositories in a folder the one counts that leads to what is meant', async () => {
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: 'host:1' })
  const folders = ['/code/quay', '/code/quay/trees/fix', '/code/beacon', '/elsewhere/tide']
  for (const folder of folders) {
    const repo = folder.split('/')[2]!
    const hosted = [{ provider: 'github', instance: 'github.com', owner: 'harbor', repo, remote: 'origin', accountId: '7' }]
    const repository = { repositoryId: repo, remotes: [] }
    vi.stubGlobal('fetch', async () => Response.json({ repository, revision: 1, state: 'bound', remotes: [], auxiliary: [], hosted }))
    await loadBindingOnce(folder)
  }
  const find = (usual: string, wanted: string) => peekFolderWith(usual, '/code', ({ repo }) => repo === wanted)
  expect([find('/code/quay', 'beacon'), find('/code/quay/trees/fix', 'quay'), find('/code/quay', 'tide')]).toEqual([
    '/code/beacon',
    '/code/quay/trees/fix',
    '/code/quay',
  ])
})
