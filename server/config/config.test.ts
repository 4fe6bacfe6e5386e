/*
 * Tries the configuration routes against real files in a test room that each test gets anew. Tests
 * lay out files with `room.put`, send requests with `room.call` and then compare answers, files or
 * both, often letter for letter, because users write these files by hand and comments, unknown
 * fields and line ends must survive. What OpenCode itself would answer is set by path in
 * `room.openCode`. Within a test the order of the calls matters, as later ones build on the files
 * that earlier ones left.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readdirSync, statSync, symlinkSync } from 'node:fs'
import { open, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { parseDefinition } from './editing/definition-text'
import { openTestRoom, type TestRoom } from './test-room'

// With `spy` the functions still do their real work, but a test can replace a single call of
// `open` or `rename`.
vi.mock('node:fs/promises', { spy: true })

let room: TestRoom
beforeEach(() => void (room = openTestRoom()))
afterEach(() => {
  // A replacement for one call that a test didn't use up would otherwise hit the next test.
  vi.resetAllMocks()
  room.close()
})

/**
 * Relative to `room.disk`, as are the paths that `room.put` and `room.read` take. The same folder
 * is `room.userConfig` as a full path.
 */
const userDocument = 'config/opencode/opencode.json'
const server = { scope: 'user', type: 'local', command: ['files'] }
const addServer = ['POST', '/api/config/mcp/files', server] as const

describe('files with errors', () => {
  const folder = 'project/.opencode'
  test.each<[path: string, content: string | Uint8Array, call: readonly [string, string, object], message: RegExp]>([
    [userDocument, '{\n  "mcp": {,}\n}', addServer, /opencode\.json has an error in line 2/],
    [userDocument, '[]', ['PUT', '/api/config/warming', { enabled: true }], /opencode\.json does not hold an object/],
    [`${folder}/agents/a.md`, '---\nmode: x\n b: [\n---\n', ['PATCH', '/api/config/agents/a', { steps: 1 }], /a\.md have .* line 2/],
    [`${folder}/skills/a/x`, new Uint8Array([255, 0]), ['PUT', '/api/config/skills/a/files/x', { content: '' }], /x is not a text file/],
  ])('are named and never overwritten: %s with %j', async (path, content, call, message) => {
    // The skill has to exist in the last row, or the call would fail for want of the skill and not
    // because of the file.
    room.put(`${folder}/skills/a/SKILL.md`, '---\nname: a\n---\n')
    room.put(path, content)
    const before = room.read(path)
    expect(await room.call(...call)).toMatchObject({ status: 409, body: { error: expect.stringMatching(message) } })
    expect(room.read(path)).toBe(before)
  })

  test.skipIf(process.platform === 'win32')('and pipes behind them are not waited for', async () => {
    // Whoever opens a pipe to read waits until somebody writes to it. Nobody does here, so a plain
    // read would hang the request; a 409 that asks for an ordinary file shows that the kind of
    // file was looked at first.
    execFileSync('mkfifo', [`${room.disk}/pipe`])
    for (const name of ['opencode.json', 'AGENTS.md']) symlinkSync('../pipe', join(room.project, name))
    for (const call of ['mcp', 'disabled-agents', 'plugins']) {
      expect(await room.call('GET', `/api/config/${call}`), call).toMatchObject({
        status: 409,
        body: { error: expect.stringMatching(/ordinary/) },
      })
    }
  })

  test('written for another tool do not break the lists', async () => {
    // `text` and `none` are no objects and drop out. In `line` the command becomes a list of one,
    // without being split at the space. `page` has no type, but its address makes it remote. In
    // `odd` the numbers 5 and 80 turn into text, the nulls go, and so do a timeout and a
    // `disabled` of the wrong kind.
    const servers = {
      text: 'npx files',
      none: null,
      line: { command: 'npx files' },
      page: { url: 'https://a.example', headers: [], oauth: 5 },
      odd: { type: 'local', command: ['a', 5, null], environment: { PORT: 80, NONE: null }, timeout: 'long', disabled: 'no' },
    }
    room.put('project/opencode.json', JSON.stringify({ mcp: { servers } }))
    room.put(`${folder}/commands/odd.md`, '---\nagent: [x]\ndescription: 5\n---\nRun')
    expect((await room.call('GET', '/api/config/mcp')).body).toEqual([
      { name: 'line', scope: 'project', type: 'local', command: ['npx files'] },
      { name: 'page', scope: 'project', type: 'remote', url: 'https://a.example', headers: {} },
      { name: 'odd', scope: 'project', type: 'local', command: ['a', '5'], environment: { PORT: '80' } },
    ])
    // Fields of the wrong kind in the front matter don't keep the text below it from being read as
    // the template.
    expect((await room.call('GET', '/api/config/commands/odd/config')).body).toMatchObject({ config: { template: 'Run' } })
  })

  test.each([
    ['project/opencode.json', '{\n  "permissions": [\n    { "action": "shell" }\n  "agents": {}\n}', /line 4/],
    ['project/opencode.json', '{ "agents": { "build": { "permissions": [{ "action": "shell", "effect": "deny" }] } } }', /permissions/],
    [userDocument, '[]', /object/],
    [`${folder}/agents/build.md`, '---\npermissions: [\n---\n', /line/],
    [`${folder}/agents/build.md`, '---\nglobs: *.ts\n---\n', /fields/],
    [`${folder}/opencode.json`, null, /directory/],
  ])('are told of, since what they forbid is allowed: %s with %j', async (path, content, reason) => {
    const read = async () => (await room.call('GET', '/api/config/fault')).body.fault
    // The comma before the closing brace is allowed and must not count as a fault. This first look
    // also proves that the fault found later comes from the row's own content.
    room.put('project/opencode.json', '{ "permissions": [{ "action": "shell", "resource": "*", "effect": "deny" }], }')
    expect(await read()).toBeNull()
    if (content === null) mkdirSync(join(room.disk, path), { recursive: true })
    else room.put(path, content)
    expect(await read()).toMatchObject({ path: `${room.disk}/${path}`, reason: expect.stringMatching(reason) })
  })

  // `broken.md` can't be read, yet the list still comes and holds the other agent.
  test('do not hide the others', async () => {
    room.put('project/.opencode/agents/broken.md', '---\nmode: [\n---\n')
    room.put('project/.opencode/agents/off.md', '---\ndisabled: true\ndescription: Off\n---\n')
    const { body } = await room.call('GET', '/api/config/disabled-agents')
    expect(body.agents).toMatchObject([{ name: 'off', scope: 'project', description: 'Off' }])
  })
})

