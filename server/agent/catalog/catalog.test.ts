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
const request = (path: string, method = 'GET', body?: object) => fetch(agent.url + path, {
  method,
  headers: { 'x-opencode-directory': encodeURIComponent(agent.project), 'content-type': 'application/json' },
  ...(body ? { body: JSON.stringify(body) } : {}),
})

test('agents come from both configuration folders; the project counts more, and a change is announced', async () => {
  await put(join(agent.userConfig, 'agents/review/security.md'), '---\ndescription: From the user\nmode: subagent\n---\nLook for holes.')
  await put(join(agent.userConfig, 'opencode.json'), '{ "agents": { "plan": { "disabled": true } }, /* a comment */ "default_agent": "baker", }')
  await client.agent.list()
  await put(join(agent.project, '.opencode/agents/review/security.md'), '---\ndescription: From the project\nsteps: 7\n---\n')
  const baker = '---\nmode: primary\npermissions:\n  - { action: edit, resource: "*", effect: deny }\n---\nBake.'
  await put(join(agent.project, '.opencode/agents/baker.md'), baker)
  await put(join(agent.project, '.opencode/agents/broken.md'), '---\nmode: [\n---\nBroken.')

  // At once, also before any watcher has noticed.
  const agents = new Map((await client.agent.list()).data.map((entry) => [entry.id, entry]))
  expect(agents.get('review/security')).toMatchObject({ description: 'From the project', mode: 'subagent', steps: 7, system: 'Look for holes.' })
  expect(agents.get('baker')?.permissions.at(-1)).toEqual({ action: 'edit', resource: '*', effect: 'deny' })
  expect(['plan', 'broken'].filter((id) => agents.has(id))).toEqual([])
  await agent.until((event) => event.type === 'agent.updated' && event.location?.directory === agent.project)

  const { messages } = await agent.play('list files')
  expect(messages.find((message) => message.type === 'assistant')).toMatchObject({ agent: 'baker' })
  await rm(join(agent.userConfig, 'opencode.json'))
})

test('commands and skills are read from their files, linked ones too', async () => {
  await put(join(agent.project, '.opencode/commands/scale.md'), '---\ndescription: Scale\n---\nScale $1 to $2 loaves')
  await put(join(agent.userConfig, 'elsewhere/kneading/SKILL.md'), '---\nname: kneading\ndescription: How to knead\n---\nFold it.')
  await mkdir(join(agent.project, '.claude/skills'), { recursive: true })
  await symlink(join(agent.userConfig, 'elsewhere/kneading'), join(agent.project, '.claude/skills/kneading'))
  expect((await client.command.list()).data).toContainEqual({ name: 'scale', description: 'Scale', template: 'Scale $1 to $2 loaves' })
  expect((await client.skill.list()).data)
    .toContainEqual(expect.objectContaining({ id: 'kneading', description: 'How to knead', content: 'Fold it.' }))
  const { messages } = await agent.play('/scale "rye bread" 12')
  expect(messages[0]).toMatchObject({ type: 'user', text: 'Scale rye bread to 12 loaves' })
})

test.each([
  ['Do $ARGUMENTS now', 'a b', 'Do a b now'],
  ['$2 before $1', `'x y' z`, 'z before x y'],
  ['No place', 'more', 'No place\n\nmore'],
  ['$1 and $3.', '$2 b', '$2 and .'],
])('the template %j with %j', (template, args, expected) => expect(fillTemplate(template, args)).toBe(expected))

test('a connected account brings its models, and its secret stays here', async () => {
  const models = async () => (await client.model.list()).data.map((model) => model.id)
  expect(await models()).not.toContain('lantern-2')
  await expect(client.integration.connect.key({ integrationID: 'lantern', key: 'very secret', answer: { region: 'south' } }))
    .rejects.toMatchObject({ field: 'gateway' })
  await client.integration.connect.key({ integrationID: 'lantern', key: 'very secret', answer: { region: 'north' } })
  await client.integration.connect.key({ integrationID: 'lantern', key: 'another secret', answer: { region: 'north' }, label: 'Second' })
  expect(await models()).toContain('lantern-2')

  const connections = async () => {
    const text = await (await request('/api/integration/lantern')).text()
    expect(text).not.toContain('secret')
    return (JSON.parse(text) as { data: { connections: { id: string; label: string; active: boolean }[] } }).data.connections
  }
  const [first] = await connections()
  expect((await connections()).map((entry) => entry.active)).toEqual([false, true])
  expect((await request(`/api/credential/${first!.id}/activate`, 'POST')).status).toBe(204)
  expect((await connections()).map((entry) => entry.active)).toEqual([true, false])
  await client.credential.remove({ credentialID: first!.id })
  expect((await connections()).map((entry) => [entry.label, entry.active])).toEqual([['Second', true]])

  const file = join(agent.project, '../data/credentials.json')
  expect(await readFile(file, 'utf8')).toContain('another secret')
  expect((await stat(file)).mode & 0o777).toBe(0o600)
  const connection = { methodID: 'workspace', answer: { workspace: 'team', seats: '3' } }
  expect((await request('/api/integration/harbour/connect/external', 'POST', connection)).status).toBe(204)
})

