/*
 * Drives the configuration stores against a running server and checks both what the stores show
 * and what ends up in the files. One server, one project folder and one temporary home serve all
 * tests, so files and entries that a test leaves behind are there for the next ones. Many tests
 * write a file directly, as an editor would, and then go through a store, to see that comments,
 * unknown keys and other people's changes survive. Where news reaches a store by itself, the test
 * polls instead of reading once.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { effectOf } from '../../../server/agent/permissions/rules'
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

// The order matters: the home folder is replaced before the server opens, so that whatever finds
// the user's configuration through these variables lands in the temporary folder. The project is
// made known to the store and then to the server before the window opens.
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
  await requestConfig('/api/config/settings', { method: 'PUT', body: { projects } })
  page = openWindow(server.project)
})
// The window goes before the server it talks to, and the folder goes last, when nothing should
// write there any more. `maxRetries` helps where a file is still busy for a moment.
afterAll(async () => {
  page.close()
  await server.close()
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

const inProject = (path: string) => join(server.project, path)
/**
 * Looks among the enabled agents only: a disabled one gives undefined, just like one that doesn't
 * exist.
 */
const findAgent = (name: string) => useAgentsStore.getState().agents.find((agent) => agent.name === name)
const read = (path: string) => readFile(inProject(path), 'utf8')

test('a command is made, changed and deleted, and comments in its file stay', async () => {
  // A function, because `getState()` gives the state of that moment: one kept in a variable would
  // be outdated after the first change.
  const store = () => useCommandsStore.getState()
  // The leading spaces and the blank line are there on purpose: the template has to come back from
  // the file exactly as it was sent.
  const draft = { name: 'team/ship', template: '  Ship $1\n\nnow', description: 'Ships', scope: 'project' } as const
  await store().createCommand(draft)
  expect(store().getCommandByName('team/ship')).toMatchObject({ template: '  Ship $1\n\nnow', description: 'Ships', scope: 'project' })
  const { path = '' } = store().getCommandByName('team/ship')!
  // With a string as pattern just the first match is replaced, so the comment and the unknown key
  // `own` go right below the opening line of the front matter.
  await writeFile(path, (await readFile(path, 'utf8')).replace('---\n', '---\n# Ask before you change this\nown: 1\n'))
  // null removes a field, while a field that is left out stays: the description goes and the
  // template is kept.
  await store().updateCommand('team/ship', { description: null, subagent: true })
  const text = await readFile(path, 'utf8')
  expect(text).toContain('# Ask before you change this\nown: 1\n')
  expect(store().getCommandByName('team/ship')).toMatchObject({ template: '  Ship $1\n\nnow', subagent: true })
  expect(store().getCommandByName('team/ship')).not.toHaveProperty('description')
  await store().deleteCommand('team/ship')
  expect(store().getCommandByName('team/ship')).toBeUndefined()
})

test('what another window writes shows here', async () => {
  const store = () => useCommandsStore.getState()
  await store().loadCommands()
  // Sent with plain `fetch`, past the stores, so the store here can't know of the command from a
  // write of its own.
  const body = JSON.stringify({ template: 'Hello', scope: 'project' })
  const headers = { 'Content-Type': 'application/json', 'x-opencode-directory': server.project }
  const response = await fetch(`${server.address()}/api/config/commands/elsewhere`, { method: 'POST', headers, body })
  expect(response.status).toBe(200)
  await expect.poll(() => store().getCommandByName('elsewhere')?.template, { timeout: 10_000 }).toBe('Hello')
})

test('an agent is made in a group, disabled and brought back', async () => {
  const store = () => useAgentsStore.getState()
  expect(await store().createAgent({ name: 'texts/writer', mode: 'subagent', system: 'Write.', scope: 'project' })).toEqual({ ok: true })
  // The name is taken from the list and not assumed to be what was sent, since the group is also
  // given separately; the calls below use the name as the store has it.
  const { name, ...writer } = store().agents.find((agent) => agent.name.endsWith('writer'))!
  expect(writer).toMatchObject({ system: 'Write.', scope: 'project', group: 'texts', native: false })
  await store().updateAgent(name, { disabled: true })
  // Disabling moves the agent from one list to the other, and its definition stays: brought back,
  // it still has its `system` text.
  expect(findAgent(name)).toBeUndefined()
  expect(store().disabledAgentsByDirectory[server.project]).toMatchObject([{ name }])
  await store().updateAgent(name, { disabled: false, steps: 5 })
  expect(findAgent(name)).toMatchObject({ steps: 5, system: 'Write.' })
  await expect(store().deleteAgent('build', 'user')).rejects.toThrow(/built-in|not deletable|not found/)
})

