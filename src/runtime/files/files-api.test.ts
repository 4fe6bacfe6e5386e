/*
 * Runs the files API against a stubbed `fetch` and checks both directions: the address, query,
 * body and cache mode that go out, and the result or error made of what comes back. `sent` is
 * emptied and the stubs are set anew before each test. A test that calls `files` through the
 * shared stub therefore sets `answer` first, then makes the call, then looks at the result or at
 * `sent`. The slow-line test puts its own `fetch` in place, whose body arrives piece by piece
 * under a fake clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createFilesApi, parseDirectoryListing } from './files-api'

/**
 * `/work` turns up as `directory` in the queries of calls that name no folder of their own.
 */
const files = createFilesApi({ getDirectory: () => '/work' })
let sent: { url: URL; init: RequestInit }[] = []
/**
 * A function, since the body of a `Response` can be read only once: a test with several calls
 * needs a new one for each.
 */
let answer: () => Response

beforeEach(() => {
  sent = []
  vi.stubGlobal('location', new URL('http://localhost/'))
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    sent.push({ url: new URL(address, 'http://localhost'), init })
    return answer()
  })
})
afterEach(() => void vi.unstubAllGlobals())

/**
 * A string goes out as it is, which is how a test answers with something that is no JSON.
 */
const answerWith = (body: unknown, status = 200) => {
  answer = () => new Response(typeof body === 'string' ? body : JSON.stringify(body), { status })
}
/**
 * Looks at the first request only, and is empty when none was sent.
 */
const sentQuery = () => Object.fromEntries(sent[0]?.url.searchParams ?? [])

describe('a failed answer', () => {
  const search = () => files.searchContents({ directory: '/work', query: '(', regex: true })
  const taken = { error: 'Taken', reason: 'already-exists' }

  // `toString` is a name that plain objects inherit, so a careless lookup would take it for a
  // known reason; it has to come out as undefined. A body without JSON leaves the message empty,
  // but the status stays.
  it.each([
    [
      'the server’s sentence and reason',
      () => files.listDirectory('/a'),
      404,
      { error: 'Gone', reason: 'not-found' },
      ['Gone', 'not-found', 404],
    ],
    ['a conflict of an upload', () => files.uploadFile('/a', new Blob()), 409, taken, ['Taken', 'already-exists', 409]],
    ['a conflict of a rename', () => files.rename('/a', '/b'), 409, taken, ['Taken', 'already-exists', 409]],
    ['a reason nobody knows', () => files.delete('/a'), 403, { error: 'No', reason: 'toString' }, ['No', undefined, 403]],
    ['no words without JSON', () => files.readFile('/a'), 502, '<html>', ['', undefined, 502]],
    ['the sentence of a download', () => files.downloadFile('/a'), 404, { error: 'Gone' }, ['Gone', undefined, 404]],
    ['a search that failed otherwise', search, 501, { error: 'No search' }, ['No search', undefined, 501]],
  ] as const)('becomes an error with %s', async (_case, call, status, body, [message, reason, errorStatus]) => {
    answerWith(body, status)
    await expect(call()).rejects.toMatchObject({ name: 'FileSystemError', message, reason, status: errorStatus })
  })

  // The reason decides, not the status: the same 501 without `search-unavailable` is thrown in the
  // table above.
  it('of a search can be a result', async () => {
    answerWith({ error: 'No git', reason: 'search-unavailable' }, 501)
    expect(await search()).toEqual({ status: 'unavailable' })
    answerWith({ error: 'Missing )', reason: 'invalid-pattern' }, 400)
    expect(await search()).toEqual({ status: 'invalid-pattern', message: 'Missing )' })
  })
})

describe('an answer in another form', () => {
  // Text that is no JSON is read as undefined. The listing then lacks its `entries`, the content
  // search fails its schema, and the new folder lacks `success`.
  it('fails where there is nothing to go on with', async () => {
    answerWith('no json')
    const invalid = { reason: 'invalid-response' }
    await expect(files.listDirectory('/a')).rejects.toMatchObject(invalid)
    await expect(files.searchContents({ directory: '/a', query: 'x' })).rejects.toMatchObject(invalid)
    await expect(files.createDirectory('/a')).rejects.toMatchObject(invalid)
  })

  // Missing fields get the cautious value: no file, size 0, no hits, and `success` only where the
  // answer says exactly `true`.
  it('is otherwise no success', async () => {
    answerWith({})
    expect(await files.statFile('/a/')).toEqual({ path: '/a', isFile: false, size: 0 })
    expect(await files.search({ directory: '/a', query: 'x' })).toEqual([])
    expect(await files.writeFile('\\a\\b', '')).toEqual({ success: false, path: '/a/b' })
    answerWith('no json')
    expect(await files.delete('/a')).toEqual({ success: false })
  })

  it('of a listing loses only the entries without name or path', () => {
    // Only the last entry has both name and path. Its `isDirectory: 1` becomes `true`, and the
    // answer's own `/w/` wins over the requested `/x`.
    const entries = [null, { name: 'a' }, { path: '/b' }, { name: 'c', path: '/w/c/', isDirectory: 1, isFile: false }]
    expect(parseDirectoryListing({ path: '/w/', entries }, '/x')).toEqual({
      directory: '/w',
      entries: [{ name: 'c', path: '/w/c', isDirectory: true }],
    })
  })
})

