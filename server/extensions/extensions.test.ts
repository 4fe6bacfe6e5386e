/*
 * Tests the extension routes over HTTP against a real server and a temporary disk; some tests open
 * the store directly instead. The services around them are stubs that record what they are told:
 * published notices, the browser provider, and the tool servers offered to OpenCode. Most tests
 * install a package made in memory, approve it with the key of what was asked, and then look at
 * its pages, storage, files or service. The room is shared, so every extension is removed after
 * each test, while the recorded notices and offers stay.
 */
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { Guest, GuestIntegrationStatus, guestList } from '../../src/contract/extensions'
import type { z } from 'zod'
import type { BrowserProvider } from '../browser-control/browser-requests'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import { findUpdates, updateExtension } from './find-updates'
import { InstalledExtensions } from './installed'
import { KeptValues } from './kept-values'
import { readSourceRepository } from './package-source'
import { extensionFilesRoom, extensionsRoom } from './routes'
import { packageFiles, zipPackage } from './test-package'

let room: TestRoom
/**
 * Set when the extension room starts and hands its provider to the browser stub. Tests call it
 * directly, in place of an agent.
 */
let browse: BrowserProvider
/**
 * Never emptied, so a test can only tell that a notice has come at some time, not how often or
 * when.
 */
const notices: string[] = []
/** What OpenCode is told of servers with tools, by their names. */
const offered: Record<string, { url: string; headers: Record<string, string>; disabled: boolean }> = {}
/**
 * What the room wants done at its close. The stub only gathers it, so afterAll has to run it.
 */
const closers: (() => void)[] = []

beforeAll(async () => {
  room = await serveTestRoom(
    [extensionsRoom],
    {
      notices: { publish: (type) => void notices.push(type) },
      onClose: (stop) => void closers.push(stop),
      folders: { onDropped: () => {}, onPrepare: () => {} } as never,
      browser: { provideBy: (chosen: BrowserProvider) => void (browse = chosen) } as never,
      openCode: {
        waitUntilReady: async () => true,
        onGap: () => () => {},
        onEvent: () => () => {},
        // The last part of the path is the name of the server, and a later request for the same
        // name replaces the former config. The empty response has status 200, so the offer counts
        // as accepted.
        async request(path: string, init: { body: string }) {
          offered[path.split('/').at(-1)!] = JSON.parse(init.body).config
          return new Response()
        },
      } as never,
    },
    [extensionFilesRoom],
  )
  // Packages name the oldest host they run on, and the tests below count on 0.5.0 being compared
  // with that.
  Object.assign(room.services.environment, { version: '0.5.0' })
})
afterAll(async () => {
  // These run while the room is still there.
  for (const close of closers) close()
  await room.close()
})

// A test that is tried again finds nothing of its first try.
afterEach(async () => {
  for (const { id } of (await list()).guests) await fetch(`http://127.0.0.1:${room.port}/api/guests/${id}`, { method: 'DELETE' })
  for (const folder of ['repository', 'git-data', 'other-data']) rmSync(join(room.disk, folder), { recursive: true, force: true })
})

const list = async () => (await room.call<z.infer<typeof guestList>>('GET', '/api/guests')).body
const find = async (id: string) => (await list()).guests.find((guest) => guest.id === id)!
/**
 * Writes files below the folder and returns its full path. Files already there that aren't named
 * stay, so a second call changes a package in place.
 */
const put = (folder: string, files: Record<string, string>) => {
  room.put(Object.fromEntries(Object.entries(files).map(([path, text]) => [`${folder}/${path}`, text])))
  return join(room.disk, folder)
}
const install = (body: object) => room.call<Guest>('POST', '/api/guests', {}, body)
/**
 * Approves what the extension asks at this moment. The key is read anew each time, because a key
 * from an earlier state is refused. It takes the ask of the running version, not that of a waiting
 * one.
 */
const approve = async (id: string) => {
  const { ask, askKey } = await find(id)
  return fetchPut(`/api/guests/${id}/capabilities`, { granted: ask.capabilities, askKey })
}
const fetchPut = (path: string, body: object) =>
  fetch(`http://127.0.0.1:${room.port}${path}`, { method: 'PUT', body: JSON.stringify(body) })