test('a denied provider is off, with its models', async () => {
  await put(join(agent.userConfig, 'opencode.json'), JSON.stringify({
    providers: { mill: { name: 'Mill', models: { coarse: {} } } },
    experimental: { policies: [{ action: 'provider.use', resource: 'mill', effect: 'deny' }] },
  }))
  expect((await client.provider.get({ providerID: 'mill' })).data).toMatchObject({ name: 'Mill', activation: 'disabled' })
  expect((await client.model.list()).data.map((model) => model.id)).not.toContain('coarse')
  await rm(join(agent.userConfig, 'opencode.json'))
})

test('files are served from the folder, and from nowhere else', async () => {
  expect(new TextDecoder().decode(await client.file.read({ path: 'src/oven.ts' }))).toBe('export const oven = 1\n')
  for (const path of ['..%2Fdata%2Fcredentials.json', '%2Fetc%2Fpasswd', 'src', 'missing']) {
    expect((await request(`/api/fs/read/${path}`)).status).toBe(400)
  }
  expect((await request('/api/fs/list?path=..')).status).toBe(400)
  expect((await client.file.list({ path: 'src' })).data).toEqual([{ path: 'src/gone.ts', type: 'file' }, { path: 'src/oven.ts', type: 'file' }])
  expect((await client.file.find({ query: 'ovn' })).data[0]).toEqual({ path: 'src/oven.ts', type: 'file' })
  expect((await client.file.find({ query: 'src', type: 'directory' })).data).toEqual([{ path: 'src', type: 'directory' }])
})

test('version control tells of every kind of change', async () => {
  const directory = await mkdtemp(join(agent.project, '../changes-'))
  const location = { directory }
  const status = async () => (await client.vcs.status({ location })).data
    .map(({ file, additions, deletions, status: kind }) => [file, additions, deletions, kind])
  await put(join(directory, 'old.txt'), '1\n2\n')
  expect(await status()).toEqual([])
  await changeWithGit(directory, ['init', '--quiet', '--initial-branch=main'])
  await client.debug.location.evict({ location })
  expect(await status()).toEqual([['old.txt', 2, 0, 'added']])

  const commit = async (message: string) => {
    await changeWithGit(directory, ['add', '--all'])
    await changeWithGit(directory, ['-c', 'user.name=T', '-c', 'user.email=t@example.com', 'commit', '--quiet', `--message=${message}`])
  }
  await put(join(directory, 'gone.txt'), 'x\n')
  await put(join(directory, 'picture.bin'), 'a\0b')
  await commit('First')
  await changeWithGit(directory, ['switch', '--quiet', '--create', 'work'])
  await put(join(directory, 'committed.txt'), 'c\n')
  await commit('Second')
  await put(join(directory, 'old.txt'), '1\n2\n3\n')
  await put(join(directory, 'picture.bin'), 'a\0c')
  await rm(join(directory, 'gone.txt'))
  await put(join(directory, 'new folder/ünew "file".txt'), 'n')
  expect(await status()).toEqual([
    ['gone.txt', 0, 1, 'deleted'], ['new folder/ünew "file".txt', 1, 0, 'added'], ['old.txt', 1, 0, 'modified'], ['picture.bin', 0, 0, 'modified'],
  ])
  expect((await client.vcs.get({ location })).data).toEqual({ branch: { current: 'work', default: 'main' } })
  const branch = (await client.vcs.diff({ location, mode: 'branch' })).data
  expect(branch.map((file) => file.file)).toContain('committed.txt')
  expect(branch.find((file) => file.file === 'old.txt')?.patch).toContain('@@ -1,2 +1,3 @@\n 1\n 2\n+3\n')

  await changeWithGit(directory, ['switch', '--quiet', '--force', 'main'])
  await agent.until((event) => event.type === 'vcs.branch.updated' && event.data.branch === 'main')
})

test('a worktree with changes goes only by force', async () => {
  const { id: projectID } = await client.project.current()
  const { directory } = await client.worktree.create({
    projectID, strategy: 'git', directory: join(agent.project, '../worktrees'), name: 'feature/rye',
  })
  await put(join(directory, 'new.txt'), 'new')
  expect((await client.worktree.list({ projectID })).map((worktree) => worktree.directory)).toEqual([agent.project, directory])
  await expect(client.worktree.remove({ projectID, directory, force: false })).rejects.toMatchObject({ data: { forceRequired: true } })
  await expect(client.worktree.remove({ projectID, directory: agent.project, force: true })).rejects.toMatchObject({ name: 'WorktreeError' })
  await client.worktree.remove({ projectID, directory, force: true })
  await expect(stat(directory)).rejects.toThrow()
})