describe('names from outside', () => {
  // Steps upwards, a full path, an empty segment, the separator of Windows, a zero byte, a name
  // that plain objects treat as their prototype, and a blank. Each is tried with each call below.
  const hostile = ['..', '../x', 'a/../../x', '/etc/x', 'a//b', 'a\\b', 'a\0b', '__proto__', ' ']
  const calls: [method: string, path: string, body: object][] = [
    ['POST', '/api/config/agents/%', { mode: 'all', scope: 'project' }],
    ['POST', '/api/config/commands/%', { template: 'x' }],
    ['POST', '/api/config/skills/%', { description: 'x' }],
    ['POST', '/api/config/snippets/%', { content: 'x' }],
    ['POST', '/api/config/mcp/%', server],
    ['PUT', '/api/config/skills/a/files/%', { content: 'x' }],
    ['PUT', '/api/magic-prompts/%', { text: 'x' }],
  ]
  test.each(calls)('%s %s keeps to its folder', async (method, path, body) => {
    room.put('project/.opencode/skills/a/SKILL.md', '---\nname: a\n---\n')
    // Lists files and leaves folders out, so an empty folder that a refused call made wouldn't
    // show here.
    const listFiles = () => {
      const paths = readdirSync(room.disk, { recursive: true, encoding: 'utf8' })
      return paths.filter((path) => statSync(join(room.disk, path)).isFile())
    }
    const before = listFiles()
    for (const name of hostile) {
      // Encoding turns the slash in `../x` into `%2F`, so the name arrives as one segment and it
      // is left to the route to refuse it.
      const { status } = await room.call(
        method,
        path.replace('%', () => encodeURIComponent(name)),
        body,
      )
      // Some addresses lose such a segment before they arrive, and lead nowhere.
      expect([400, 404], name).toContain(status)
    }
    expect(listFiles()).toEqual(before)
  })

  // Covers a linked folder within a skill and a linked agent file, both in the project, each once
  // for reading and once for writing. A project may come from somebody else, so its links don't
  // get the treatment that the user's own get in the next test.
  test('a link that leads out of its folder is not followed', async () => {
    room.put('secret/key.md', 'Secret')
    room.put('project/.opencode/skills/a/SKILL.md', '---\nname: a\n---\n')
    room.put('project/.opencode/agents/own.md', 'Own')
    symlinkSync(join(room.disk, 'secret'), join(room.project, '.opencode/skills/a/out'))
    symlinkSync(join(room.disk, 'secret/key.md'), join(room.project, '.opencode/agents/linked.md'))
    for (const [method, path, body] of [
      ['GET', '/api/config/skills/a/files/out%2Fkey.md'],
      ['PUT', '/api/config/skills/a/files/out%2Fkey.md', { content: 'x' }],
      ['GET', '/api/config/agents/linked/config'],
      ['PATCH', '/api/config/agents/linked', { system: 'x' }],
    ] as const) {
      expect(await room.call(method, path, body)).toMatchObject({ status: 400 })
    }
    expect(room.read('secret/key.md')).toBe('Secret')
  })

  // The user's own agents, snippets and skill folders may be links into a folder of dotfiles, and
  // changes go through them to the real files. Below the root of a skill this ends: `inner/out` is
  // not followed, though the skill itself is reached by a link.
  test.skipIf(process.platform === 'win32')('what the user keeps behind links is theirs, except below a skill', async () => {
    room.put('dotfiles/own.md', 'Own\n')
    room.put('dotfiles/lint/SKILL.md', '---\nname: lint\n---\n')
    room.put('dotfiles/lint/inner/x.md', '')
    room.put('secret/SKILL.md', '---\nname: stolen\n---\n')
    room.put('secret/key', 'Secret')
    for (const folder of ['agents', 'skills', 'snippets']) mkdirSync(join(room.userConfig, folder), { recursive: true })
    // The target counts from the folder of the link: up from `agents`, `opencode` and `config` to
    // the disk of the room, then into `dotfiles`.
    symlinkSync('../../../dotfiles/own.md', join(room.userConfig, 'agents/linked.md'))
    symlinkSync('../../../dotfiles/own.md', join(room.userConfig, 'snippets/linked.md'))
    symlinkSync('../../../dotfiles/lint', join(room.userConfig, 'skills/lint'))
    symlinkSync('../../../secret', join(room.disk, 'dotfiles/lint/inner/out'))

    await room.call('PATCH', '/api/config/agents/linked', { system: 'Mine' })
    // Renaming moves the link into `team`, and the file it leads to stays in its place with the
    // new text.
    expect(await room.call('PATCH', '/api/config/agents/linked', { renameTo: 'team/linked' })).toMatchObject({ status: 200 })
    expect((await room.call('GET', '/api/config/agents/team%2Flinked/config')).body).toMatchObject({ config: { system: 'Mine' } })
    expect(room.read('dotfiles/own.md')).toContain('Mine')
    // Deleting takes away the link alone. The snippet, which is another link to the same file, can
    // still be read afterwards with the text that was set through the agent.
    expect((await room.call('DELETE', '/api/config/agents/team%2Flinked', {})).status).toBe(200)
    expect((await room.call('GET', '/api/config/snippets')).body).toMatchObject([{ name: 'linked', content: 'Mine' }])

    expect((await room.call('PUT', '/api/config/skills/lint/files/x', { content: 'x' })).status).toBe(200)
    expect((await room.call('GET', '/api/config/skills/lint/files/inner%2Fout%2Fkey')).status).toBe(400)
    // `stolen` is the name that the skill behind `inner/out` gives itself. It must not be found by
    // way of the link.
    expect((await room.call('GET', '/api/config/skills/stolen')).status).toBe(400)
    expect((await room.call('DELETE', '/api/config/skills/lint')).status).toBe(200)
    // The link to the skill is gone, while its folder in `dotfiles` remains, with the `x` that was
    // written through it.
    expect(readdirSync(join(room.userConfig, 'skills'))).toEqual([])
    expect([room.read('dotfiles/own.md'), room.read('dotfiles/lint/x')]).toEqual([expect.stringContaining('Mine'), 'x'])
  })

  test('a folder that nobody works in is refused', async () => {
    // The last argument is the folder that the request claims to work in. It isn't one of the
    // known projects, so nothing is created there.
    expect((await room.call('POST', '/api/config/agents/a', { mode: 'all', scope: 'project' }, '/etc')).status).toBe(403)
  })
})