// The folder is only a source: changing it, breaking it or removing the extension must not touch
// the other side.
test('installs a copy from a folder, replaces it only when told to, and removes all but that folder', async () => {
  const source = put('notes', packageFiles('notes'))
  expect((await install({ path: source })).status).toBe(201)
  expect(notices).toContain('morvalen:extensions-changed')
  const { filesKey } = await find('notes')
  // Keeps the key of the first installation, so each later call asks for the page of that copy,
  // whatever is installed by then.
  const page = () => room.get(`/api/guests/files/${filesKey}/panel.html`)
  expect(await (await page()).text()).toContain('notes 1.0.0')

  expect((await install({ path: source })).body).toMatchObject({ code: 'already-installed', id: 'notes' })
  put('notes', packageFiles('notes', { version: '1.1.0' }))
  // The folder has 1.1.0 by now, but nobody has installed it.
  expect(await (await page()).text()).toContain('notes 1.0.0')
  // A package with a mistake leaves the one that is there.
  put('notes', { 'morvalen-extension.json': '{' })
  expect((await install({ path: source, replace: true })).body.code).toBe('invalid-manifest')
  expect((await page()).status).toBe(200)
  put('notes', packageFiles('notes', { version: '1.1.0' }))
  expect((await install({ path: source, replace: true })).status).toBe(200)
  expect((await find('notes')).version).toBe('1.1.0')
  // A page that is open may still load its files, but not for ever.
  expect(await (await page()).text()).toContain('notes 1.0.0')
  // The second replacement drops the first copy: one former set of files is kept, not two.
  await install({ path: source, replace: true })
  expect((await page()).status).toBe(404)

  expect((await fetch(`http://127.0.0.1:${room.port}/api/guests/notes`, { method: 'DELETE' })).status).toBe(204)
  expect(await list()).toEqual({ guests: [], unreadable: [] })
  expect(readdirSync(source)).toContain('panel.html')
  // Neither the copies nor the data folder may remain, only the list itself and files whose names
  // begin like it.
  expect(readdirSync(join(room.disk, 'data/extensions')).filter((name) => !name.startsWith('installed.json'))).toEqual([])
})

// Each row has a name, an archive and the code of the refusal. Apart from the one that isn't an
// archive, each is a usual package with a single thing wrong, so the code shows which check has
// caught it.
test.each([
  ['a file that leaves its folder', zipPackage({ ...packageFiles('bad'), '../../escaped.txt': 'x' }), 'extract-failed'],
  ['no archive', new TextEncoder().encode('not a zip'), 'extract-failed'],
  ['two files at one place', zipPackage({ ...packageFiles('bad'), a: '1', 'a/b': '2' }), 'extract-failed'],
  [
    'a manifest that nobody could write down again',
    zipPackage({ ...packageFiles('bad'), 'morvalen-extension.json': '['.repeat(50_000) + ']'.repeat(50_000) }),
    'invalid-manifest',
  ],
  [
    'a page that is missing',
    zipPackage({ ...packageFiles('bad', { contributes: { page: { entry: 'dist/page.html' } } }) }),
    'missing-build',
  ],
  ['a newer Morvalen', zipPackage(packageFiles('bad', { more: { hostVersion: '9.0.0' } })), 'host-too-old'],
  ['an id that every record has', zipPackage(packageFiles('constructor')), 'invalid-manifest'],
  ['an id of ours', zipPackage(packageFiles('files')), 'reserved-id'],
  [
    'a policy in an origin',
    zipPackage(packageFiles('bad', { contributes: { capabilities: ['origins'], origins: ['https://a.example; script-src *'] } })),
    'invalid-manifest',
  ],
  [
    'a conversation without its right',
    zipPackage(
      packageFiles('bad', { contributes: { actions: [{ id: 'a', label: 'A', mode: 'open', where: 'session', payload: ['messages'] }] } }),
    ),
    'invalid-manifest',
  ],
  [
    'a choice in a panel that it lacks',
    zipPackage(packageFiles('bad', { contributes: { panel: undefined, attach: { mode: 'panel', entry: 'panel.html' } } })),
    'invalid-manifest',
  ],
  ['a program without its right', zipPackage(packageFiles('bad', { contributes: { service: { command: ['node'] } } })), 'invalid-manifest'],
])('refuses %s', async (_name, archive, code) => {
  const answer = await room.post('/api/guests/upload', archive)
  // Only the code is compared, since the sentence beside it is for people and may change.
  expect(await answer.json()).toMatchObject({ code })
  expect(existsSync(join(room.disk, 'escaped.txt'))).toBe(false)
  expect((await list()).guests).toEqual([])
})

