/*
 * Drives a demonstration agent through its client. Before each test an agent is opened over a
 * small project. The tests then write configuration or git state straight to disk and ask again,
 * to see that the answers follow the files. Where a change must also be announced, they wait for
 * its event with `agent.until`. A test that writes the user's `opencode.json` removes it at its
 * end.
 */
import { mkdir, mkdtemp, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openDemonstration, type TestDemonstration } from '../runs/test-demonstration'
import { changeWithGit } from '../tools/files/git'
import { fillTemplate } from './commands'

let agent: TestDemonstration
let client: TestDemonstration['client']
beforeEach(async () => {
  agent = await openDemonstration({ 'README.md': 'Bread\n', 'src/oven.ts': 'export const oven = 1\n', 'src/gone.ts': 'x\n' })
  client = agent.client
})
afterEach(() => agent.close())

async function put(path: string, content: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, content)
}
test('agents come from both configuration folders; the project counts more, and a change is announced', async () => {
  await put(join(agent.userConfig, 'agents/review/security.md'), '---\ndescription: From the user\nmode: subagent\n---\nLook for holes.')
  await put(
    join(agent.userConfig, 'opencode.json'),
    '{ "agents": { "plan": { "disabled": true } }, /* a comment */ "default_agent": "baker", }',
  )
  // The first question makes the watcher look at the project and fixes the time from which changes
  // count. If the list were asked for only after the writes below, they would be older than that
  // time and might bring no event.
  await client.agent.list()
  await put(join(agent.project, '.opencode/agents/review/security.md'), '---\ndescription: From the project\nsteps: 7\n---\n')
  const baker = '---\nmode: primary\npermissions:\n  - { action: edit, resource: "*", effect: deny }\n---\nBake.'
  await put(join(agent.project, '.opencode/agents/baker.md'), baker)
  await put(join(agent.project, '.opencode/agents/broken.md'), '---\nmode: [\n---\nBroken.')

  // At once, also before any watcher has noticed.
  const agents = new Map((await client.agent.list()).data.map((entry) => [entry.id, entry]))
  // The two files are merged field by field: the project sets `description` and `steps`, while
  // `mode` and the text stay the user's, because the project's file has neither.
  expect(agents.get('review/security')).toMatchObject({
    description: 'From the project',
    mode: 'subagent',
    steps: 7,
    system: 'Look for holes.',
  })
  // The rules from an agent's own file come at the end of its list.
  expect(agents.get('baker')?.permissions.at(-1)).toEqual({ action: 'edit', resource: '*', effect: 'deny' })
  // `plan` is turned off by the user's document, which is read despite its comment and trailing
  // comma. `broken` has a header that does not parse, and must not spoil the rest of the list.
  expect(['plan', 'broken'].filter((id) => agents.has(id))).toEqual([])
  await agent.until((event) => event.type === 'agent.updated' && event.location?.directory === agent.project)

  // No agent is named here, so the run falls to `default_agent` from the user's document.
  const { messages } = await agent.play('list files')
  expect(messages.find((message) => message.type === 'assistant')).toMatchObject({ agent: 'baker' })
  await rm(join(agent.userConfig, 'opencode.json'))
})

test('commands and skills are read from their files, linked ones too', async () => {
  await put(join(agent.project, '.opencode/commands/scale.md'), '---\ndescription: Scale\n---\nScale $1 to $2 loaves')
  await put(join(agent.userConfig, 'elsewhere/kneading/SKILL.md'), '---\nname: kneading\ndescription: How to knead\n---\nFold it.')
  await mkdir(join(agent.project, '.claude/skills'), { recursive: true })
  // The skill's real folder lies under `elsewhere`; in `.claude/skills` there is only a link to
  // it.
  await symlink(join(agent.userConfig, 'elsewhere/kneading'), join(agent.project, '.claude/skills/kneading'))
  expect((await client.command.list()).data).toContainEqual({ name: 'scale', description: 'Scale' })
  expect((await client.skill.list()).data).toContainEqual(
    expect.objectContaining({ id: 'kneading', description: 'How to knead', content: 'Fold it.' }),
  )
  // The quotes hold "rye bread" together as `$1`, so 12 is `$2`.
  const { messages } = await agent.play('/scale "rye bread" 12')
  expect(messages[0]).toMatchObject({ type: 'user', text: 'Scale rye bread to 12 loaves' })
})

// In turn: the whole text behind the command, quoted words in another order, text added at the end
// because the template has no place for it, and a missing third word that becomes empty. The last
// case also shows that a `$2` which comes in as an argument is not filled in again.
test.each([
  ['Do $ARGUMENTS now', 'a b', 'Do a b now'],
  ['$2 before $1', `'x y' z`, 'z before x y'],
  ['No place', 'more', 'No place\n\nmore'],
  ['$1 and $3.', '$2 b', '$2 and .'],
])('the template %j with %j', (template, args, expected) => expect(fillTemplate(template, args)).toBe(expected))

