/*
 * Runs serverFolders against a fake server to check when getHome asks it and when it answers from
 * the home that getHomeInfo has stored.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createFakeServer } from '../opencode/test-server'
import { serverFolders } from './server-folders'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('the home folder is null while the server doesn’t say, and is asked for once when it has', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { answers, calls, switchServer } = createFakeServer({ 'GET /api/fs/home': () => new Response('', { status: 500 }) })
  // The rejection comes before toldHome is set, so nothing is remembered from a failure.
  await expect(serverFolders.getHomeInfo()).rejects.toMatchObject({ status: 500 })
  expect(await serverFolders.getHome()).toBeNull()
  const info = { home: '/home/ann', chatsRoot: '/chats', canonicalChatsRoot: '/chats', canonicalLegacyChatsRoot: '' }
  answers['GET /api/fs/home'] = info
  expect(await serverFolders.getHomeInfo()).toEqual(info)
  const before = calls().length
  expect(await serverFolders.getHome()).toBe('/home/ann')
  expect(calls()).toHaveLength(before)
  // The stored home belongs to the former runtime key, so getHome has to ask again.
  switchServer()
  answers['GET /api/fs/home'] = { home: '/home/bob' }
  expect(await serverFolders.getHome()).toBe('/home/bob')
})