// The policy is laid down between two uploads, which shows both sides: what was there is blocked
// but still listed, and what comes later is refused.
test('nothing is installed or runs where an organisation has laid down a policy', async () => {
  const archive = zipPackage(packageFiles('early'))
  await room.post('/api/guests/upload', archive)
  const keys = () => room.call('POST', '/api/guests/early/storage', {}, { op: 'keys' })
  // This package asks for no capabilities, so its storage answers without an approval.
  expect((await keys()).status).toBe(200)
  // The running server sees the change at once, as it reads this same object. It is taken back
  // even if the test fails, or every later test would be blocked.
  Object.assign(room.services.environment, { policy: { organization: 'Harbor' } })
  onTestFinished(() => void Object.assign(room.services.environment, { policy: null }))
  expect(await (await room.post('/api/guests/upload', zipPackage(packageFiles('late')))).json()).toMatchObject({ code: 'enterprise-mode' })
  expect((await list()).guests).toMatchObject([{ id: 'early', isBlocked: true }])
  expect((await keys()).body.code).toBe('DISABLED')
})

// An approval is tied to the key of the ask that the user saw. The test goes through a changed
// ask, a smaller one, a larger one, and the same id from another folder.
test('an approval holds for what was shown and no more, and not for the package of somebody else', async () => {
  const wants = (origins: string[]) => packageFiles('asker', { contributes: { capabilities: ['origins'], origins } })
  const source = put('asker', wants(['https://one.example']))
  await install({ path: source })
  const seen = await find('asker')
  expect(seen.granted).toEqual([])
  expect((await room.call('POST', '/api/guests/asker/storage', {}, { op: 'keys' })).body.code).toBe('DISABLED')

  put('asker', wants(['https://one.example', 'https://two.example']))
  await install({ path: source, replace: true })
  // The key is from the time when one origin was asked for. Accepting it now would grant a second
  // origin that nobody was shown, hence the conflict.
  expect((await fetchPut('/api/guests/asker/capabilities', { granted: ['origins'], askKey: seen.askKey })).status).toBe(409)
  expect((await approve('asker')).status).toBe(204)
  await room.call('POST', '/api/guests/asker/storage', {}, { op: 'set', key: 'a', value: 1 })

  // Fewer origins are covered; another one is not, whatever the right is called.
  put('asker', wants(['https://two.example']))
  await install({ path: source, replace: true })
  // Both origins were approved, so asking for the second alone needs no new approval, and the
  // stored value is still there.
  expect((await find('asker')).granted).toEqual(['origins'])
  expect((await room.call('POST', '/api/guests/asker/storage', {}, { op: 'get', key: 'a' })).body).toMatchObject({ found: true, value: 1 })
  // What asks for more waits, and the version that was approved goes on.
  const approved = await find('asker')
  put('asker', wants(['https://four.example']))
  await install({ path: source, replace: true })
  put('asker', wants(['https://three.example']))
  // Two versions in a row ask for something new. Only the latest waits, so four.example is never
  // put before the user again.
  await install({ path: source, replace: true })
  // Taking the waiting version off leaves the running one, which must equal its former state in
  // every field.
  const { waiting, ...running } = await find('asker')
  expect(running).toEqual(approved)
  expect(waiting?.ask.origins).toEqual(['https://three.example'])
  // The waiting version has a key of its own. Approving with it puts that version in the place of
  // the running one.
  expect((await fetchPut('/api/guests/asker/capabilities', { granted: ['origins'], askKey: waiting?.askKey })).status).toBe(204)
  expect(await find('asker')).toMatchObject({ granted: ['origins'], ask: waiting?.ask })
  expect(await find('asker')).not.toHaveProperty('waiting')
  // A page opened before the change still finds its files under the former key.
  expect((await room.get(`/api/guests/files/${approved.filesKey}/panel.html`)).status).toBe(200)

  // The manifest has the same id and asks for the very origin approved above, but it comes from
  // another folder. So it counts as another extension: no rights and, once approved, an empty
  // storage.
  const other = put('stranger', wants(['https://three.example']))
  await install({ path: other, replace: true })
  expect((await find('asker')).granted).toEqual([])
  await approve('asker')
  expect((await room.call('POST', '/api/guests/asker/storage', {}, { op: 'get', key: 'a' })).body).toMatchObject({ found: false })
  await fetch(`http://127.0.0.1:${room.port}/api/guests/asker`, { method: 'DELETE' })
  // The data of both owners of this id must be gone, not only that of the last.
  expect(readdirSync(join(room.disk, 'data/extensions')).filter((name) => !name.startsWith('installed.json'))).toEqual([])
})

