/*
 * Runs a client against a fake server and checks both the value a caller gets and, through `sent`,
 * the requests that left for it. Answers are set per route, as plain data or as a function that
 * builds a reply. The cases cover the health probe, the guess at the home folder, the batched
 * folder check and the file search, including input that is doubled, blank or spelled differently.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createFakeServer, location } from './test-server'
import { deriveHomeDirectory } from './home-directory'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const status =
  (code: number, body: object = {}) =>
  () =>
    Response.json(body, { status: code })

// A 500 counts as an answer from OpenCode, whereas 502 and 504 count as none. The HTML comes with
// status 200 but can't be parsed as JSON, so it ends as unhealthy too.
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
  // 2500.7 is cut to 2500. `checkHealth` asks for a wait of 0, and a zero is left out of the query
  // altogether.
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
  // The location's own folder outranks its project's and the one set on the client, so ann wins
  // over bob and cy.
  answers['GET /api/location'] = { directory: '/home/ann/repo', project: { directory: '/home/bob' } }
  expect(await client.getSystemInfo()).toEqual({ homeDirectory: '/home/ann', username: 'ann' })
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
  // The second path is the first with a slash at its end and shares its question; the blank one is
  // not asked about. `/unanswered` is asked about but gets no result, which gives `unknown`.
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
  // Not awaited yet: the server has to change while the question is still held back.
  const answer = client.getDirectoryAvailability('/a')
  switchServer()
  expect(await answer).toBe('unknown')
  expect(sent).toEqual([])
})

test('found files come with their name, whole path and kind', async () => {
  const data = [
    { path: 'docs/Guide.MD', type: 'file' },
    { path: 'src/', type: 'directory' },
  ]
  const { client } = createFakeServer({ 'GET /api/fs/find': { location, data } })
  // NaN is not finite, so the search goes out without a limit.
  expect(await client.searchFiles('g', { directory: '/repo', limit: Number.NaN })).toEqual([
    { name: 'Guide.MD', path: '/repo/docs/Guide.MD', relativePath: 'docs/Guide.MD', extension: 'md' },
    { name: 'src', path: '/repo/src', relativePath: 'src' },
  ])
})

test('a name is looked for as keyboards write it and as a Mac keeps it, and shows once', async () => {
  const { client, sent } = createFakeServer({ 'GET /api/fs/find': { location, data: [{ path: 'cafe\u0301', type: 'file' }] } })
  // Both spellings find the same path, and hits are merged by path.
  expect(await client.searchFiles('caf\u00e9', { directory: '/repo' })).toHaveLength(1)
  expect(sent.map(({ query }) => query.query)).toEqual(['caf\u00e9', 'cafe\u0301'])
})
