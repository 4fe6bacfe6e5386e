import { expect, test } from 'vitest'
import { coverPrivate } from './cover-private'

test.each([
  ['Authorization: Bearer abc.def', 'Authorization: ••••'],
  ['Cookie: sid=abc; other=hunter2', 'Cookie: ••••'],
  ['authorization: AWS4-HMAC-SHA256 Credential=A/2026, Signature=abcd', 'authorization: ••••'],
  ['{"authorization":"Bearer a b","retry":true}', '{"authorization":••••,"retry":true}'],
  ['sent Bearer abc.def', 'sent Bearer ••••'],
  ['Incorrect API key provided: hunter2. See the docs', 'Incorrect API key provided: •••• See the docs'],
  ['the password is hunter2', 'the password is ••••'],
  ['Invalid key "hunter2"', 'Invalid key ••••'],
  ['passphrase=hunter2', 'passphrase=••••'],
  ['password hunter2, token hunter2', 'password ••••, token ••••'],
  ['mysql -phunter2 -u ada', 'mysql -p•••• -u ada'],
  ['mysqldump -u ada -psecret shop', 'mysqldump -u ada -p•••• shop'],
  ['sshpass -p secret ssh nas', 'sshpass -p •••• ssh nas'],
  ['Could not resolve proxy: proxy.firma.zz', 'Could not resolve proxy: ••••'],
  ["no certificate matches target host name 'git.firma.zz'", "no certificate matches target host name '••••'"],
  ["The authenticity of host 'nas (192.168.1.20)' can't be", "The authenticity of host '•••• (••••)' can't be"],
  ['Connection closed by nas port 22', 'Connection closed by •••• port 22'],
  ['Connection to nas closed by remote host.', 'Connection to •••• closed by remote host.'],
  ["Permanently added 'nas' (ED25519) to", "Permanently added '••••' (ED25519) to"],
  ['Timeout, server nas not responding.', 'Timeout, server •••• not responding.'],
  ['No ED25519 host key is known for nas and', 'No ED25519 host key is known for •••• and'],
  ['Host key for nas has changed', 'Host key for •••• has changed'],
  ['Could not resolve host: git.firma.pl', 'Could not resolve host: ••••'],
  ['Failed to connect to git.firma.pl port 443', 'Failed to connect to •••• port 443'],
  ['ssh: connect to host nas port 22: Connection refused', 'ssh: connect to host •••• port 22: Connection refused'],
  ['clone of git.firma.it or git.firma.pl by build.pl', 'clone of •••• or •••• by build.pl'],
  ['curl -u ada:hunter2 failed', 'curl -u ada:•••• failed'],
  ['ssh ada@nas', 'ssh ••••'],
  ['{"apiKey":"hunter2","retry":true}', '{"apiKey":••••,"retry":true}'],
  ['serve --api-token hunter2 --port 80', 'serve --api-token •••• --port 80'],
  ['OPENAI_API_KEY=hunter2 started', 'OPENAI_API_KEY=•••• started'],
  ['invalid key sk-proj-aaaaBBBBcccc1111', 'invalid key ••••'],
  ['got eyJhbGciOi.eyJzdWIiOiIx.c2lnbmF0dXJl', 'got ••••'],
  ['push to https://ada:love@git.example.com/ada/repo.git?x=1 failed', 'push to https://••••/ada/repo.git failed'],
  ['https://hooks.example.com/T0AB12/x9', 'https://••••/••••/••••'],
  ['Nothing answers at http://127.0.0.1:4096/api.', 'Nothing answers at http://127.0.0.1:4096/api.'],
  ['getaddrinfo ENOTFOUND nas', 'getaddrinfo ENOTFOUND ••••'],
  ['connect ECONNREFUSED 192.168.1.20:443', 'connect ECONNREFUSED ••••'],
  ['connect ECONNREFUSED 127.0.0.1:4096', 'connect ECONNREFUSED 127.0.0.1:4096'],
  ['10.1.2.3 and fe80::1ff:fe23:4567:890a, ada@example.org', '•••• and ••••, ••••'],
  ['certificate for build.corp.example.com', 'certificate for ••••'],
  ['ENOENT: open /home/ada/shop/src/main.ts', 'ENOENT: open ~/shop/src/main.ts'],
  [String.raw`C:\Users\ada\shop`, String.raw`~\shop`],
  [String.raw`C:\Users\Ada Lovelace\shop`, String.raw`~\shop`],
  ['GET /api/file?directory=%2Fhome%2Fada%2Fshop', 'GET /api/file?directory=~%2Fshop'],
  ['DB_PASS=hunter2 dbPw=hunter2 SMTPPASS=hunter2', 'DB_PASS=•••• dbPw=•••• SMTPPASS=••••'],
  ['pass: hunter2', 'pass: ••••'],
  [String.raw`{\"password\":\"two words\",\"retry\":true}`, String.raw`{\"password\":••••,\"retry\":true}`],
  [String.raw`{\'password\':\'two words\'}`, String.raw`{\'password\':••••}`],
  [String.raw`{"password":"it \" has quotes","retry":true}`, '{"password":••••,"retry":true}'],
  [
    "Host: git.firma.no. is not in the cert's altnames: DNS:*.firma.info, DNS:nas",
    "Host: •••• is not in the cert's altnames: DNS:••••, DNS:••••",
  ],
  ['clone of git.firma.no, git.firma.in and git.firma.info', 'clone of ••••, •••• and ••••'],
  ['-----BEGIN PRIVATE KEY-----\nabc\n-----END PRIVATE KEY-----', '••••'],
])('%s', (text, shown) => {
  expect(coverPrivate(text)).toBe(shown)
})

test.each([
  'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36',
  '2026-12-28T17:58:57.123Z session.error turn failed session=session-1 type=ProviderError',
  '- config: ok status=200 time=12ms json[object] keys=model,provider,agent',
  'renderer/session-directory console.warn asset=session-chat-pane line=10 column=5',
  'OpenCode auth source: environment',
  'The password is wrong',
  'Unexpected token 5 in JSON, token 4096 of 8192',
  'docker run -p 8080:80 shop',
  'tests passed: all, pass: 12, console.info in main.ts, Host: localhost:4780',
  'mysql -u root -p shop',
  'Connection closed by remote host, reset by peer',
  'Could not connect to the server',
  'src/sync/sync-hooks.test.ts and .env.local',
  `Unexpected token '<', "<!DOCTYPE "... is not valid JSON`,
  'Cannot find package opencode-tools@1.2.3 or opencode@latest',
])('%s stays', (text) => {
  expect(coverPrivate(text)).toBe(text)
})

test('what the caller knows to be private', () => {
  expect(coverPrivate('mybox refused short-one', ['mybox', 'short-one', ''])).toBe('•••• refused ••••')
})

test('a long message does not hold up the window', () => {
  coverPrivate('a')
  const slow = ['a', 'a.', '1', 'aB3_', 'deadbeef-', 'key "', 'a@b.'].filter((piece) => {
    const began = performance.now()
    coverPrivate(piece.repeat(100_000))
    return performance.now() - began > 3000
  })
  expect(slow).toEqual([])
})