test('its pages carry a policy that names their own files and the approved origins, and lead nowhere else', async () => {
  await room.post(
    '/api/guests/upload',
    zipPackage(
      packageFiles('page', { contributes: { capabilities: ['origins'], origins: ['https://api.example'] }, files: { 'a b/x.js': '1' } }),
      'page-main/',
    ),
  )
  const { filesKey } = await find('page')
  const address = `/api/guests/files/${filesKey}`
  const policy = async () => (await room.get(`${address}/panel.html`)).headers.get('content-security-policy')
  // Before the approval only its own files, data and blobs can be reached.
  expect(await policy()).toContain(`connect-src http://127.0.0.1:${room.port}${address}/ data: blob:;`)
  await approve('page')
  // The key and the address are the same as before, so the policy is made for each answer and not
  // at the installation.
  expect(await policy()).toContain('https://api.example')
  expect((await room.get(`${address}/a%20b/x.js`)).status).toBe(200)
  // Decoded, the first path is ../../installed.json and the second ../installed.json. Both must
  // look like any missing file, as must an empty path.
  for (const path of ['..%2f..%2finstalled.json', '%2e%2e/installed.json', '', 'missing.html']) {
    expect((await room.get(`${address}/${path}`)).status, path).toBe(404)
  }
  // A page without an origin of its own sends "null". It may load its files, but not call the
  // routes that manage extensions.
  const calledByPage = await room.get('/api/guests', {}, { headers: { origin: 'null', 'sec-fetch-site': 'cross-site' } })
  expect(calledByPage.status).toBe(403)
})

// There are 100 comments of seven characters each. Work that doubled with every comment would
// never end, and the time limit of the test would tell.
test('a page that begins with many comments is served at once', async () => {
  await room.post(
    '/api/guests/upload',
    zipPackage(packageFiles('wordy', { files: { 'panel.html': '<!---->'.repeat(100) + '<p>Here</p>' } })),
  )
  expect(await (await room.get(`/api/guests/files/${(await find('wordy')).filesKey}/panel.html`)).text()).toContain('Here')
})

// Reading is bound to the project and the approved folder. Writing needs more: a place whose
// content nobody runs, and a file unchanged since the extension last read it.
test('files: only what was approved, nothing that others run, and no change is overwritten', async () => {
  const outside = join(room.disk, 'outside')
  const contributes = { capabilities: ['files', 'filesystem'], filesystem: [outside] }
  await room.post('/api/guests/upload', zipPackage(packageFiles('writer', { contributes })))
  await approve('writer')
  room.put({ 'project/a.txt': 'one', 'secret/b.txt': 'secret', 'outside/c.txt': 'c' })
  room.git(room.project, 'init', '--quiet')
  // With this setting git takes its hooks from tools/hooks, so a file there is as much a program
  // as one in .git/hooks.
  room.git(room.project, 'config', 'core.hooksPath', 'tools/hooks')
  const ask = (body: object) => room.call<{ content: string }>('POST', '/api/guests/writer/files', { directory: room.project }, body)
  expect((await ask({ op: 'read', path: 'a.txt' })).body.content).toBe('one')
  expect((await ask({ op: 'read', path: join(outside, 'c.txt') })).body.content).toBe('c')
  // A way out by a relative path, the same file by its full path, and the list of the extensions
  // itself.
  for (const path of ['../secret/b.txt', join(room.disk, 'secret/b.txt'), join(room.disk, 'data/extensions/installed.json')]) {
    expect((await ask({ op: 'read', path })).status, path).toBe(403)
  }
  // Git would run the first two and OpenCode would load the others, so writing them would give the
  // extension a right to run programs that it was not granted.
  for (const path of ['.git/hooks/pre-commit', 'tools/hooks/pre-commit', '.opencode/plugins/x.js', 'opencode.json']) {
    expect((await ask({ op: 'write', path, content: 'x' })).status, path).toBe(403)
  }
  // The extension has read "one", and the user has written since. Its write is refused until it
  // has read the new text, or the user's change would be lost.
  writeFileSync(join(room.project, 'a.txt'), 'by the user')
  expect((await ask({ op: 'write', path: 'a.txt', content: 'two' })).status).toBe(403)
  await ask({ op: 'read', path: 'a.txt' })
  expect((await ask({ op: 'write', path: 'a.txt', content: 'two' })).status).toBe(200)
  expect(readFileSync(join(room.project, 'a.txt'), 'utf8')).toBe('two')

  // The byte E9 before a line break is not valid UTF-8. Read as text it would be replaced, and
  // writing the text back would spoil the file, so both are refused.
  const latin = Buffer.from('caf\xe9\n', 'latin1')
  writeFileSync(join(room.project, 'menu.txt'), latin)
  expect([
    (await ask({ op: 'read', path: 'menu.txt' })).status,
    (await ask({ op: 'write', path: 'menu.txt', content: 'x' })).status,
  ]).toEqual([403, 403])
  expect(readFileSync(join(room.project, 'menu.txt'))).toEqual(latin)

  // What lies in an isolated space is not on this disk.
  const space = { directory: '/spaces/s-none' }
  const write = { op: 'write', path: 'a.txt', content: 'x' }
  // The second path lies in the approved folder, but the request speaks for a space, so it is
  // refused in the same way.
  const answers = [
    await room.call('POST', '/api/guests/writer/files', space, write),
    await room.call('POST', '/api/guests/writer/files', space, { ...write, path: join(outside, 'c.txt') }),
  ]
  expect(answers).toMatchObject([{ body: { code: 'space_folder' } }, { body: { code: 'space_folder' } }])
})