describe('a request', () => {
  // Undefined values are left out of the query, while a plain `false` such as `dirs` is sent. A
  // listing leaves out `respectGitignore: false`, a content search leaves out `true`, and a
  // `maxResults` of NaN sets no limit.
  it.each([
    [() => files.listDirectory('', { respectGitignore: false }), { directory: '/work' }],
    [() => files.listDirectory('\\a\\', { respectGitignore: true }), { path: '/a', respectGitignore: 'true', directory: '/work' }],
    [() => files.search({ directory: '/p', query: 'x', maxResults: NaN }), { directory: '/p', query: 'x', dirs: 'false', type: 'file' }],
    [() => files.searchContents({ directory: '/p/', query: 'x', respectGitignore: true }), { query: 'x', regex: 'false', directory: '/p' }],
    [
      () => files.readFile('/a', { directory: '/p', optional: true, outsideFileGrant: 'g' }),
      { path: '/a', optional: 'true', outsideFileGrant: 'g', directory: '/p' },
    ],
  ])('names only what was asked for (%#)', async (call, query) => {
    // One body serves all five calls: the listing needs `entries`, the content search `matches`,
    // the name search makes an empty list of it, and the read takes it as text.
    answerWith({ entries: [], matches: [] })
    await call()
    expect(sentQuery()).toEqual(query)
  })

  it('to rename carries the paths as typed', async () => {
    answerWith({ success: true, path: '/w/b/' })
    expect(await files.rename('/w\\a ', ' b')).toEqual({ success: true, path: '/w/b' })
    // The backslash, doubled here by JSON, and both blanks survive; only the path in the answer is
    // normalized.
    expect(sent[0]?.init.body).toBe('{"oldPath":"/w\\\\a ","newPath":" b"}')
  })

  it('to write a long text carries its bytes, and what it may write over', async () => {
    answerWith({ success: true })
    // One character more than the 1,000,000 that still go as JSON, so the text is uploaded. Each
    // `ü` takes two bytes in UTF-8, which makes 2,000,002.
    await files.writeFile('/a', 'ü'.repeat(1_000_001), { expected: { size: 3, mtimeMs: 4.5 } })
    expect([sent[0]?.url.pathname, sentQuery()]).toEqual([
      '/api/fs/upload',
      { path: '/a', overwrite: 'true', expected: '3,4.5', directory: '/', changedBy: expect.any(String) },
    ])
    expect(sent[0]?.init.body).toHaveProperty('size', 2_000_002)
  })

  it('to read passes the browser’s cache only when asked', async () => {
    answerWith('x')
    for (const options of [{}, { fresh: true }, { optional: true }]) await files.readFile('/a', options)
    expect(sent.map(({ init }) => init.cache)).toEqual(['default', 'no-store', 'no-store'])
  })
})

// Only the first row is valid UTF-8, and it keeps its mark; the UTF-16 row loses its own in
// decoding. The byte 0xfc reads as `ü` after a plain `g`, but as U+FFFD once valid UTF-8 precedes
// it or the control byte 0x01 follows.
it.each([
  ['with its byte order mark', [0xef, 0xbb, 0xbf, 0x61], '\uFEFFa', true],
  ['of older programs', [0x67, 0xfc], 'gü', false],
  ['of which a part is damaged', [0xc3, 0xbc, 0xfc], 'ü\uFFFD', false],
  ['in two bytes a letter', [0xff, 0xfe, 0x61, 0, 0xfc, 0], 'aü', false],
  ['that is none', [0x67, 0xfc, 0x01], 'g\uFFFD\x01', false],
])('reads text %s, and tells whether saving would destroy it', async (_name, bytes, content, isUtf8) => {
  answer = () => new Response(new Uint8Array(bytes))
  expect(await files.readFile('/a')).toEqual({ content, path: '/a', isUtf8 })
})

// Each piece takes 20 seconds, and the limit of 30 starts again with each one. Four pieces end at
// 100 seconds without a gap that is too long; after three, the last comes at 60 and the read is
// given up at 90.
it.each([
  ['arrives, however long that takes', 4, 'aaaa'],
  ['is given up when nothing comes any more', 3, 'TimeoutError'],
])('a file on a slow line %s', async (_name, partCount, expected) => {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', async (_address: string, { signal }: RequestInit) => {
    let sentCount = 0
    const pull = async (stream: ReadableStreamDefaultController) => {
      await new Promise((resolve) => setTimeout(resolve, 20_000))
      // With four pieces the fifth pull closes the stream. With three, the fourth pull never
      // settles, like a line that has gone dead.
      if (sentCount++ < partCount) stream.enqueue(new Uint8Array([0x61]))
      else if (partCount === 4) stream.close()
      else await new Promise(() => {})
    }
    // A hand-made `Response` knows nothing of the signal, so the abort has to break the stream
    // itself and hand on its reason.
    return new Response(
      new ReadableStream({ start: (stream) => signal?.addEventListener('abort', () => stream.error(signal.reason)), pull }),
    )
  })
  // Both outcomes are handled before the clock moves; otherwise the rejection would go unhandled
  // while time passes.
  const reading = files.readFile('/a').then(
    ({ content }) => content,
    (error: Error) => error.name,
  )
  await vi.advanceTimersByTimeAsync(200_000)
  // `afterEach` takes back only the globals, so the clock is restored here.
  vi.useRealTimers()
  expect(await reading).toBe(expected)
})