test('a connected account brings its models, and its secret stays here', async () => {
  const models = async () => (await client.model.list()).data.map((model) => model.id)
  // Before an account is connected the model must be absent, or finding it later would prove
  // nothing.
  expect(await models()).not.toContain('lantern-2')
  await expect(
    client.integration.connect.key({ integrationID: 'lantern', key: 'very secret', answer: { region: 'south' } }),
  ).rejects.toMatchObject({ field: 'gateway' })
  // The north needs no further answer, while the south was refused above for want of `gateway`.
  await client.integration.connect.key({ integrationID: 'lantern', key: 'very secret', answer: { region: 'north' } })
  await client.integration.connect.key({ integrationID: 'lantern', key: 'another secret', answer: { region: 'north' }, label: 'Second' })
  expect(await models()).toContain('lantern-2')

  const connections = async () => {
    const text = await (await fetch(`${agent.url}/api/integration/lantern`)).text()
    // Looks at the raw text and not at chosen fields, so a key would be noticed wherever it stood
    // in the answer. Both keys contain this word.
    expect(text).not.toContain('secret')
    return (JSON.parse(text) as { data: { connections: { id: string; label: string }[] } }).data.connections
  }
  const labels = async () => (await connections()).map((entry) => entry.label)
  // The one in use comes first.
  expect(await labels()).toEqual(['Second', 'API key'])
  // Takes the second entry, which is the older connection "API key", because the newer one is in
  // use and stands first.
  const [, first] = await connections()
  await client.credential.activate({ credentialID: first!.id })
  expect(await labels()).toEqual(['API key', 'Second'])
  await agent.until((event) => event.type === 'credential.switched' && event.data.credentialID === first!.id)
  // Removes the connection that is in use; the other one must remain.
  await client.credential.remove({ credentialID: first!.id })
  expect(await labels()).toEqual(['Second'])

  const file = join(agent.project, '../data/credentials.json')
  expect(await readFile(file, 'utf8')).toContain('another secret')
  // The mask cuts off the bits for the file type; what remains lets the owner alone read and
  // write.
  expect((await stat(file)).mode & 0o777).toBe(0o600)
  await client.integration.connect.external({ integrationID: 'harbour', methodID: 'workspace', answer: { workspace: 'team', seats: '3' } })
})

// The policy for `tool.use` names the same resource with the opposite effect and must not count
// for the provider. The provider itself stays in the list as disabled, and only its models
// disappear.
test('a denied provider is off, with its models', async () => {
  await put(
    join(agent.userConfig, 'opencode.json'),
    JSON.stringify({
      providers: { mill: { name: 'Mill', models: { coarse: {} } } },
      policies: [
        { action: 'tool.use', resource: 'mill', effect: 'allow' },
        { action: 'provider.use', resource: 'mill', effect: 'deny' },
      ],
    }),
  )
  expect((await client.provider.list()).data).toContainEqual(expect.objectContaining({ name: 'Mill', activation: 'disabled' }))
  expect((await client.model.list()).data.map((model) => model.id)).not.toContain('coarse')
  await rm(join(agent.userConfig, 'opencode.json'))
})

test('a project adds to a provider that the user has for all projects', async () => {
  const write = (folder: string, mill: object) => put(join(folder, 'opencode.json'), JSON.stringify({ providers: { mill } }))
  // Settings and models are merged by key. `timeout` comes through from the user although the
  // project writes its own `settings`, and `coarse` keeps its name although the project only
  // disables it. A model without a name shows its key.
  await write(agent.userConfig, { settings: { baseURL: 'http://mill', timeout: 5 }, models: { coarse: { name: 'Coarse' }, fine: {} } })
  await write(agent.project, { settings: { baseURL: 'http://other' }, models: { coarse: { disabled: true }, wheat: {} } })
  const { data: providers } = await client.provider.list()
  expect(providers.find(({ id }) => id === 'mill')?.settings).toEqual({ baseURL: 'http://other', timeout: 5 })
  const models = (await client.model.list()).data.filter(({ providerID }) => providerID === 'mill')
  expect(models.map(({ name, enabled }) => [name, enabled])).toEqual([
    ['Coarse', false],
    ['fine', true],
    ['wheat', true],
  ])
  for (const folder of [agent.userConfig, agent.project]) await rm(join(folder, 'opencode.json'))
})

test('files are found by the letters of their names', async () => {
  // The letters o, v, n stand in this order in "oven", with others between them.
  expect((await client.file.find({ query: 'ovn' })).data[0]).toEqual({ path: 'src/oven.ts', type: 'file' })
  expect((await client.file.find({ query: 'src', type: 'directory' })).data).toEqual([{ path: 'src', type: 'directory' }])
})

test('a new repository and another branch are noticed', async () => {
  // The folder lies beside the project and has no repository yet, so the first answer names no
  // branch.
  const location = { directory: await mkdtemp(join(agent.project, '../changes-')) }
  expect((await client.vcs.get({ location })).data).toEqual({ branch: {} })
  const git = (...args: string[]) => changeWithGit(location.directory, args)
  await git('init', '--quiet', '--initial-branch=main')
  // A folder that is already watched is not looked at again, so without this the watcher would go
  // on without the HEAD file that `init` has just made.
  await client.debug.location.evict({ location })
  // Git creates the ref of `main` with the first commit, and the default branch is found by that
  // ref, since there is no remote here.
  await git('-c', 'user.name=T', '-c', 'user.email=t@example.com', 'commit', '--quiet', '--allow-empty', '--message=First')
  await git('switch', '--quiet', '--create', 'work')
  expect((await client.vcs.get({ location })).data).toEqual({ branch: { current: 'work', default: 'main' } })
  await git('switch', '--quiet', 'main')
  await agent.until((event) => event.type === 'vcs.branch.updated' && event.data.branch === 'main')
})