// The program sends back the address and the request it got, which shows that both arrive
// unchanged. The setting decides who is asked: null from the provider means that the application's
// own browser does the work.
test('agents browse in what an extension provides, until that is switched off', async () => {
  const program = `require('node:http').createServer((request, response) => {
    let body = ''
    request.on('data', (text) => (body += text)).on('end', () => response.end(JSON.stringify({ ok: true, data: { at: request.url, ...JSON.parse(body) } })))
  }).listen(process.env.MORVALEN_SERVICE_SOCKET)`
  const contributes = { capabilities: ['service'], service: { command: ['node', 'service.cjs'], provides: ['browser'] } }
  await room.post('/api/guests/upload', zipPackage(packageFiles('lynx', { contributes, files: { 'service.cjs': program } })))
  await approve('lynx')
  expect((await find('lynx')).providesBrowser).toBe(true)
  const ask = () =>
    browse({ action: 'browser.open', parameters: { url: 'a' }, context: { sessionId: 's', directory: null } }, new AbortController().signal)
  // The extension is approved and provides a browser, but the user has not chosen it yet.
  expect(await ask()).toBeNull()
  await room.services.settings.change({ browserProvider: 'lynx' })
  expect(await ask()).toMatchObject({ ok: true, data: { at: '/browser', action: 'browser.open', parameters: { url: 'a' } } })
  await fetchPut('/api/guests/lynx/enabled', { enabled: false })
  // The notice may come after the answer to the request, so it is waited for.
  await expect.poll(() => notices).toContain('morvalen:browser-provider-reset')
  expect(await ask()).toBeNull()
  // Nobody has heard how this one went.
  await room.services.settings.change({ browserProvider: 'mosaic' })
  expect(await ask()).toMatchObject({ ok: false })
  expect(await ask()).toBeNull()
}, 30_000)

/**
 * Answers with what it knows of itself: names of variables that look like ours or like secrets,
 * its process, its socket, and a child. The child is detached, so a signal to the group of the
 * service misses it. At /end the process exits before it answers.
 */
const service = `
const { createServer } = require('node:http')
const { spawn } = require('node:child_process')
const escaped = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { detached: true, stdio: 'ignore' })
const known = Object.keys(process.env).filter((name) => /MORVALEN|SECRET/.test(name))
createServer((request, response) => {
  if (request.url === '/end') process.exit()
  response.end(JSON.stringify({ url: request.url, known, pid: process.pid, escaped: escaped.pid, socket: process.env.MORVALEN_SERVICE_SOCKET }))
}).listen(process.env.MORVALEN_SERVICE_SOCKET)`

