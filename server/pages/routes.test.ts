/*
 * Sends requests to an in-process Hono application whose page folder is a temporary directory, and
 * checks what comes back: page headers, caching, redirects, assets and the manifest. Setup writes
 * the files first, then hands their folder to the shared services and registers the routes. The
 * tests share that folder and the list of server ids, so one that changes either puts it back
 * before the next runs.
 */
import { createHash } from 'node:crypto'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { brotliCompressSync, brotliDecompressSync, gunzipSync } from 'node:zlib'
import { Hono } from 'hono'
import { afterAll, beforeAll, describe, expect, it, test } from 'vitest'
import { servedProviderLogos } from '../../src/contract/provider-logos'
import type { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { findProviderLogo } from './provider-logos'
import { pagesRoom, strayVisitsRoom } from './routes'

/**
 * The line breaks and quotes count: the policy's hash covers exactly the text between the script
 * tags.
 */
const inlineScript = "\n  document.title = 'ready'\n"
const page = `<!doctype html><head></head><script>${inlineScript}</script><script type="module" src="/assets/main-abcdefgh.js"></script>`
const program = 'export const answer = 42'

let folder: string
const http = new Hono()
/**
 * Read anew through the closure at each call, so a test can change whose page is served without
 * registering the routes again.
 */
let serverIds = ['office']
const services = { listServerIds: () => serverIds } as Services
const named = (ids: string) => page.replace('</head>', `<meta name="morvalen-server" content="${ids}" /></head>`)
const get = (path: string, headers: Record<string, string> = {}) => http.request(path, { headers })

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-pages-'))
  await mkdir(join(folder, 'client', 'assets'), { recursive: true })
  // Lies one level above the served folder, where the encoded paths further down would lead:
  // client/assets/../../secret.txt is this file.
  await writeFile(join(folder, 'secret.txt'), 'secret')
  await writeFile(join(folder, 'client', 'index.html'), page)
  await writeFile(join(folder, 'client', 'manifest.webmanifest'), '{}')
  await writeFile(join(folder, 'client', 'assets', 'main-abcdefgh.js'), program)
  // Only a Brotli copy exists on disk.
  await writeFile(join(folder, 'client', 'assets', 'main-abcdefgh.js.br'), brotliCompressSync(program))
  services.environment = { pagesDirectory: join(folder, 'client') } as Services['environment']
  http.onError((error) => (error as HttpFailure).toResponse())
  // Hono tries handlers in the order of their registration, so the pages come before the stray
  // visits.
  for (const enter of [pagesRoom, strayVisitsRoom]) enter({ http, socket: () => {} }, services)
})
afterAll(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))

describe('pages', () => {
  it('run only their own inline scripts and cannot be framed elsewhere', async () => {
    const response = await get('/?session=ses_1')
    expect(await response.text()).toBe(named('office'))
    expect(response.headers.get('content-type')).toBe('text/html; charset=utf-8')
    const policy = response.headers.get('content-security-policy') ?? ''
    const hash = createHash('sha256').update(inlineScript).digest('base64')
    // The semicolon right after the hash shows that it is the only one: the script with a src adds
    // none.
    expect(policy).toContain(`script-src 'self' 'wasm-unsafe-eval' 'sha256-${hash}';`)
    expect(policy).toContain("frame-ancestors 'self'")
  })

  it('are asked for each time, and sent only when they changed', async () => {
    const first = await get('/')
    expect(first.headers.get('cache-control')).toBe('no-cache')
    const etag = first.headers.get('etag') ?? ''
    // The W/ prefix marks a weak tag, which must still match the one that was sent.
    expect((await get('/', { 'if-none-match': `W/${etag}` })).status).toBe(304)
    await writeFile(join(folder, 'client', 'index.html'), `${page}<p>new</p>`)
    expect((await get('/', { 'if-none-match': etag })).status).toBe(200)
    await writeFile(join(folder, 'client', 'index.html'), page)
  })

  it('say whose they are, also to a browser that has them from another server at this address', async () => {
    const etag = (await get('/')).headers.get('etag') ?? ''
    serverIds = ['renewed', 'home']
    const other = await get('/', { 'if-none-match': etag, 'accept-encoding': 'gzip' })
    // The file is the same as before and only the ids differ, so the old tag must not match. A 304
    // would have no body to unpack.
    expect(gunzipSync(await other.arrayBuffer()).toString()).toBe(named('renewed home'))
    serverIds = ['office']
  })
})

test.each([
  ['/settings', {}, '/'],
  ['/chat/ses_1', { 'sec-fetch-dest': 'document' }, '/'],
  ['/settings', { 'sec-fetch-dest': 'iframe' }, null],
  ['/settings', { accept: '*/*' }, null],
  ['/api/session', {}, null],
])('who visits %s, which is no page, with %j comes to %s', async (path, headers, place) => {
  const { status, headers: answered } = await get(path, { accept: 'text/html,*/*;q=0.8', ...headers })
  expect([status, answered.get('location')]).toEqual([place ? 302 : 404, place])
})

describe('assets', () => {
  it('stay in the browser for good, packed when it can unpack them', async () => {
    const packed = await get('/assets/main-abcdefgh.js', { 'accept-encoding': 'gzip, br' })
    expect(packed.headers.get('cache-control')).toContain('immutable')
    expect(packed.headers.get('content-encoding')).toBe('br')
    expect(packed.headers.get('content-type')).toContain('text/javascript')
    expect(brotliDecompressSync(await packed.arrayBuffer()).toString()).toBe(program)
    const plain = await get('/assets/main-abcdefgh.js')
    expect(plain.headers.has('content-encoding')).toBe(false)
    expect(await plain.text()).toBe(program)
  })

  // The slashes are written as %2f because URL parsing would resolve a plain ../ before any route
  // saw it.
  it.each([
    ['/manifest.webmanifest', 200],
    ['/assets/main-00000000.js', 404],
    ['/other.html', 404],
    ['/assets/', 404],
    ['/assets/..%2f..%2fsecret.txt', 404],
    ['/..%2fsecret.txt', 404],
    ['/npm/@fontsource/..%2f..%2ftsx/files/x.woff2', 404],
    ['/npm/tsx/files/x.woff2', 404],
    ['/logos/anthropic.svg', 200],
    ['/logos/unheard-of.svg', 404],
    ['/logos/..%2f..%2fSystem%2fadd.svg', 404],
    ['/npm/@fontsource/no-such-font/files/no-such-font-latin-400-normal.woff2', 404],
  ])('%s answers %i', async (path, status) => {
    expect((await get(path)).status).toBe(status)
  })

  it('install the page with the name and position that its user has chosen', async () => {
    const ask = async (query: string) => (await get(`/manifest.webmanifest?${query}`)).json()
    // The manifest on disk is {}, so the answer holds just what the query added. The decoded name
    // loses its leading space.
    expect(await ask('name=%20My%20%22agent%22&orientation=landscape')).toEqual({
      name: 'My "agent"',
      short_name: 'My "agent"',
      orientation: 'landscape',
    })
    // An empty name and an unknown orientation are left out, not passed on.
    expect(await ask('name=&orientation=sideways')).toEqual({})
  })

  it('have every logo that the pages ask for', () => {
    // Resolving throws when the package or its file is absent; the id as second argument names the
    // logo that failed.
    for (const id of servedProviderLogos.keys()) expect(() => findProviderLogo(id), id).not.toThrow()
  })
})
