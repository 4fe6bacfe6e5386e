import { expect, test } from 'vitest'
import { findAnnouncedPreviewUrls, findPreviewUrlInOutput, readProxiedPorts } from './server-addresses'

const servers: Record<string, [output: string, urls: string[]]> = {
  'colours and a second address that can’t be opened': [
    '  \x1b[32m➜\x1b[39m  \x1b[1mLocal\x1b[22m:   \x1b[36mhttp://localhost:\x1b[1m5173\x1b[22m/\x1b[39m\n  ➜  Network: use --host to expose',
    ['http://localhost:5173/'],
  ],
  'the port twice': ['Serving HTTP on 0.0.0.0 port 8000 (http://0.0.0.0:8000/) ...', ['http://127.0.0.1:8000/']],
  'only a port': ['Server listening on port 3000', ['http://127.0.0.1:3000/']],
  'a port behind a colon': ['listening on :8080', ['http://127.0.0.1:8080/']],
  'the end of a sentence': ['Starting development server at http://127.0.0.1:8000/.', ['http://127.0.0.1:8000/']],
  'two servers': ['API running at http://localhost:4000\nLocal: http://localhost:3000', ['http://localhost:4000/', 'http://localhost:3000/']],
  'a server behind another': [
    '[proxy] /api -> http://localhost:4000\nAPI listening at http://localhost:4000\n  Local: http://localhost:3000',
    ['http://localhost:3000/'],
  ],
  'a line that goes on and on': [`Local: http://a/${'-'.repeat(100_000)}${')'.repeat(100_000)}`, []],
  'a link for help': ['Build failed. See\n  https://example.com/errors/12\n', []],
}

test.each(Object.entries(servers))('reads what servers announce: %s', (_name, [output, urls]) => {
  expect(findAnnouncedPreviewUrls(output)).toEqual(urls)
})

test.each([
  ['see http://example.com:8080/a?b=1 or http://localhost:9000/x', 'http://localhost:9000/x'],
  ['see (http://[::1]:9000/x) and http://example.com:8080/', 'http://[::1]:9000/x'],
  ['docs: http://localhost:9000/wiki_(a)', 'http://localhost:9000/wiki_(a)'],
  ['nothing but https://example.com/', null],
])('picks the page to look at from %s', (output, url) => {
  expect(findPreviewUrlInOutput(output)).toBe(url)
  expect(findPreviewUrlInOutput(output, { requireAnnounced: true })).toBeNull()
})

test('a port known to be behind another server is no page', () => {
  expect(readProxiedPorts('https://shop.localhost -> :4123')).toEqual([4123])
  expect(findPreviewUrlInOutput('see http://localhost:4123/', { proxiedPorts: [4123] })).toBeNull()
})