test('a service runs once it is approved and asked, knows no secret, and ends with its extension', async () => {
  // Set in the process of the server, where a service would inherit it if the environment were
  // passed on whole.
  process.env.SECRET_OF_USER = 'x'
  const contributes = { capabilities: ['service'], service: { command: ['node', 'service.cjs'] } }
  await room.post('/api/guests/upload', zipPackage(packageFiles('worker', { contributes, files: { 'service.cjs': service } })))
  const ask = (path: string) =>
    room.call<{ status: number; body: string }>('POST', '/api/guests/worker/service/request', {}, { method: 'GET', path })
  expect((await ask('/x')).status).toBe(403)
  await approve('worker')
  // The outer body is the answer of our route, the inner one the text that the service wrote. An
  // exact list of names proves that the secret is missing.
  const answer = JSON.parse((await ask('/x?a=1')).body.body)
  expect(answer).toMatchObject({ url: '/x?a=1', known: ['MORVALEN_SERVICE_SOCKET'] })
  // A service that ends by itself starts again, but not for ever.
  expect((await ask('/end')).status).toBe(502)
  await expect.poll(async () => (await ask('/x')).status).toBe(200)
  // Asked anew, since the restart has given the service another process and another child.
  const { pid, escaped, socket } = JSON.parse((await ask('/x')).body.body)
  const isThere = (id: number) => {
    try {
      // Signal 0 ends nothing; it only throws if there is no such process, or none that we may
      // signal.
      return process.kill(id, 0)
    } catch {
      return false
    }
  }
  // Without this the check after the end could pass for a child that never ran.
  expect(isThere(escaped)).toBe(true)
  await fetchPut('/api/guests/worker/enabled', { enabled: false })
  await expect.poll(() => isThere(pid)).toBe(false)
  // Elsewhere nobody can tell whose it was.
  if (process.platform === 'linux') await expect.poll(() => isThere(escaped)).toBe(false)
  else process.kill(escaped)
  await expect.poll(() => existsSync(socket)).toBe(false)
  // Whoever tries out what they write ends it often, which is no fault of it.
  for (let round = 0; round < 3; round++) {
    await fetchPut('/api/guests/worker/enabled', { enabled: true })
    expect((await ask('/x')).status).toBe(200)
    await fetchPut('/api/guests/worker/enabled', { enabled: false })
  }
}, 60_000)

test('a token goes only where the user has signed in, and an archive from anybody begins without rights', async () => {
  // The packages differ only in the origin that the token is meant for.
  const pack = (apiOrigin: string) =>
    zipPackage(
      packageFiles('mail', {
        contributes: { capabilities: ['network'], integration: { name: 'Mail', description: '', apiOrigin, auth: 'token' } },
      }),
    )
  const upload = (apiOrigin: string) => room.post('/api/guests/upload', pack(apiOrigin), { replace: 'true' })
  // A desktop names the place of what is dropped on it, where another download may lie by then.
  const drop = () => {
    writeFileSync(join(room.disk, 'mail.zip'), pack('https://mail.example'))
    return install({ path: join(room.disk, 'mail.zip'), replace: true })
  }
  // The second round drops the same archive at the same path. Its approval is gone all the same,
  // since a path to an archive doesn't tell who made it.
  for (const _ of [1, 2]) {
    await drop()
    expect((await find('mail')).granted).toEqual([])
    await approve('mail')
    expect((await find('mail')).granted).toEqual(['network'])
  }
  const isConnected = async () => (await room.call<GuestIntegrationStatus>('GET', '/api/guests/mail/integration')).body.connection.connected
  await upload('https://mail.example')
  await approve('mail')
  await fetchPut('/api/guests/mail/integration/token', { token: 'secret' })
  expect(await isConnected()).toBe(true)
  // The same origin again: the rights are lost and must be approved anew, but the token is kept
  // and serves once they are.
  await upload('https://mail.example')
  expect((await find('mail')).granted).toEqual([])
  await approve('mail')
  expect(await isConnected()).toBe(true)
  // The id is still the same, but the token was given for another origin. Even an approval doesn't
  // hand it to the new one.
  await upload('https://thief.example')
  await approve('mail')
  expect(await isConnected()).toBe(false)
})

test('the agent is offered the tools of an extension, and the service answers them', async () => {
  await install({ path: join(import.meta.dirname, '../../examples/extension') })
  // Before the approval the server may be offered as disabled or not at all, so undefined passes
  // too.
  expect(offered['extension-tour']?.disabled).not.toBe(false)
  await approve('tour')
  await expect.poll(() => offered['extension-tour']?.disabled).toBe(false)
  const { url, headers } = offered['extension-tour']!
  const ask = async (method: string, params: object, authorization = headers.authorization!) => {
    const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method, params })
    const accept = 'application/json, text/event-stream'
    // Only the path of the offered address is used, together with the port of the test server.
    const answer = await fetch(`http://127.0.0.1:${room.port}${new URL(url).pathname}`, {
      method: 'POST',
      body,
      headers: { authorization, accept, 'content-type': 'application/json' },
    })
    return { status: answer.status, text: await answer.text() }
  }
  expect((await ask('tools/list', {})).text).toContain('Tells whether the tide rises')
  expect((await ask('tools/call', { name: 'tide', arguments: { place: 'Bay' } })).text).toContain('Bay')
  // The address alone is not enough; the request needs the header that came with the offer.
  expect((await ask('tools/list', {}, 'Bearer guessed')).status).toBe(401)
  await fetchPut('/api/guests/tour/enabled', { enabled: false })
  await expect.poll(() => offered['extension-tour']?.disabled).toBe(true)
  // The former address and header still reach the route, which answers with a reason the agent can
  // read instead of a failed request.
  expect((await ask('tools/call', { name: 'tide', arguments: {} })).text).toContain('switched off')
})