describe('several writers', () => {
  // Each request reads the document, adds a server and writes it back. If two of them overlapped,
  // the later write would drop the server of the earlier one, and fewer than 20 names would
  // remain.
  test('changes that come at once all count', async () => {
    const names = Array.from({ length: 20 }, (_, index) => `server-${index}`)
    const answers = await Promise.all(names.map((name) => room.call('POST', `/api/config/mcp/${name}`, server)))
    expect(new Set(answers.map(({ status }) => status))).toEqual(new Set([200]))
    // Sorted on both sides, since the order in which the requests get their turn is not what is
    // tested.
    expect(Object.keys(JSON.parse(room.read(userDocument)).mcp.servers).toSorted()).toEqual(names.toSorted())
  })

  test('what an editor saves in the same moment stays', async () => {
    room.put(userDocument, '{}')
    const actual = await vi.importActual<{ open: typeof open }>('node:fs/promises')
    // The first `open` of the request lets the editor save just before it, then does its real
    // work. The actual module is needed here, because the imported `open` is the spy itself.
    vi.mocked(open).mockImplementationOnce((...args) => {
      room.put(userDocument, '{\n  // Mine\n  "theme": "dark"\n}\n')
      return actual.open(...args)
    })
    await room.call('PUT', '/api/config/warming', { enabled: true })
    // The comment and the theme came from the editor, the warming from the request. Writing what
    // was read before the editor saved would have lost the first two.
    expect(room.read(userDocument)).toBe('{\n  // Mine\n  "theme": "dark",\n  "warming": true\n}\n')
  })

  // Null says that the caller saw no file, so the first call may create it. After that null, a
  // text that differs just in its line end, and an empty text are all refused.
  test('the instructions are replaced only when the caller has seen them', async () => {
    const path = '/api/behavior/agents-md'
    expect((await room.call('PUT', path, { content: 'One\r\n', expectedContent: null })).status).toBe(204)
    for (const expectedContent of [null, 'One\n', '']) {
      expect((await room.call('PUT', path, { content: 'Two', expectedContent })).status).toBe(409)
    }
    expect((await room.call('GET', path)).body).toMatchObject({ exists: true, content: 'One\r\n' })
    expect((await room.call('PUT', path, { content: '', expectedContent: 'One\r\n' })).status).toBe(204)
    // Emptying the file doesn't delete it: it still exists, with nothing in it.
    expect((await room.call('GET', path)).body).toMatchObject({ exists: true, content: '' })
  })

  // A failing `rename` makes the write fail at the point where the new text would take its place.
  // The error code decides the answer: `ENOSPC` becomes 507 and `EPERM` becomes 403 with the name
  // of the file.
  test('a write that fails says so, loses nothing and leaves nothing behind', async () => {
    room.put(userDocument, '{ "theme": "dark" }')
    vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error('full'), { code: 'ENOSPC' }))
    expect(await room.call(...addServer)).toMatchObject({ status: 507, body: { error: 'The disk is full.' } })
    vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error('locked'), { code: 'EPERM' }))
    expect(await room.call(...addServer)).toMatchObject({ status: 403, body: { error: expect.stringContaining('opencode.json') } })
    expect(room.read(userDocument)).toBe('{ "theme": "dark" }')
    // Had a half-finished write been left beside the document, it would be listed here.
    expect(readdirSync(room.userConfig)).toEqual(['opencode.json'])
  })

  // The new text has to end up in the file behind the link, with the 0o640 it had before. A
  // document that didn't exist gets 0o600, so that no one but its owner reads it; it may hold
  // keys.
  test.skipIf(process.platform === 'win32')('files keep their rights, links their place, and new documents are private', async () => {
    room.put('dotfiles/opencode.json', '{}')
    chmodSync(join(room.disk, 'dotfiles/opencode.json'), 0o640)
    room.put('config/opencode/AGENTS.md', '')
    symlinkSync(join(room.disk, 'dotfiles/opencode.json'), join(room.userConfig, 'opencode.json'))
    await room.call(...addServer)
    expect(room.read('dotfiles/opencode.json')).toContain('files')
    // The mask removes the bits for the kind of file and leaves the rights.
    expect(statSync(join(room.disk, 'dotfiles/opencode.json')).mode & 0o777).toBe(0o640)
    await room.call('POST', '/api/config/mcp/other', { ...server, scope: 'project' })
    expect(statSync(join(room.project, 'opencode.json')).mode & 0o777).toBe(0o600)
  })
})