test('a copy of a built-in agent has its prohibitions, and heeds those that everybody gets later', async () => {
  const { fetchAgentEntity, fetchAgentPermissions, createAgent, deleteAgent } = useAgentsStore.getState()
  const { config } = (await fetchAgentEntity('plan'))!
  await createAgent({ ...config, name: 'planner', scope: 'project', copyOf: { name: 'plan', directory: server.project } })
  // Written after the copy was made. A copy that had merely frozen the rules of that moment would
  // not forbid `secrets/key`.
  await writeFile(inProject('opencode.json'), '{ "permissions": [{ "action": "read", "resource": "secrets/*", "effect": "deny" }] }')
  const { effective } = (await fetchAgentPermissions('planner'))!
  const effects = [
    ['read', 'secrets/key'],
    ['edit', 'a.ts'],
    ['read', 'a.ts'],
  ].map(([action, resource]) => effectOf(effective, action!, [resource!]))
  // The first comes from the new rule for everybody, the second from the built-in agent that was
  // copied; the third shows that reading as such is still allowed.
  expect(effects).toEqual(['deny', 'deny', 'allow'])
  // The project folder is shared, so this rule would otherwise hold in the tests below, too.
  await rm(inProject('opencode.json'))
  await deleteAgent('planner', 'project')
})

test('renamed and copied, definitions keep what no page shows, and nothing names an agent that is gone', async () => {
  const { createAgent, renameAgent, loadAgents, deleteAgent, updateAgent } = useAgentsStore.getState()
  const commands = useCommandsStore.getState()
  const readConfig = async () => {
    // Without this the client could answer with the configuration from before the renaming.
    opencodeClient.clearConfigCache()
    return (await opencodeClient.getConfig(server.project)).default_agent
  }
  // A comment, a key of the user's own and a colour, to tell apart what renaming and copying do
  // with them.
  const text = '---\n# Ask Ada\nmode: primary\nown: 1\ncolor: "#123456"\n---\n\nCook.\n'
  await writeFile(inProject('.opencode/agents/cook.md'), text)
  await writeFile(
    inProject('opencode.jsonc'),
    '{\n  // Who begins\n  "default_agent": "cook",\n  "agents": {\n    // Ours\n    "cook": { "steps": 3 }\n  }\n}\n',
  )
  await loadAgents()
  await commands.createCommand({ name: 'dinner', template: 'Cook', agent: 'cook', scope: 'project' })

  await renameAgent('cook', 'kitchen/chef')
  // Renaming moves the file and leaves its text as it is, character for character. The agent's
  // second half, in `opencode.jsonc`, gets the new key in the same place, under its comment.
  expect(await read('.opencode/agents/kitchen/chef.md')).toBe(text)
  expect(await read('opencode.jsonc')).toContain('// Ours\n    "kitchen/chef": { "steps": 3 }')
  expect(findAgent('kitchen/chef')).toMatchObject({ system: 'Cook.', steps: 3 })
  expect(await readConfig()).toBe('kitchen/chef')
  // The command names the agent, too. Its store was not the one that was called, so the new name
  // arrives there a little later.
  await expect.poll(() => useCommandsStore.getState().getCommandByName('dinner')?.agent, { timeout: 10_000 }).toBe('kitchen/chef')

  await createAgent({
    name: 'baker',
    mode: 'primary',
    system: 'Bake.',
    scope: 'project',
    copyOf: { name: 'kitchen/chef', directory: server.project },
  })
  // Unlike a renamed agent, a copy doesn't take everything: the comment and `own` come along, the
  // colour doesn't, and the text is the one given.
  expect(await read('.opencode/agents/baker.md')).toBe('---\n# Ask Ada\nmode: primary\nown: 1\n---\n\nBake.\n')
  await commands.createCommand({
    name: 'supper',
    template: 'Bake',
    scope: 'project',
    copyOf: { name: 'dinner', directory: server.project },
  })
  await commands.renameCommand('supper', 'breakfast')
  // 'dinner' names an agent and the copy was made without one, so no front matter is left, just
  // the template.
  expect(await read('.opencode/commands/breakfast.md')).toBe('Bake\n')
  await expect(commands.renameCommand('breakfast', 'dinner')).rejects.toThrow('already')

  await updateAgent('kitchen/chef', { disabled: true })
  // An agent that is disabled can't be the one to begin with, so the entry goes together with it.
  expect(await read('opencode.jsonc')).not.toContain('default_agent')
  await expect(deleteAgent('nobody', 'project')).rejects.toThrow('not found')
})