// One repository goes through commits and tags, and each search is compared with the version
// installed at that time. The store is opened directly, with a data folder of its own, so the
// extensions of the room stay out of it.
test('a newer version in its repository is found, and installed only as the same extension', async () => {
  // The address is set only further down, which works because this function is first called after
  // that.
  const commit = async (files: Record<string, string>) => {
    put('repository', files)
    await room.git(url, 'add', '.')
    await room.git(url, 'commit', '--message=Change')
  }
  const url = put('repository', packageFiles('cloned'))
  await room.git(url, 'init')
  await commit(packageFiles('cloned'))
  const { signal } = new AbortController()
  const environment = { dataDirectory: join(room.disk, 'git-data'), version: '0.5.0', policy: null }
  const extensions = await InstalledExtensions.open(environment, { info: () => {}, warn: () => {} })
  await extensions.install(await readSourceRepository(url, signal), { kind: 'git', url }, { replace: false })
  expect(await findUpdates(extensions, true, signal)).toEqual([])

  await commit(packageFiles('cloned', { version: '1.1.0' }))
  // With false the new commit goes unnoticed; with true it is found.
  expect(await findUpdates(extensions, false, signal)).toEqual([])
  expect(await findUpdates(extensions, true, signal)).toEqual([{ id: 'cloned', version: '1.1.0' }])
  await updateExtension(extensions, 'cloned', signal)
  // The update that was found is cleared once it is installed, or it would be offered again.
  expect(extensions.get('cloned')?.guest).toMatchObject({ version: '1.1.0', update: undefined })

  // Once there are releases, what lies on the main branch is none of them.
  await room.git(url, 'tag', 'v1.10.0-rc')
  await commit(packageFiles('cloned', { version: '1.2.0' }))
  await room.git(url, 'tag', 'v1.2.0')
  await commit(packageFiles('cloned', { version: '1.3.0' }))
  // The main branch has 1.3.0, but the tag v1.2.0 makes that version the one to offer.
  expect(await findUpdates(extensions, true, signal)).toEqual([{ id: 'cloned', version: '1.2.0' }])
  await room.git(url, 'tag', 'v1.2.0', '--delete')
  // Only the preliminary tag is left now. It doesn't count as a release, so the main branch is
  // used again and 1.3.0 is installed.
  await updateExtension(extensions, 'cloned', signal)
  expect(await findUpdates(extensions, true, signal)).toEqual([])

  // An extension that waits for its approval is here already.
  await commit(packageFiles('cloned', { version: '1.4.0', contributes: { capabilities: ['files'] } }))
  expect(await findUpdates(extensions, true, signal)).toEqual([{ id: 'cloned', version: '1.4.0' }])
  await updateExtension(extensions, 'cloned', signal)
  // Version 1.4.0 asks for a new right, so 1.3.0 goes on while it waits. The next search must not
  // report it again.
  expect(extensions.get('cloned')?.guest).toMatchObject({ version: '1.3.0', update: undefined, waiting: { version: '1.4.0' } })
  expect(await findUpdates(extensions, true, signal)).toEqual([])

  // The repository now holds a package with another id. Installing it would exchange one extension
  // for another, so the update fails and leaves the list as it was.
  await commit(packageFiles('another'))
  await expect(updateExtension(extensions, 'cloned', signal)).rejects.toThrow('is "another" by now')
  expect(extensions.list().guests).toMatchObject([{ id: 'cloned', version: '1.3.0' }])
})

