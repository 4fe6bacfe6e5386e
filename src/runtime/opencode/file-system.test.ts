import { afterEach, expect, test, vi } from 'vitest'
import { createFakeServer, heldAnswer, location } from './test-server'
import { deriveHomeDirectory } from './home-directory'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const status =
  (code: number, body: object = {}) =>
  () =>
    Response.json(body, { status: code })

test.each([
  [{ healthy: true }, 'healthy'],
  [{ healthy: false }, 'unhealthy'],
  [() => new Response('<html>'), 'unhealthy'],
  [status(500), 'unhealthy'],
  [status(502), 'unreachable'],
  [status(504), 'unreachable'],
  [() => Promise.reject(new TypeError('Failed to fetch')), 'unreachable'],
])('a health answer of %o means %s', async (answer, expected) => {
  const { client, sent } = createFakeServer({ 'GET /api/opencode/health': answer })
  expect(await client.probeHealth({ waitMs: 2500.7 })).toBe(expected)
  expect(await client.checkHealth()).toBe(expected === 'healthy')
  expect(sent.map(({ query }) => query)).toEqual([{ wait: '2500' }, {}])
})

test.each([
  ['/Users/ann/code/app', '/Users/ann', 'ann'],
  ['/home/ann', '/home/ann', 'ann'],
  ['/opt/work', '/opt/work', 'work'],
  ['/', '/', undefined],
  ['C:/Users/ann/x', 'C:/Users/ann', 'ann'],
  ['C:/work', 'C:/work', 'work'],
  ['C:', 'C:/', undefined],
])('%s lies in the home folder %s', (path, homeDirectory, username) => {
  expect(deriveHomeDirectory(path)).toEqual({ homeDirectory, ...(username && { username }) })
})

test('the home folder follows from whatever is known first', async () => {
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  const { client, answers } = createFakeServer()
  expect(await client.getSystemInfo()).toEqual({ homeDirectory: '/' })
  client.setDirectory('/home/cy/x')
  expect(await client.getSystemInfo()).toEqual({ homeDirectory: '/home/cy', username: 'cy' })
  answers['GET /api/location'] = { directory: '/home/ann/repo', project: { directory: '/home/bob' } }
  expect(await client.getSystemInfo()).toEqual({ homeDirectory: '/home/ann', username: 'ann' })
})

test('a listing that fails tells why, and a new folder shows in the next one', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { client, answers, calls } = createFakeServer({
    'GET /api/fs/list': status(403, { error: 'No access', reason: 'os-permission' }),
  })
  await expect(client.listLocalDirectory('/a')).rejects.toMatchObject({
    message: 'No access',
    reason: 'os-permission',
    status: 403,
  })
  answers['GET /api/fs/list'] = { directory: '/a' }
  await expect(client.listLocalDirectory('/a')).rejects.toMatchObject({ reason: 'invalid-response' })

  answers['GET /api/fs/list'] = { directory: '/a', entries: [] }
  answers['POST /api/fs/mkdir'] = { success: true, path: '/a/b' }
  await client.listLocalDirectory('/a')
  await client.listLocalDirectory('/a/')
  await client.listLocalDirectory('/a', { respectGitignore: true })
  expect(calls()).toHaveLength(4)
  expect(await client.createDirectory('/a/b')).toEqual({ success: true, path: '/a/b' })
  await client.listLocalDirectory('/a')
  expect(calls()).toHaveLength(6)
})

test('a listing that began before a folder was made does not hide that folder', async () => {
  const old = heldAnswer({ directory: '/a', entries: [] })
  const { client, answers } = createFakeServer({ 'GET /api/fs/list': old.answer, 'POST /api/fs/mkdir': { success: true } })
  const before = client.listLocalDirectory('/a')
  await client.createDirectory('/a/b')
  const entries = [{ name: 'b', path: '/a/b', isDirectory: true, isFile: false, isSymbolicLink: false }]
  answers['GET /api/fs/list'] = { directory: '/a', entries }
  expect(await client.listLocalDirectory('/a')).toEqual(entries)
  old.release()
  expect(await before).toEqual([])
  expect(await client.listLocalDirectory('/a')).toEqual(entries)
})

test('many folders are asked for together, and each caller gets its own answer', async () => {
  const { client, sent } = createFakeServer({
    'POST /api/fs/directory-stats': {
      results: [
        { path: '/here', isDirectory: true },
        { path: '/gone', isDirectory: false, reason: 'not-found' },
        { path: '/locked', isDirectory: false, reason: 'os-permission' },
      ],
    },
  })
  const paths = ['/here', '/here/', '/gone', '/locked', '/unanswered', ' ']
  expect(await Promise.all(paths.map(client.getDirectoryAvailability))).toEqual([
    'available',
    'available',
    'missing',
    'unknown',
    'unknown',
    'unknown',
  ])
  expect(sent.map(({ body }) => body)).toEqual([{ paths: ['/here', '/gone', '/locked', '/unanswered'] }])
})

test('a folder of the server that was left is never looked for at the next one', async () => {
  const { client, sent, switchServer } = createFakeServer()
  const answer = client.getDirectoryAvailability('/a')
  switchServer()
  expect(await answer).toBe('unknown')
  expect(sent).toEqual([])
})

test("the server's own words explain a refusal", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { client, answers, calls } = createFakeServer({
    'POST /api/morvalen/directory': status(400, { error: 'This is no folder.' }),
    'POST /api/fs/clone': status(500),
    'GET /api/fs/home': status(500),
  })
  await expect(client.createDirectory('/a', { asProject: true })).rejects.toThrow('This is no folder.')
  await expect(client.setOpenCodeWorkingDirectory('/a')).rejects.toThrow('This is no folder.')
  await expect(client.cloneRepository({ remoteUrl: 'x', destinationPath: '/a' })).rejects.toThrow('Failed to clone repository')
  await expect(client.getFilesystemHomeInfo()).rejects.toThrow('Failed to resolve the chats root (500)')
  expect(await client.getFilesystemHome()).toBeNull()
  answers['GET /api/fs/home'] = { home: '/home/ann' }
  expect(await client.getFilesystemHome()).toBe('/home/ann')
  const before = calls().length
  expect(await client.setOpenCodeWorkingDirectory(' ')).toBeNull()
  expect(calls()).toHaveLength(before)
})

test('found files come with their name, whole path and kind', async () => {
  const data = [
    { path: 'docs/Guide.MD', type: 'file' },
    { path: 'src/', type: 'directory' },
  ]
  const { client } = createFakeServer({ 'GET /api/fs/find': { location, data } })
  expect(await client.searchFiles('g', { directory: '/repo', limit: Number.NaN })).toEqual([
    { name: 'Guide.MD', path: '/repo/docs/Guide.MD', relativePath: 'docs/Guide.MD', extension: 'md' },
    { name: 'src', path: '/repo/src', relativePath: 'src' },
  ])
})