test('a skill is made with a file, and the file is read and changed', async () => {
  const store = () => useSkillsStore.getState()
  const supportingFiles = [{ path: 'scripts/run.sh', content: 'echo 1\n' }]
  await store().createSkill({ name: 'lint', description: 'Lints', scope: 'project', supportingFiles })
  expect(store().getSkillByName('lint')).toMatchObject({ description: 'Lints', scope: 'project', source: 'opencode' })
  expect(await store().readSupportingFile('lint', 'scripts/run.sh')).toBe('echo 1\n')
  await store().writeSupportingFile('lint', 'scripts/run.sh', 'echo 2\n')
  expect(await read('.opencode/skills/lint/scripts/run.sh')).toBe('echo 2\n')
  // The detail lists the paths only; the content of a file has to be read by itself, as above.
  expect((await store().getSkillDetail('lint')).sources.md.supportingFiles).toEqual([{ path: 'scripts/run.sh' }])
})

test('servers, plugins and snippets are kept as they were written', async () => {
  await mkdir(dirname(inProject('opencode.json')), { recursive: true })
  const draft = { name: 'docs', scope: 'project', type: 'remote', url: 'http://127.0.0.1:9/mcp', codemode: 'off', disabled: true } as const
  // The spaces around the value are part of it and must not be trimmed.
  const headers = [{ key: 'X-Key', value: ' a ' }]
  expect(await useMcpConfigStore.getState().createMcp({ ...draft, headers })).toMatchObject({ ok: true, reloadFailed: false })
  expect(useMcpConfigStore.getState().mcpServers.find(({ name }) => name === 'docs')).toMatchObject({
    url: draft.url,
    headers: { 'X-Key': ' a ' },
    codemode: false,
    disabled: true,
  })

  const plugins = usePluginsStore.getState()
  expect(await plugins.createEntry({ spec: './tool.ts', scope: 'project', options: { deep: [1] } })).toMatchObject({ ok: true })
  expect(usePluginsStore.getState().entries).toEqual([expect.objectContaining({ spec: './tool.ts', options: { deep: [1] } })])
  // No such file was made, and the lookup runs after the entry is already there, hence the
  // polling.
  await expect.poll(() => usePluginsStore.getState().registryInfo['./tool.ts']?.kind, { timeout: 10_000 }).toBe('path-missing')

  const snippets = useSnippetsStore.getState()
  await snippets.createSnippet('bye', 'Thanks,\n  me', { aliases: ['b'], scope: 'project' })
  // `#b` is the alias, not the name; line break and indentation of the snippet are kept.
  expect(await snippets.expandText('OK #b')).toBe('OK Thanks,\n  me')
})

// Each row has a way to let the store learn the present text and a way to save another one. For
// snippets an update without any change does the first.
test.each<[file: string, open: () => Promise<unknown>, save: (text: string) => Promise<unknown>]>([
  [
    'agents/shared.md',
    () => useAgentsStore.getState().fetchAgentEntity('shared'),
    (system) => useAgentsStore.getState().updateAgent('shared', { system }),
  ],
  [
    'commands/shared.md',
    () => useCommandsStore.getState().loadCommands(),
    (template) => useCommandsStore.getState().updateCommand('shared', { template }),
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
  // From here on 'First' is the text the store knows; a save is compared with what is known, not
  // just written.
  await open()
  // The server trims them: that is nobody else's change.
  await save('\nMine \n')
  // The file now has 'Mine' without the blank space that was sent. If the store remembered the
  // sent text, this save would be refused for a difference that nobody else made.
  await save('Mine again')
  await writeFile(inProject(path), 'Theirs')
  await expect(save('Last')).rejects.toThrow('Somebody else')
  expect(await read(path)).toBe('Theirs')
  // The refusal has made 'Theirs' the known text, so the same save now passes: the user has been
  // warned once.
  await save('Last')
  expect(await read(path)).toBe('Last\n')
})

test('the choice of a search provider is in force at once', async () => {
  const store = () => useWebSearchStore.getState()
  await store().load()
  expect(store().state).toMatchObject({ kind: 'ready', snapshot: { selection: { kind: 'default' }, projectOverride: null } })
  expect(await store().setSelection({ kind: 'off' })).toBe(true)
  // No cache is cleared first, unlike in the test of renaming: the client has to give the new
  // value by itself.
  expect((await opencodeClient.getConfig(server.project)).websearch).toBe(false)
})

test("the user's prompts are kept, and a small model writes texts", async () => {
  await saveMagicPromptOverride('plan.todo.visible', 'Do {{todo_text}}')
  const prompt = await renderMagicPrompt('plan.todo.visible', { todo_text: 'it' })
  // Resetting answers with the overrides that are left, here none.
  expect([prompt, (await resetMagicPromptOverride('plan.todo.visible')).overrides]).toEqual(['Do it', {}])
  await useSmallModelAvailabilityStore.getState().ensureFresh(server.project)
  expect(useSmallModelAvailabilityStore.getState().byKey[server.project]?.availability).toBe('available')
  const response = await requestSmallModelGeneration({ prompt, system: 'Answer briefly.', directory: server.project })
  // The words of the model are not fixed, so any text that isn't blank will do.
  expect(await response.json()).toEqual({ text: expect.stringMatching(/\S/) })
})
