/*
 * Checks by which signs `findLocalWork` takes a local branch for that of a pull request: the same
 * repository, or the same pull request address when the remote's name differs. The server is
 * replaced by a stubbed `fetch`.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { PullReference } from '../../contract/trackers'
import { findLocalWork } from './local-work'

const url = 'https://github.com/ada/pier/pull/4'
const pull = { url, head: 'lamp', headRepo: { owner: 'ada', repo: 'pier' } } as PullReference
const ownStatus = {
  provider: 'github',
  owner: 'ada',
  repo: 'pier',
  number: 4,
  title: 'A lamp',
  url,
  state: 'open',
  draft: false,
  head: 'lamp',
  base: 'main',
  headSha: 'a1',
  mergeable: true,
  mergeableState: 'clean',
  checks: null,
}

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['of the repository', 'ada/pier', ownStatus, 3],
  ['of a remote that still has the name from before', 'ada/quay', ownStatus, 3],
  ['of somebody else, with the same name', 'ben/pier', null, 0],
])('before a merge the branch counts that is one %s', async (_what, remote, found, unpushed) => {
  const [owner, repo] = remote.split('/')
  const context = { provider: 'github', instance: 'github.com', accountId: '1', owner, repo }
  const status = { state: 'known', place: { context, remote: 'origin', name: 'lamp' }, pull: found, fetchedAt: 1 }
  // Two requests are told apart by their address. In the last case nothing matches, so the counts
  // are never asked for and the result is 0 although the stub holds 3.
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(address.includes('branch-pulls') ? { statuses: [status] } : { counts: { lamp: 3 } }),
  )
  expect((await findLocalWork(pull, '/harbor')).unpushed).toBe(unpushed)
})