describe('single catalogues', () => {
  // The user denies all MCP servers, then the project, which is read later, allows `mail`. So
  // `files` stays forbidden and `mail` doesn't. The rule on `provider.use` also names `mail` but
  // concerns another action, and must not count for a server of that name.
  test('what a policy forbids is marked, and the last word on it counts', async () => {
    const rule = (action: string, resource: string, effect: string) => ({ action, resource, effect })
    const servers = { files: { type: 'local', command: ['a'] }, mail: { type: 'local', command: ['b'] } }
    const policies = [rule('mcp.use', '*', 'deny'), rule('provider.use', 'mail', 'deny')]
    room.put(userDocument, JSON.stringify({ mcp: { servers }, policies, experimental: { policies: [rule('skill.use', 'ch*', 'deny')] } }))
    room.put('project/opencode.json', JSON.stringify({ policies: [rule('mcp.use', 'mail', 'allow')] }))
    room.put('.agents/skills/check/SKILL.md', '---\nname: check\n---\nDo it')
    const isForbidden = (list: unknown) =>
      (list as { name: string; isForbidden?: true }[]).map((one) => [one.name, one.isForbidden === true])
    expect(isForbidden((await room.call('GET', '/api/config/mcp')).body)).toEqual([
      ['files', true],
      ['mail', false],
    ])
    // `ch*` matches `check`. The rule stands under `experimental`, so policies from there have to
    // count too.
    expect(isForbidden((await room.call('GET', '/api/config/skills')).body.skills)).toEqual([['check', true]])
  })

  // `cwd` isn't part of the record that is sent, so it has to come along to the project. The
  // former command goes with the change to a remote server, and the null for `timeout` removes the
  // old value. Empty or false values are left out and not written down.
  test('an MCP server keeps what no form knows, also when it moves to the project', async () => {
    const present = { type: 'local', command: ['a'], cwd: '/x', timeout: { startup: 5 } }
    room.put(userDocument, JSON.stringify({ mcp: { servers: { files: present } } }))
    const url = 'https://example.com'
    const record = { scope: 'project', type: 'remote', url, command: [], oauth: {}, disabled: false, timeout: null, protocol: null }
    expect((await room.call('PATCH', '/api/config/mcp/files', record)).status).toBe(200)
    const { servers } = JSON.parse(room.read('project/opencode.json')).mcp
    expect(servers).toEqual({ files: { type: 'remote', url, cwd: '/x' } })
    // Moving takes the entry out of the user's document, or the server would be defined twice.
    expect(JSON.parse(room.read(userDocument)).mcp.servers).toEqual({})
    expect((await room.call('GET', '/api/config/mcp')).body).toMatchObject([{ name: 'files', scope: 'project' }])

    // Now both documents have a server `files`. Moving the project's one to the user would
    // overwrite the other, so it ends in 409 and the user's entry stays whole.
    room.put(userDocument, JSON.stringify({ mcp: { servers: { files: present } } }))
    expect((await room.call('PATCH', '/api/config/mcp/files', { ...record, scope: 'user' })).status).toBe(409)
    expect(JSON.parse(room.read(userDocument)).mcp.servers).toEqual({ files: present })
  })

  test('what an older app sends is refused in words that say so, and the file stays', async () => {
    // The file calls the model `fast` and gives it a cost. The form below calls it `large` and
    // knows no cost, so saving it as it is could lose what the user wrote.
    const text = '{ "providers": { "mill": { "models": { "fast": { "modelID": "large", "cost": { "input": 1 } } } } } }'
    room.put(userDocument, text)
    const form = {
      name: 'Mill',
      package: 'mill',
      settings: { baseURL: 'https://mill.test' },
      models: { large: { modelID: 'large', name: 'L' } },
    }
    const answer = await room.call('PUT', '/api/provider', { providerID: 'mill', scope: 'user', formerScope: 'user', config: form })
    expect(answer).toMatchObject({ status: 400, body: { error: expect.stringContaining('update the app') } })
    expect(room.read(userDocument)).toBe(text)
  })

  test('a provider that is saved is on again', async () => {
    // An empty list means that OpenCode answers but knows no provider.
    room.openCode['/api/provider'] = []
    await room.call('PUT', '/api/provider/mill/disabled', { disabled: true })
    const word = { action: 'provider.use', resource: 'mill', effect: 'deny' }
    const rule = { ...word, resource: 'other' }
    // Keeps what the call before has written to switch the provider off, and adds the same ban at
    // the top level, next to one for another provider.
    room.put(userDocument, JSON.stringify({ ...JSON.parse(room.read(userDocument)), policies: [word, rule] }))
    await room.call('PUT', '/api/provider', { providerID: 'mill', scope: 'user', isNew: true, config: { name: 'Mill' } })
    // Both bans on `mill` are gone, the one at the top level and the one under `experimental`. The
    // rule for `other` is untouched.
    expect(JSON.parse(room.read(userDocument))).toEqual({
      policies: [rule],
      experimental: { policies: [] },
      providers: { mill: { name: 'Mill' } },
    })
  })

  // Switching off twice in a row is the hard part: the second time must not take the switched-off
  // state for the user's own and forget the two minutes. After switching on again the text is the
  // same to the letter, with its comment.
  test('own times for the warming of sessions outlast its being switched off', async () => {
    const written = '{\n  "warming": {\n    "interval": "2 minutes"\n  } // mine\n}\n'
    room.put('config/opencode/opencode.json', written)
    const change = (enabled: boolean) => room.call('PUT', '/api/config/warming', { enabled }, null)
    for (const enabled of [false, false, true]) await change(enabled)
    expect(room.read('config/opencode/opencode.json')).toBe(written)
    // Pressed twice in a moment.
    await Promise.all([change(false), change(true)])
    expect(room.read('config/opencode/opencode.json')).toBe(written)
  })

  test('a copy is made of the original that was seen, also in another project', async () => {
    // The second project has an agent and a skill with the same names as the first, but with other
    // content, so the copy shows which of them it was made from.
    const other = join(room.disk, 'other')
    mkdirSync(join(other, '.git'), { recursive: true })
    room.settings.projects = [
      { id: 'p', path: room.project },
      { id: 'o', path: other },
    ]
    for (const [project, word] of [
      ['project', 'here'],
      ['other', 'there'],
    ]) {
      const request = `{ headers: { token: ${word} }, body: { temperature: 1, seed: 2 } }`
      room.put(`${project}/.opencode/agents/baker.md`, `---\nown: ${word}\nrequest: ${request}\n---\n`)
      room.put(`${project}/.opencode/skills/bake/SKILL.md`, '---\nname: bake\n---\n')
      room.put(`${project}/.opencode/skills/bake/recipe`, word!)
    }
    const copy = (name: string) => ({ scope: 'project', copyOf: { name, directory: other } })
    // The window keeps nothing that may be secret, and sends only what its form shows.
    await room.call('POST', '/api/config/agents/copy', { mode: 'all', request: { body: { temperature: 0.5 } }, ...copy('baker') })
    await room.call('POST', '/api/config/skills/copy', { description: 'Bakes', ...copy('bake') })
    const copied = parseDefinition('', room.read('project/.opencode/agents/copy.md')).fields
    // `own` and the token say `there`, so the original in the named folder was used and not the
    // one of the project that the copy goes to. The temperature is the form's 0.5, and the seed is
    // still 2.
    expect(copied).toEqual({ own: 'there', mode: 'all', request: { headers: { token: 'there' }, body: { temperature: 0.5, seed: 2 } } })
    expect(room.read('project/.opencode/skills/copy/recipe')).toBe('there')
  })

  // The two definitions are shown as one: the user's permissions come first and the project's
  // after them, and the model is added. `request` isn't in the answer, which `toEqual` would
  // notice, so the token doesn't reach the window.
  test('an agent that the project only adds to shows what the user has written, and that stays where it is', async () => {
    const deny = { action: 'edit', resource: '*', effect: 'deny' }
    const ask = { action: 'shell', resource: '*', effect: 'ask' }
    const own = { system: 'Bake.', mode: 'subagent', hidden: true, permissions: [deny], request: { headers: { token: 's3cret' } } }
    const text = JSON.stringify({ agents: { baker: own } })
    room.put(userDocument, text)
    room.put('project/opencode.json', JSON.stringify({ agents: { baker: { model: 'a/b', permissions: [ask] } } }))
    expect((await room.call('GET', '/api/config/agents/baker/config')).body).toEqual({
      scope: 'project',
      config: { system: 'Bake.', mode: 'subagent', hidden: true, model: 'a/b', permissions: [deny, ask] },
    })
    expect((await room.call('PATCH', '/api/config/agents/baker', { hidden: false })).status).toBe(200)
    expect(room.read(userDocument)).toBe(text)
    // `hidden: false` has to be written here, because the user's `true` would show through without
    // it. The rest of the user's fields aren't copied into the project.
    expect(JSON.parse(room.read('project/opencode.json')).agents.baker).toEqual({ model: 'a/b', permissions: [ask], hidden: false })
  })

  // The window sends plain line feeds. One changed letter should show up as one changed line, so
  // the writer goes by the line ends that the file already has, in each of the three places where
  // whole texts are saved.
  test('a changed letter leaves Windows line ends as they are', async () => {
    room.put('config/opencode/AGENTS.md', 'a\r\nb\r\n')
    room.put('project/.opencode/plugins/own.ts', 'a\r\nb\r\n')
    room.put('project/.opencode/skills/lint/SKILL.md', '---\nname: lint\n---\n')
    room.put('project/.opencode/skills/lint/x', 'a\r\nb\r\n')
    const { files } = (await room.call('GET', '/api/config/plugins')).body as { files: { id: string }[] }
    await room.call('PUT', '/api/behavior/agents-md', { content: 'a\nc\n', expectedContent: 'a\r\nb\r\n' })
    await room.call('PUT', `/api/config/plugins/file/${files[0]!.id}`, { content: 'a\nc\n' })
    await room.call('PUT', '/api/config/skills/lint/files/x', { content: 'a\nc\n' })
    for (const path of ['config/opencode/AGENTS.md', 'project/.opencode/plugins/own.ts', 'project/.opencode/skills/lint/x'])
      expect(room.read(path), path).toBe('a\r\nc\r\n')
  })

  // A relative path counts from the document it stands in. When the entry moves, its path is
  // rewritten so that it leads to the same file, and the id stays as well.
  test('a plugin that moves is still the same program', async () => {
    await room.call('POST', '/api/config/plugins/entry', { spec: './tools/own.ts', scope: 'project' })
    const list = async () => (await room.call('GET', '/api/config/plugins')).body.entries as { id: string; spec: string }[]
    const sourcePath = join(room.project, 'tools/own.ts')
    const [own] = await list()
    for (const [scope, spec] of [
      ['user', '../../project/tools/own.ts'],
      ['project', './tools/own.ts'],
    ]) {
      // Sends the path as the list shows it now, which fits the place before the move. The new one
      // is worked out by the server.
      await room.call('PATCH', `/api/config/plugins/entry/${own!.id}`, { scope, spec: (await list())[0]!.spec })
      expect(await list()).toMatchObject([{ id: own!.id, scope, spec, sourcePath }])
    }
  })

  test('of two MCP servers with one name the one goes that was meant', async () => {
    // The same name in both documents; `scope` in the address says which one is meant.
    for (const path of [userDocument, 'project/opencode.json']) room.put(path, '{ "mcp": { "servers": { "files": { "type": "local" } } } }')
    await room.call('DELETE', '/api/config/mcp/files?scope=user')
    expect((await room.call('GET', '/api/config/mcp')).body).toMatchObject([{ name: 'files', scope: 'project' }])
    // The user's entry is gone by now. The project's must not be taken in its place, so the answer
    // is 404.
    expect((await room.call('DELETE', '/api/config/mcp/files?scope=user')).status).toBe(404)
  })

  // The id has to hold while the version changes from 1.0.0 to 2.0.0, as the window uses it to
  // address the entry again. The order of the list stays too.
  test('a plugin keeps its id when its version changes', async () => {
    await room.call('POST', '/api/config/plugins/entry', { spec: 'one@1.0.0' })
    await room.call('POST', '/api/config/plugins/entry', { spec: './own.ts', options: { a: 1 } })
    const list = async () => (await room.call('GET', '/api/config/plugins')).body.entries as { id: string }[]
    const [one, own] = await list()
    expect(own).toMatchObject({ options: { a: 1 }, parsedKind: 'path', sourcePath: join(room.userConfig, 'own.ts') })
    await room.call('PATCH', `/api/config/plugins/entry/${one!.id}`, { spec: 'one@2.0.0' })
    expect(await list()).toMatchObject([{ id: one!.id, spec: 'one@2.0.0' }, { id: own!.id }])
    await room.call('DELETE', `/api/config/plugins/entry/${one!.id}`)
    // An entry with options is written as an object, with the path under `package`.
    expect(JSON.parse(room.read(userDocument)).plugins).toEqual([{ package: './own.ts', options: { a: 1 } }])
    // A script for the shell is refused as a file for a plugin.
    expect((await room.call('POST', '/api/config/plugins/file', { fileName: 'run.sh', content: '', scope: 'user' })).status).toBe(400)
  })

  // Follows one skill through its life: created as `lint`, renamed to `check`, moved to another
  // folder and deleted. The refused calls in between must leave it as it was, since the next step
  // works on it.
  test('a skill moves and changes its name with its files, but never over another one', async () => {
    const supportingFiles = [{ path: 'scripts/run.sh', content: 'x' }]
    const draft = { description: 'Lints', instructions: 'Do it', scope: 'project', supportingFiles }
    expect((await room.call('POST', '/api/config/skills/lint', draft)).status).toBe(200)
    expect((await room.call('POST', '/api/config/skills/lint', draft)).status).toBe(409)
    await room.call('POST', '/api/config/skills/fix', { description: 'Fixes', scope: 'user', source: 'agents' })
    // `fix` belongs to the user and `lint` to the project, and still the name counts as taken.
    expect((await room.call('PATCH', '/api/config/skills/lint', { renameTo: 'fix' })).status).toBe(409)
    expect((await room.call('PATCH', '/api/config/skills/lint', { renameTo: 'check' })).status).toBe(200)
    const target = (folder: string) => ({ targetPath: join(room.disk, folder, 'SKILL.md') })
    // A target has to lie in a folder for skills: `elsewhere` isn't one. The next target is one,
    // but `fix` is there already. The third is free, and a folder such as `tools` in between is
    // allowed.
    expect((await room.call('PATCH', '/api/config/skills/check', target('elsewhere/check'))).status).toBe(400)
    expect((await room.call('PATCH', '/api/config/skills/check', target('.agents/skills/fix'))).status).toBe(409)
    expect((await room.call('PATCH', '/api/config/skills/check', target('.agents/skills/tools/check'))).status).toBe(200)
    // Scope and source follow from the new place, and the script has moved along.
    expect((await room.call('GET', '/api/config/skills/check')).body).toMatchObject({
      scope: 'user',
      source: 'agents',
      sources: { md: { instructions: 'Do it', supportingFiles: [{ path: 'scripts/run.sh' }] } },
    })
    // Here a permission forbids the skill, not a policy. `ch*` matches `check` but not `fix`.
    room.put('project/opencode.json', JSON.stringify({ permissions: [{ action: 'skill', resource: 'ch*', effect: 'deny' }] }))
    const list = (await room.call('GET', '/api/config/skills')).body
    expect(list).toMatchObject({ openCodeSkillsUnavailable: true, skills: [{ name: 'fix' }, { name: 'check', isForbidden: true }] })
    // Without its `SKILL.md` the folder would no longer be a skill, so that file goes with the
    // whole skill or not at all.
    expect((await room.call('DELETE', '/api/config/skills/check/files/SKILL.md')).status).toBe(400)
    expect((await room.call('DELETE', '/api/config/skills/check')).status).toBe(200)
    expect(existsSync(join(room.disk, '.agents/skills/tools/check'))).toBe(false)
  })

  test('a command and a skill never share a name, by which both are called', async () => {
    // This command is known from OpenCode's answer alone and has no file in the room. It must
    // count as taken all the same.
    room.openCode['/api/command'] = [{ name: 'review' }]
    room.put('project/.opencode/skills/bake/SKILL.md', '---\nname: bake\n---\n')
    room.put('project/.opencode/commands/ship.md', 'Ship')
    // Covers both directions, a command that takes the name of a skill and the reverse, each once
    // by creating and once by renaming.
    const answers = [
      await room.call('POST', '/api/config/commands/bake', { template: 'Bake' }),
      await room.call('PATCH', '/api/config/commands/ship', { renameTo: 'bake' }),
      await room.call('POST', '/api/config/skills/ship', { name: 'ship', description: '' }),
      await room.call('PATCH', '/api/config/skills/bake', { renameTo: 'review' }),
    ]
    expect(answers.map(({ status }) => status)).toEqual([409, 409, 409, 409])
  })

  test('skills of other tools are offered only where OpenCode reads them', async () => {
    for (const folder of ['.claude', '.agents', '.opencode']) {
      room.put(`project/${folder}/skills/${folder.slice(1)}/SKILL.md`, '---\ndescription: Bakes\n---\n')
    }
    const list = async () =>
      ((await room.call('GET', '/api/config/skills')).body.skills as { name: string }[]).map(({ name }) => name).sort()
    expect(await list()).toEqual(['agents', 'claude', 'opencode'])
    // OpenCode now says which skills it has read. `claude` isn't among them and disappears, while
    // the skill in OpenCode's own folder stays, though the answer doesn't name it.
    room.openCode['/api/skill'] = [{ name: 'agents', path: join(room.project, '.agents/skills/agents/SKILL.md') }]
    expect(await list()).toEqual(['agents', 'opencode'])
  })

  // Without a scope the project's skill is the one that is deleted, and the user's comes to light
  // again.
  test("of skills with one name the project's own goes first", async () => {
    await room.call('POST', '/api/config/skills/lint', { description: 'Mine', scope: 'user' })
    await room.call('POST', '/api/config/skills/lint', { description: 'Ours', scope: 'project', source: 'claude' })
    expect((await room.call('DELETE', '/api/config/skills/lint')).status).toBe(200)
    expect((await room.call('GET', '/api/config/skills/lint')).body).toMatchObject({ scope: 'user' })
  })

  test('of two skills with one name the one that the list shows is changed and deleted', async () => {
    const file = (group: string) => `project/.opencode/skills/${group}/lint/SKILL.md`
    // The text of each file is the letter of its group, so the instructions tell which of the two
    // was read.
    for (const group of ['a', 'b']) room.put(file(group), group)
    room.openCode['/api/skill'] = [{ name: 'lint', path: join(room.disk, file('b')) }]
    expect((await room.call('GET', '/api/config/skills')).body.skills).toMatchObject([{ path: join(room.disk, file('b')) }])
    // New instructions together with a file that would leave the skill. The request has to be
    // refused as a whole: the next look still finds `b`, so nothing was written before the bad
    // path was noticed.
    const refused = { instructions: 'New', supportingFiles: [{ path: '../x', content: '' }] }
    expect((await room.call('PATCH', '/api/config/skills/lint', refused)).status).toBe(400)
    expect((await room.call('GET', '/api/config/skills/lint')).body).toMatchObject({ sources: { md: { instructions: 'b' } } })
    await room.call('DELETE', '/api/config/skills/lint?scope=project&source=opencode')
    expect(['a', 'b'].map((group) => existsSync(join(room.disk, file(group))))).toEqual([true, false])
  })

  // Two snippets named `tone` may exist because their scopes differ; a second `fix` in the same
  // scope is refused.
  test('snippets are put in wherever they are named', async () => {
    const add = (name: string, content: string, more = {}) => room.call('POST', `/api/config/snippets/${name}`, { content, ...more })
    await add('fix', 'Fix it, #tone.', { aliases: ['f'] })
    await add('fix-all', 'Fix all')
    await add('tone', 'politely')
    await add('tone', 'briefly', { scope: 'project' })
    await add('loop', 'again #loop', { description: 'Names itself' })
    expect((await add('fix', 'x')).status).toBe(409)
    const expand = async (text: string, directory?: string | null) => {
      return (await room.call('POST', '/api/config/snippets/expand', { text }, directory)).body.text
    }
    // `#f` is an alias of `fix`, whose text names `#tone`, and there the project's `briefly` wins.
    // `#fix-all` is taken as the longer name, and `#fix-later` as `fix` with the rest kept.
    // `#fixed` stays, as a letter follows the name, and so does the `#fix` within an address. `$&`
    // must come out as it is, though it has a meaning in replacements.
    expect(await expand('#f #fix-all #fix-later #fixed #unknown $& https://x.y/a#fix')).toBe(
      'Fix it, briefly. Fix all Fix it, briefly.-later #fixed #unknown $& https://x.y/a#fix',
    )
    // Without a folder there is no project, so the user's `tone` is used. `loop` names itself and
    // is put in once, not without end.
    expect(await expand('#tone #loop', null)).toBe('politely again #loop')
    // Also in an isolated space, where the user's own are offered.
    expect(await expand('#tone', '/spaces/s-pier1')).toBe('politely')
    // The address for creating this snippet is also the one for expanding a text. What the body
    // holds, `content` or `text`, has to tell the two apart.
    await add('expand', 'Say more')
    expect(await expand('#expand')).toBe('Say more')
    // The spaces at the start of both lines are kept, and an empty description removes the field.
    expect((await room.call('PATCH', '/api/config/snippets/loop', { description: '', content: '  a\n  b' })).status).toBe(204)
    expect((await room.call('GET', '/api/config/snippets')).body).toContainEqual({
      name: 'loop',
      content: '  a\n  b',
      aliases: [],
      scope: 'global',
      source: 'global',
      filePath: join(room.userConfig, 'snippets/loop.md'),
    })
  })

  test('a file stays as it was written when a form sends what it says already', async () => {
    // The three spaces after `mode:` would be lost if the front matter were written anew. False,
    // null and an empty list mean the same as a missing field here, so there is nothing to change.
    const written = '---\nmode:   all\n---\nHelp.'
    room.put('project/.opencode/agents/help.md', written)
    await room.call('PATCH', '/api/config/agents/help', { mode: 'all', system: 'Help.', hidden: false, steps: null, permissions: [] })
    expect(room.read('project/.opencode/agents/help.md')).toBe(written)
  })
})

test('an agent that nobody has defined is unknown, and a change makes none', async () => {
  room.openCode['/api/agent'] = []
  const path = '/api/config/agents/nobody'
  const answers = [await room.call('GET', `${path}/config`), await room.call('PATCH', path, { steps: 1 })]
  expect(answers.map(({ status }) => status)).toEqual([404, 404])
  // The refused change must not even have made the folder for the user's configuration.
  expect(existsSync(room.userConfig)).toBe(false)
})
