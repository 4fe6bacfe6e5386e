/*
 * Checks how paths are recognised as chat folders and how such folders are made and deleted,
 * without a real server. Home information and folder creation are answered by spies, while
 * deletion runs through the files API to a stubbed global fetch, where the requests are counted.
 * The roots are remembered per runtime key, so every test starts under a new key and has to
 * resolve them again. Lookups answer null until that has happened, which is why most tests load
 * the roots first.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { type RuntimeApis, setActiveRuntimeApis } from '../../runtime/apis'
import { setRuntimeEndpoint } from '../../runtime/endpoint'
import { createFilesApi } from '../../runtime/files/files-api'
import { serverFolders } from '../../runtime/files/server-folders'
import {
  chatDirectoryRootOf,
  deleteChatDirectory,
  ensureChatDirectoriesLoaded,
  getChatDirectoryRoot,
  isChatDirectoryPath,
  prepareChatDirectory,
} from './chat-directories'

/**
 * The four roots differ, so an answer shows which one matched. A canonical path is answered with
 * its configured or legacy counterpart: "/disk/chats" gives "/data/chats". The slash at the end of
 * the home folder must not show up doubled in the legacy root.
 */
const home = { home: '/home/me/', chatsRoot: '/data/chats', canonicalChatsRoot: '/disk/chats', canonicalLegacyChatsRoot: '/disk/old' }
const readHome = vi.spyOn(serverFolders, 'getHomeInfo')
const files = createFilesApi({ getDirectory: () => null })
setActiveRuntimeApis({ files } as RuntimeApis)
/**
 * The spy sits on the same object that was set as the active files API, so code that looks the API
 * up at call time reaches it.
 */
const createDirectory = vi.spyOn(files, 'createDirectory')
const fetch = vi.fn(async (_path: string, _init?: RequestInit) => new Response('{}'))
vi.stubGlobal('fetch', fetch)

let servers = 0
/** Another server each time: each is asked once for its roots. */
beforeEach(() => {
  // A repeated key would find the roots of an earlier test, and the answer mocked for this one
  // would never be asked for.
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: `host:${(servers += 1)}` })
  readHome.mockReset().mockResolvedValue(home)
  createDirectory.mockReset().mockImplementation(async (path) => ({ success: true, path }))
  // mockClear forgets the calls but keeps the implementation, so a status set by one deletion case
  // lasts until another one is set.
  fetch.mockClear()
})

test.each([
  ['/data/chats/2025-03-05/session-1', '/data/chats'],
  ['/disk/chats', '/data/chats'],
  ['/disk/old/x', '/home/me/.config/morvalen/chats'],
  ['/home/me/.config/morvalen/chats/x', '/home/me/.config/morvalen/chats'],
  ['/data/chats/../secret', null],
  ['/data/chatsy', null],
  ['', null],
])('%j lies in the chats root %j', async (path, root) => {
  // This early null is not remembered: the map of answers is only created together with the roots,
  // so the same path gets its real answer below.
  expect(chatDirectoryRootOf(path)).toBeNull()
  await ensureChatDirectoriesLoaded()
  expect(chatDirectoryRootOf(path)).toBe(root)
})

test('the roots of a server are asked for once, again only after a failure', async () => {
  // With neither a home folder nor a chats root there is nothing to fall back on, so resolving
  // rejects and its promise is dropped.
  readHome.mockResolvedValueOnce({ home: '', chatsRoot: '', canonicalChatsRoot: '', canonicalLegacyChatsRoot: '' })
  await expect(ensureChatDirectoriesLoaded()).rejects.toThrow('Unable to resolve chat directories')
  readHome.mockResolvedValueOnce({ ...home, chatsRoot: '' })
  // The second call finds the promise of the first and shares it. Together with the failed attempt
  // that makes two requests, not three.
  await Promise.all([ensureChatDirectoriesLoaded(), ensureChatDirectoriesLoaded()])
  expect(getChatDirectoryRoot()).toBe('/home/me/.config/morvalen/chats')
  expect(readHome).toHaveBeenCalledTimes(2)
  // This home folder is not the one the server named, so the path matches only through the legacy
  // root built from the second argument.
  expect(isChatDirectoryPath('/home/ada/.config/morvalen/chats/x', '/home/ada')).toBe(true)
})

test('chats below the home folder "/" are found again', async () => {
  // The slash of "/" is cut before the rest is appended; otherwise the root would begin with two
  // slashes.
  readHome.mockResolvedValueOnce({ home: '/', chatsRoot: '', canonicalChatsRoot: '', canonicalLegacyChatsRoot: '' })
  await ensureChatDirectoriesLoaded()
  expect(getChatDirectoryRoot()).toBe('/.config/morvalen/chats')
  expect(chatDirectoryRootOf('/.config/morvalen/chats/x')).toBe('/.config/morvalen/chats')
})

test('a root of Windows stays, however its letters are written', async () => {
  readHome.mockResolvedValueOnce({ home: 'C:/Users/Me', chatsRoot: 'C:/Chats', canonicalChatsRoot: '', canonicalLegacyChatsRoot: '' })
  // "c:/chats" counts as holding the root "C:/Chats", so the deletion ends before any request.
  await deleteChatDirectory('c:/chats')
  expect(fetch.mock.calls.filter(([address]) => String(address).includes('/api/fs/delete'))).toEqual([])
})

test('a chat gets a folder of its day, unless the window has moved on or the server refuses', async () => {
  // Months count from zero in Date, so 2 is March and the folder reads "03".
  expect(await prepareChatDirectory(new Date(2025, 2, 5))).toMatch(/^\/data\/chats\/2025-03-05\/session-[0-9a-f-]{36}$/)
  createDirectory.mockResolvedValueOnce({ success: false, path: '' })
  await expect(prepareChatDirectory()).rejects.toThrow('could not be created')

  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: 'host:slow' })
  // The call runs up to its first await under "host:slow". The key changes before the roots
  // arrive, so the check after the await rejects.
  const preparation = prepareChatDirectory()
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: 'host:next' })
  await expect(preparation).rejects.toThrow('Runtime changed while preparing chat directory')
  // The two calls are the successful and the refused one above; the abandoned preparation never
  // got as far as creating a folder.
  expect(createDirectory).toHaveBeenCalledTimes(2)
})

// A 404 counts as deleted, while other failures reach the caller. The rows without a request are
// the roots themselves, a path with ".." segments, and "/home/me", which lies above the legacy
// root.
test.each([
  ['/data/chats/2025-03-05/session-1', 200, 1, null],
  ['/data/chats/2025-03-05/session-1', 404, 1, null],
  ['/data/chats/2025-03-05/session-1', 500, 1, { status: 500 }],
  ['/data/chats/', 200, 0, null],
  ['/disk/old', 200, 0, null],
  ['/data/chats/x/../../..', 200, 0, null],
  ['/home/me', 200, 0, null],
])('deleting %s, answered with %i, asks the server %i times', async (path, status, requests, failure) => {
  // Builds a new Response for each call, because a body can be read only once.
  fetch.mockImplementation(async () => new Response('{}', { status }))
  const deletion = deleteChatDirectory(path)
  if (failure) await expect(deletion).rejects.toMatchObject(failure)
  else await deletion
  expect(fetch.mock.calls.filter(([address]) => String(address).includes('/api/fs/delete'))).toHaveLength(requests)
})
