/*
 * Drives the plugin routes through a test room with real documents and files, and checks both the
 * answers and what is left on disk. Opening files and running programs are spied on: one test
 * slips in a foreign edit just before a file is opened, another answers in npm's place. The tests
 * share one room variable, which is set anew before each test and closed after it.
 */
import { open } from 'node:fs/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { runProgram } from '../../processes/run-program'
import { openTestRoom, type TestRoom } from '../test-room'

vi.mock('node:fs/promises', { spy: true })
vi.mock('../../processes/run-program', { spy: true })

let room: TestRoom
beforeEach(() => void (room = openTestRoom()))
afterEach(() => {
  vi.resetAllMocks()
  room.close()
})

const path = '/api/config/plugins'
const userDocument = 'config/opencode/opencode.json'
const putPlugins = (plugins: unknown[]) => room.put(userDocument, JSON.stringify({ plugins }))
const readPlugins = (document = userDocument): unknown => JSON.parse(room.read(document)).plugins
const list = async () => (await room.call('GET', path)).body as Record<'entries' | 'files', { id: string }[]>

// "two" stands at index 1 when it is listed and at index 2 after the foreign edit. A change made
// by the old index would hit "one" instead.
test.each([
  ['DELETE', undefined, ['theirs', 'one']],
  ['PATCH', { spec: 'two@2.0.0' }, ['theirs', 'one', 'two@2.0.0']],
])('%s finds its entry in a list that an editor changes in the same moment', async (method, body, expected) => {
  putPlugins(['one', 'two'])
  const [, two] = (await list()).entries
  const actual = await vi.importActual<{ open: typeof open }>('node:fs/promises')
  vi.mocked(open).mockImplementationOnce((...args) => {
    putPlugins(['theirs', 'one', 'two'])
    return actual.open(...args)
  })
  expect((await room.call(method, `${path}/entry/${two!.id}`, body)).status).toBe(200)
  expect(readPlugins()).toEqual(expected)
})

test('an entry moves with all that it says, and never becomes a second one of its name', async () => {
  // `note` is a key that the routes know nothing of; it has to survive the move.
  const written = { package: 'one', options: { a: 1 }, note: 'mine' }
  putPlugins([written, 'two'])
  const [one] = (await list()).entries
  // "two" is in the user's list already, so the new spec is refused before anything is written.
  expect((await room.call('PATCH', `${path}/entry/${one!.id}`, { spec: 'two' })).status).toBe(409)
  expect((await room.call('PATCH', `${path}/entry/${one!.id}`, { scope: 'project' })).status).toBe(200)
  expect([readPlugins('project/opencode.json'), readPlugins()]).toEqual([[written], ['two']])
  // The id outlives the change of document. The moved entry now comes first because project places
  // are listed before the user's.
  expect((await list()).entries).toMatchObject([{ id: one!.id, scope: 'project' }, { spec: 'two' }])
})

test('a file is made once, changed and deleted; one that an entry names is not listed again', async () => {
  const file = { fileName: 'own.ts', content: 'first', scope: 'user' }
  expect((await room.call('POST', `${path}/file`, file)).status).toBe(200)
  expect((await room.call('POST', `${path}/file`, { ...file, content: 'other' })).status).toBe(409)
  const own = `${path}/file/${(await list()).files[0]!.id}`
  // Still "first": the refused second request has not overwritten the file.
  expect((await room.call('GET', own)).body.content).toBe('first')
  await room.call('PUT', own, { content: 'second' })
  expect(room.read('config/opencode/plugins/own.ts')).toBe('second')
  // The spec is resolved from the document's folder, config/opencode, and so names the very file
  // that was listed.
  putPlugins(['./plugins/own.ts'])
  expect((await list()).files).toEqual([])
  // The list must let go of the file first: a file is found by its id among the listed ones, so a
  // named one would answer 404.
  putPlugins([])
  expect((await room.call('DELETE', own)).status).toBe(200)
  expect((await room.call('GET', own)).status).toBe(404)
})

test('tells for each spec what the registry knows, and hands npm nothing but names', async () => {
  const answers: Record<string, string> = {
    '@acme/tool': JSON.stringify({ versions: ['1.9.0', '1.10.0-beta.1', '1.10.0'], 'dist-tags': { latest: '1.10.0' } }),
    gone: JSON.stringify({ error: { code: 'E404' } }),
    far: '',
  }
  const asked: string[] = []
  vi.mocked(runProgram).mockImplementation(async (program, [, name = '']) => {
    if (program === 'npm') asked.push(name)
    return { isFine: true, code: 0, output: answers[name] ?? '', messages: '', isMissing: false }
  })
  // 1.9.0 is older than 1.10.0 since 9 < 10 as numbers, though not as text. "1.9.0 || 2" is a
  // range, for which no update is reported.
  const expected = [
    { spec: '@acme/tool@1.9.0', kind: 'npm-ok', name: '@acme/tool', latestVersion: '1.10.0', hasUpdate: true },
    { spec: '@acme/tool@1.10.0-beta.1', kind: 'npm-ok', hasUpdate: true },
    { spec: '@acme/tool@latest', kind: 'npm-ok', currentVersion: '1.10.0', hasUpdate: false },
    { spec: '@acme/tool@1.9.0 || 2', kind: 'npm-ok', hasUpdate: false },
    { spec: '@acme/tool@3.0.0', kind: 'npm-missing-version' },
    { spec: 'gone', kind: 'npm-missing-package' },
    { spec: 'far', kind: 'npm-network' },
    { spec: '--registry=x', kind: 'npm-malformed' },
    { spec: './a,b.ts', kind: 'path-missing' },
    { spec: 'github:acme/tool#v1', kind: 'address' },
    { spec: 'git+ssh://git@example.com/acme/tool.git', kind: 'address' },
  ]
  const specs = expected.map(({ spec }) => encodeURIComponent(spec)).join(',')
  expect((await room.call('GET', `${path}/registry?specs=${specs}`)).body.results).toMatchObject(expected)
  expect(asked).toEqual(Object.keys(answers))
})
