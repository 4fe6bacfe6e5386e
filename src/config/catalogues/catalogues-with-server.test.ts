import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { installTestNetwork, openTestServer, openWindow, type TestServer, type TestWindow, useServer } from '../../sync/test-window'
import { useAgentsStore } from './agents-store'
import { useCommandsStore } from './commands-store'
import { requestConfig } from '../config-requests'
import { renderMagicPrompt, resetMagicPromptOverride, saveMagicPromptOverride } from '../magic-prompts'
import { useMcpConfigStore } from './mcp-config-store'
import { usePluginsStore } from './plugins-store'
import '../register'
import { useSkillsStore } from './skills-store'
import { requestSmallModelGeneration } from '../models/small-model'
import { useSmallModelAvailabilityStore } from '../models/small-model-availability'
import { useSnippetsStore } from './snippets-store'
import { useWebSearchStore } from './web-search-store'

// The stores against the whole server, which keeps the configuration in real files.

let server: TestServer
let page: TestWindow
let home: string

beforeAll(async () => {
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  home = await mkdtemp(join(tmpdir(), 'morvalen-config-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', join(home, '.config'))
  server = await openTestServer()
  installTestNetwork()
  useServer(server.address())
  const projects = [{ id: 'project', path: server.project }]
  useProjectsStore.setState({ projects, activeProjectId: 'project' })
  // Only in the user's projects does the server touch files.
  await requestConfig('/api/config/settings', { method: 'PUT', body: { projects }, failure: 'No settings' })
  page = openWindow(server.project)
})
afterAll(async () => {
  page.close()
  await server.close()
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

const inProject = (path: string) => join(server.project, path)
const read = (path: string) => readFile(inProject(path), 'utf8')

test('a command is made, changed and deleted, and comments in its file stay', async () => {
  const store = () => useCommandsStore.getState()
  const draft = { name: 'team/ship', template: '  Ship $1\n\nnow', description: 'Ships', scope: 'project' } as const
  expect(await store().createCommand(draft)).toBe(true)
  expect(store().getCommandByName('team/ship')).toMatchObject({ template: '  Ship $1\n\nnow', description: 'Ships', scope: 'project' })
  const { path = '' } = store().getCommandByName('team/ship')!
  await writeFile(path, (await readFile(path, 'utf8')).replace('---\n', '---\n# Ask before you change this\nown: 1\n'))
  expect(await store().updateCommand('team/ship', { description: null, subagent: true })).toBe(true)
  const text = await readFile(path, 'utf8')
  expect(text).toContain('# Ask before you change this\nown: 1\n')
  expect(store().getCommandByName('team/ship')).toMatchObject({ template: '  Ship $1\n\nnow', subagent: true })
  expect(store().getCommandByName('team/ship')).not.toHaveProperty('description')
  expect(await store().deleteCommand('team/ship')).toBe(true)
  expect(store().getCommandByName('team/ship')).toBeUndefined()
})

test('what another window writes shows here', async () => {
  const store = () => useCommandsStore.getState()
  await store().loadCommands()
  const body = JSON.stringify({ template: 'Hello', scope: 'project' })
  const headers = { 'Content-Type': 'application/json', 'x-opencode-directory': server.project }
  const response = await fetch(`${server.address()}/api/config/commands/elsewhere`, { method: 'POST', headers, body })
  expect(response.status).toBe(200)
  await expect.poll(() => store().getCommandByName('elsewhere')?.template, { timeout: 10_000 }).toBe('Hello')
})

test('an agent is made in a group, disabled and brought back', async () => {
  const store = () => useAgentsStore.getState()
  expect(await store().createAgent({ name: 'texts/writer', mode: 'subagent', system: 'Write.', scope: 'project' })).toEqual({ ok: true })
  const { name, ...writer } = store().agents.find((agent) => agent.name.endsWith('writer'))!
  expect(writer).toMatchObject({ system: 'Write.', scope: 'project', group: 'texts', native: false })
  await store().updateAgent(name, { disabled: true })
  expect(store().getAgentByName(name)).toBeUndefined()
  expect(store().disabledAgentsByDirectory[server.project]).toMatchObject([{ name }])
  await store().updateAgent(name, { disabled: false, steps: 5 })
  expect(store().getAgentByName(name)).toMatchObject({ steps: 5, system: 'Write.' })
  await expect(store().deleteAgent('build', 'user')).rejects.toThrow(/built-in|not deletable|not found/)
})

test('a skill is made with a file, and the file is read and changed', async () => {
  const store = () => useSkillsStore.getState()
  const supportingFiles = [{ path: 'scripts/run.sh', content: 'echo 1\n' }]
  expect(await store().createSkill({ name: 'lint', description: 'Lints', scope: 'project', supportingFiles })).toBe(true)
  expect(store().getSkillByName('lint')).toMatchObject({ description: 'Lints', scope: 'project', source: 'opencode' })
  expect(await store().readSupportingFile('lint', 'scripts/run.sh')).toBe('echo 1\n')
  expect(await store().writeSupportingFile('lint', 'scripts/run.sh', 'echo 2\n')).toBe(true)
  expect(await read('.opencode/skills/lint/scripts/run.sh')).toBe('echo 2\n')
  expect((await store().getSkillDetail('lint'))?.sources.md.supportingFiles).toEqual([{ path: 'scripts/run.sh' }])
})

test('servers, plugins and snippets are kept as they were written', async () => {
  await mkdir(dirname(inProject('opencode.json')), { recursive: true })
  const draft = { name: 'docs', scope: 'project', type: 'remote', url: 'http://127.0.0.1:9/mcp', codemode: 'off', disabled: true } as const
  const headers = [{ key: 'X-Key', value: ' a ' }]
  expect(await useMcpConfigStore.getState().createMcp({ ...draft, headers })).toMatchObject({ ok: true, reloadFailed: false })
  expect(useMcpConfigStore.getState().getMcpByName('docs')).toMatchObject({
    url: draft.url, headers: { 'X-Key': ' a ' }, codemode: false, disabled: true,
  })

  const plugins = usePluginsStore.getState()
  expect(await plugins.createEntry({ spec: './tool.ts', scope: 'project', options: { deep: [1] } })).toMatchObject({ ok: true })
  expect(usePluginsStore.getState().entries).toEqual([expect.objectContaining({ spec: './tool.ts', options: { deep: [1] } })])
  await expect.poll(() => usePluginsStore.getState().registryInfo['./tool.ts']?.kind, { timeout: 10_000 }).toBe('path-missing')

  const snippets = useSnippetsStore.getState()
  expect(await snippets.createSnippet('bye', 'Thanks,\n  me', { aliases: ['b'], scope: 'project' })).toBe(true)
  expect(await snippets.expandText('OK #b')).toBe('OK Thanks,\n  me')
})

test.each<[file: string, open: () => Promise<unknown>, save: (text: string) => Promise<boolean>]>([
  [
    'agents/shared.md',
    () => useAgentsStore.getState().fetchAgentEntity('shared'),
    (system) => useAgentsStore.getState().updateAgent('shared', { system }).then(({ ok }) => ok, () => false),
  ],
  [
    'skills/shared/SKILL.md',
    () => useSkillsStore.getState().getSkillDetail('shared'),
    (instructions) => useSkillsStore.getState().updateSkill('shared', { instructions }),
  ],
  [
    'snippets/shared.md',
    () => useSnippetsStore.getState().updateSnippet('shared', {}),
    (content) => useSnippetsStore.getState().updateSnippet('shared', { content }),
  ],
])('what an editor wrote into %s is replaced only at the second try', async (file, open, save) => {
  const path = `.opencode/${file}`
  await mkdir(dirname(inProject(path)), { recursive: true })
  await writeFile(inProject(path), 'First')
  await open()
  // The server trims them: that is nobody else's change.
  expect([await save('\nMine \n'), await save('Mine again')]).toEqual([true, true])
  await writeFile(inProject(path), 'Theirs')
  expect([await save('Last'), await read(path)]).toEqual([false, 'Theirs'])
  expect([await save('Last'), await read(path)]).toEqual([true, 'Last\n'])
})

test('the choice of a search provider is in force at once', async () => {
  const store = () => useWebSearchStore.getState()
  await store().load()
  expect(store().state).toMatchObject({ kind: 'ready', snapshot: { selection: { kind: 'default' }, projectOverride: null } })
  expect(await store().setSelection({ kind: 'off' })).toBe(true)
  expect((await opencodeClient.getConfig(server.project)).websearch).toBe(false)
})

test("the user's prompts are kept, and a small model writes texts", async () => {
  await saveMagicPromptOverride('plan.todo.visible', 'Do {{todo_text}}')
  const prompt = await renderMagicPrompt('plan.todo.visible', { todo_text: 'it' })
  expect([prompt, (await resetMagicPromptOverride('plan.todo.visible')).overrides]).toEqual(['Do it', {}])
  await useSmallModelAvailabilityStore.getState().ensureFresh(server.project)
  expect(useSmallModelAvailabilityStore.getState().byKey[server.project]?.availability).toBe('available')
  const response = await requestSmallModelGeneration({ prompt, system: 'Answer briefly.', directory: server.project })
  expect(await response.json()).toEqual({ text: expect.stringMatching(/\S/) })
})
