/*
 * Tests the catalogue against a real HTTP server on this machine that plays the registry, with
 * archives zipped in memory. openRegistry starts that server and hands back a catalogue pointing
 * at it, together with the list of addresses asked for, and it is closed after each test.
 */
import { strToU8, zipSync } from 'fflate'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { themePackageAnswer } from '../../src/contract/themes'
import { ThemeCatalog } from './theme-catalog'

const log = { info: vi.fn(), warn: vi.fn() }
let registry: Server | undefined

afterEach(() => {
  registry?.close()
  registry = undefined
})

/** A registry that answers these paths; the asked addresses are put into `asked`. */
async function openRegistry(answers: Record<string, unknown>) {
  const asked: string[] = []
  registry = createServer((request, response) => {
    asked.push(request.url ?? '')
    // The query is cut off, so answers are looked up by path alone. An unknown path gets a 404,
    // bytes go out as they are and anything else as JSON.
    const answer = answers[(request.url ?? '').split('?')[0] ?? '']
    response.statusCode = answer === undefined ? 404 : 200
    response.end(answer instanceof Uint8Array ? answer : JSON.stringify(answer ?? {}))
  })
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => registry?.listen(0, '127.0.0.1', resolve))
  const { port } = registry.address() as AddressInfo
  return { asked, catalog: new ThemeCatalog(log, `http://127.0.0.1:${port}`) }
}

test('finds themes of the registry beside the enclosed ones, which are there without it, too', async () => {
  const files = { icon: 'https://example.org/a.png' }
  const found = { namespace: 'somebody', name: 'brass', displayName: 'Brass', version: '1.0.0', files }
  const { asked, catalog } = await openRegistry({ '/api/-/search': { extensions: [found] } })
  const extensions = [
    { namespace: 'morvalen', name: 'brasslight', label: 'Brasslight' },
    { namespace: 'somebody', name: 'brass', label: 'Brass', icon: 'https://example.org/a.png' },
  ]
  // The enclosed extension comes before the one found, whose label is its display name and whose
  // version is dropped.
  expect(await catalog.search(' brass ')).toEqual({ extensions, isOffline: false, hasRegistry: true })
  expect(asked).toEqual(['/api/-/search?query=brass&category=Themes&size=30'])

  // Nothing is expected to listen at port 1, so the search fails and only the enclosed extension
  // is left.
  const offline = new ThemeCatalog(log, 'http://127.0.0.1:1')
  expect(await offline.search('brass')).toEqual({ extensions: extensions.slice(0, 1), isOffline: true, hasRegistry: true })
  const items = await offline.files(extensions[0]!)
  expect(themePackageAnswer.parse({ items }).items.map(({ name }) => name)).toEqual(['Brasslight Dark', 'Brasslight Light'])
  // Without an enclosed match there is nothing to fall back on, so this is an error and not an
  // empty result.
  await expect(offline.search('something else')).rejects.toMatchObject({ status: 502 })
})

test('reads from an extension the files that its manifest names, within bounds', async () => {
  const themes = [
    { label: '%dark%', path: './themes/dark.json' },
    { label: 'Outside', path: '../../../etc/passwd' },
    { path: 'themes/huge.json' },
  ]
  // The huge file is above the limit for a theme, and secret.json is not in the manifest, so it
  // must not turn up.
  const archive = zipSync({
    'extension/package.json': strToU8(JSON.stringify({ contributes: { themes } })),
    'extension/package.nls.json': strToU8('{"dark":"Brass at Night"}'),
    'extension/themes/dark.json': strToU8('{"type":"dark"}'),
    'extension/themes/huge.json': strToU8('x'.repeat(600 * 1024)),
    'extension/secret.json': strToU8('{}'),
  })
  // The download address in this answer leads elsewhere and must not be followed: the second path
  // is made from names and version.
  const { asked, catalog } = await openRegistry({
    '/api/somebody/brass': { version: '1.2.0', files: { download: 'http://127.0.0.1:1/elsewhere' } },
    '/api/somebody/brass/1.2.0/file/somebody.brass-1.2.0.vsix': archive,
  })
  const error = 'This file is missing or too large.'
  expect(await catalog.files({ namespace: 'somebody', name: 'brass', label: 'Brass', url: 'http://127.0.0.1:1' })).toEqual([
    { path: './themes/dark.json', name: 'Brass at Night', text: '{"type":"dark"}' },
    { path: '../../../etc/passwd', name: 'Outside', text: '', error },
    { path: 'themes/huge.json', name: 'huge.json', text: '', error },
  ])
  expect(asked).toHaveLength(2)
  // ".." is refused before anything is asked. The unknown name does reach the registry, whose 404
  // becomes a 502.
  await expect(catalog.files({ namespace: '..', name: 'brass', label: '' })).rejects.toMatchObject({ status: 400 })
  await expect(catalog.files({ namespace: 'somebody', name: 'gone', label: '' })).rejects.toMatchObject({ status: 502 })
})