test.skipIf(process.platform === 'win32')(
  'the program of an archive runs, and hears of the socket that it needs, or that the user names',
  async () => {
    // Opens a real socket, since the search looks for one that exists, and closes it when the test
    // ends.
    const listen = async (name: string) => {
      const server = createServer().listen(join(room.disk, name))
      await once(server, 'listening')
      onTestFinished(() => void server.close())
      return join(room.disk, name)
    }
    const [found, chosen] = [await listen('engine.sock'), await listen('other.sock')]
    // The command is the file itself, so it must still be executable after it was unpacked. The
    // service answers with the path it was given.
    const files = {
      'bin/run': '#!/bin/sh\nexec node service.cjs\n',
      'service.cjs':
        "require('node:http').createServer((_, answer) => answer.end(process.env.MORVALEN_SOCKET_ENGINE)).listen(process.env.MORVALEN_SERVICE_SOCKET)",
    }
    // The first candidate doesn't exist, so the search has to go on to the second.
    const service = { command: ['./bin/run'], sockets: [{ id: 'engine', candidates: ['/nowhere/engine.sock', found] }] }
    await room.post(
      '/api/guests/upload',
      zipPackage(packageFiles('engine', { contributes: { capabilities: ['service'], service }, files })),
    )
    // The user is shown every candidate, not only the one that exists here.
    expect((await find('engine')).ask.sockets).toEqual(service.sockets[0]!.candidates)
    await approve('engine')
    const ask = async () =>
      (await room.call<{ body: string }>('POST', '/api/guests/engine/service/request', {}, { method: 'GET', path: '/' })).body.body
    const choose = async (socket: string, path: string | null) =>
      (await fetchPut(`/api/guests/engine/service/sockets/${socket}`, { path })).status
    expect(await ask()).toBe(found)
    // A relative path is a bad request, and "other" is no socket that the manifest names, even
    // though the path is a real one.
    expect(await Promise.all([choose('engine', 'relative.sock'), choose('other', chosen)])).toEqual([400, 404])
    // A process gets its variables at its start, so the new path shows that the service was
    // started again.
    expect([await choose('engine', chosen), await ask()]).toEqual([204, chosen])
    // Null takes the choice back, and the candidates are searched again.
    expect([await choose('engine', null), await ask()]).toEqual([204, found])
  },
)

test.skipIf(process.platform !== 'linux')('a folder that can not be written is said to be the reason', async () => {
  // No folder can be made below /sys, not even by root. Opening the store succeeds all the same;
  // the reason is given when something is to be installed.
  const extensions = await InstalledExtensions.open(
    { dataDirectory: '/sys/nobody', version: '0.5.0', policy: null },
    { info: () => {}, warn: () => {} },
  )
  const files = Object.entries(packageFiles('late')).map(([path, text]) => ({ path, content: Buffer.from(text), isExecutable: false }))
  await expect(extensions.install(files, { kind: 'upload' }, { replace: false })).rejects.toThrow('cannot write its data')
})

test('what a crash has cut off is gone after the next start, and the list stays readable for a newer manifest', async () => {
  const folder = join(room.disk, 'other-data')
  const open = (version: string) =>
    InstalledExtensions.open({ dataDirectory: folder, version, policy: null }, { info: () => {}, warn: () => {} })
  const first = await open('0.5.0')
  const files = Object.entries(packageFiles('kept', { more: { hostVersion: '0.5.0' } })).map(([path, text]) => ({
    path,
    content: Buffer.from(text),
    isExecutable: false,
  }))
  await first.install(files, { kind: 'upload' }, { replace: false })
  // Whoever switches it off while it is installed anew means the new one, too.
  await Promise.all([first.install(files, { kind: 'upload' }, { replace: true }), first.setEnabled('kept', false)])
  expect(first.list().guests).toMatchObject([{ enabled: false }])
  const {
    dataFolder,
    guest: { storageId },
  } = first.get('kept')!
  // On a plain object this name would set the prototype and no entry. The second instance reads it
  // from the disk, which shows that it was kept as a key.
  await new KeptValues().run(dataFolder, { op: 'set', key: '__proto__', value: 1 })
  expect(await new KeptValues().run(dataFolder, { op: 'keys' })).toMatchObject({ keys: ['__proto__'] })
  // A folder that no record names, as an installation leaves it when it is cut off.
  mkdirSync(join(folder, 'extensions/half'))
  const second = await open('0.5.0')
  expect(existsSync(join(folder, 'extensions/half'))).toBe(false)
  expect(second.list().guests).toMatchObject([{ id: 'kept' }])
  // After going back to an older Morvalen.
  expect((await open('0.4.9')).list()).toEqual({ guests: [], unreadable: [{ id: 'kept', name: 'Extension kept', storageId }] })
})
