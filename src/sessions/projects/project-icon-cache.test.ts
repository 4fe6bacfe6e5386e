/*
 * Checks against a mocked request that two simultaneous loads share one fetch, that a failed fetch
 * isn't kept, and that a loaded icon is handed out again.
 */
import { expect, test, vi } from 'vitest'
import { runtimeFetch } from '../../runtime/request'
import { getLoadedProjectIcon, loadProjectIcon } from './project-icon-cache'

vi.mock('../../runtime/request')

test('loads an icon once for all who show it, and again after a failure', async () => {
  const request = vi.mocked(runtimeFetch)
  request.mockResolvedValueOnce(new Response(null, { status: 404 })).mockResolvedValueOnce(new Response('image'))
  const icon = { cacheKey: 'k', projectId: 'p', query: { theme: 'dark' } }
  const loadTwice = () => Promise.all([loadProjectIcon(icon), loadProjectIcon(icon)])

  expect([await loadTwice(), getLoadedProjectIcon('k')]).toEqual([[null, null], null])
  const [url, same] = await loadTwice()
  expect(url).toMatch(/^blob:/)
  expect([same, await loadProjectIcon(icon), getLoadedProjectIcon('k')]).toEqual([url, url, url])
  // Five loads, two requests: each pair shared one, and the last load took the kept URL.
  expect(request).toHaveBeenCalledTimes(2)
})
