/*
 * Gives printed output to `findServedPage` and compares the address it picks. Together the cases
 * fix what goes first: announced before merely mentioned, this machine before the network, the
 * server in front before the one behind it. Expected addresses end in a slash where the output has
 * none, since they are compared as a parsed `href`.
 */
import { expect, test } from 'vitest'
import { findServedPage } from './server-addresses'

/**
 * In the first case a colour code stands between the colon and 5173, so codes must go before
 * addresses are read. In "a server behind another" the arrow marks 4000 as proxied, which also
 * drops the line that announces it and leaves 3000. The help link is null: its host isn't local
 * and its line announces nothing.
 */
const servers: Record<string, [output: string, page: string | null]> = {
  'colours and a second address that can’t be opened': [
    '  \x1b[32m➜\x1b[39m  \x1b[1mLocal\x1b[22m:   \x1b[36mhttp://localhost:\x1b[1m5173\x1b[22m/\x1b[39m\n  ➜  Network: use --host to expose',
    'http://localhost:5173/',
  ],
  'an address of the network first': ['  Network: ready on http://192.168.1.7:3000\n  http://localhost:3000', 'http://localhost:3000/'],
  'a port and an address that leads nowhere': ['Serving HTTP on 0.0.0.0 port 8000 (http://0.0.0.0:8000/) ...', 'http://127.0.0.1:8000/'],
  'only a port': ['Server listening on port 3000', 'http://127.0.0.1:3000/'],
  'several ports': ["Tomcat started on port(s): 8080 (http) with context path ''", 'http://127.0.0.1:8080/'],
  'a port behind a colon': ['listening on :8080', 'http://127.0.0.1:8080/'],
  'the end of a sentence': ['Starting development server at http://127.0.0.1:8000/.', 'http://127.0.0.1:8000/'],
  'a sentence without blanks': ['服务已启动：http://localhost:3000，按 Ctrl+C 停止', 'http://localhost:3000/'],
  'two addresses without a blank between': ['网络：http://192.168.1.5:3000，本地：http://localhost:3000', 'http://localhost:3000/'],
  'two servers': ['API running at http://localhost:4000\nLocal: http://localhost:3000', 'http://localhost:4000/'],
  'a server behind another': [
    '[proxy] /api -> http://localhost:4000\nAPI listening at http://localhost:4000\n  Local: http://localhost:3000',
    'http://localhost:3000/',
  ],
  'a line that goes on and on': [`Local: http://a/${'-'.repeat(100_000)}${')'.repeat(100_000)}`, null],
  'a link for help': ['Build failed. See\n  https://example.com:8080/errors/12\n', null],
  'an address without a port': ['The site is ready at https://harbor.test, the mail at https://mail.harbor.test.', 'https://harbor.test/'],
  'words that no other server uses': [
    'calls http://localhost:9000/x?y=1\n› Web is waiting on http://localhost:8081',
    'http://localhost:8081/',
  ],
}

test.each(Object.entries(servers))('reads what servers announce: %s', (_name, [output, page]) => {
  expect(findServedPage(output)?.address ?? null).toBe(page)
})
