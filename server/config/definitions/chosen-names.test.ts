/*
 * Checks that what users have chosen by name follows when an agent, command or skill is renamed,
 * deleted or switched off through the HTTP routes. The setup writes the same names into settings,
 * queues and tasks for two project folders, while the definitions at first lie in the user's own
 * configuration alone. The tests add definitions to projects, call a route and read the stores
 * back through small helpers that flatten them to lists. Room and stores are module variables that
 * are filled anew before each test, so no test sees another's changes.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { projectIdForPath } from '../../../src/contract/projects'
import { TaskStore } from '../../automation/schedules/task-store'
import { openOwnSetups } from '../../projects/own-setups'
import { QueueBook } from '../../queue/queue-book'
import { openSettingsFile } from '../../settings/settings-file'
import { openTestRoom, type TestRoom } from '../test-room'

let room: TestRoom
let tasks: TaskStore
let queues: QueueBook

/** Both projects and the user's own defaults name the agent "herald", and the tasks of both the command "lint", too. */
beforeEach(async () => {
  room = openTestRoom()
  const { disk, project, services } = room
  tasks = await TaskStore.open(disk)
  const settings = await openSettingsFile(disk, services.log)
  const notices = { publish: () => {} }
  queues = await QueueBook.open(disk, notices)
  // The code under test takes its stores from the services, and the tests read the same instances.
  // `tasks` is a function there, since callers await `services.tasks()`.
  Object.assign(services, { settings, tasks: async () => tasks, notices, queues })
  const paths = [project, join(disk, 'other')]
  const draftStarters = [
    { type: 'command', name: 'lint' },
    { type: 'skill', name: 'tidy' },
  ]
  await settings.change({ draftStarters, favoriteAgents: ['plan', 'herald'] })
  await settings.change({ defaultAgent: 'herald', projects: paths.map((path) => ({ id: path, path, defaultAgent: 'herald' })) })
  for (const path of paths) {
    // A command call at the start and a skill within the text, so that renaming one can be told
    // from renaming the other.
    const text = '/lint by $tidy'
    const sendConfig = { providerID: 'demonstration', modelID: 'instant', agent: 'herald' }
    const item = { id: path, createdAt: 0, content: text, text, sendConfig, attachments: [], skills: ['tidy'] }
    // The path serves as session id and as the queue's directory. The directory is what decides
    // which definitions count for the queued message.
    await queues.change(path, () => ({ directory: path, items: [item] }))
    // Both tasks have the id "watch" and differ by project only. The word "lint" within the prompt
    // is plain text, which a rename of the command must leave alone.
    await tasks.put({
      id: 'watch',
      projectId: projectIdForPath(path),
      enabled: true,
      state: { lastStatus: 'idle' },
      draft: {
        name: 'Watch',
        targetSessionId: '',
        schedule: { kind: 'daily', timezone: 'UTC', times: ['09:00'] },
        execution: { prompt: '/lint the lint by $tidy, @herald', providerID: 'demonstration', modelID: 'instant', agent: 'herald' },
      },
    })
  }
  room.put('config/opencode/agents/herald.md', 'Tell.')
  room.put('config/opencode/commands/lint.md', 'Lint.')
})
afterEach(() => room.close())

/** By project, then the user's own. */
function listDefaults() {
  const { projects, defaultAgent } = room.services.settings.read() as { projects: { defaultAgent?: string }[]; defaultAgent: string }
  // Undefined stands for a project without a default of its own, while the user's own default
  // becomes an empty string when it is taken away.
  return [...projects.map((project) => project.defaultAgent), defaultAgent]
}
/** Those of new sessions, and the agents that the user has marked. */
function listFavorites() {
  const { draftStarters, favoriteAgents } = room.services.settings.read() as { draftStarters: { name: string }[]; favoriteAgents: string[] }
  return [...draftStarters.map(({ name }) => name), ...favoriteAgents]
}
const listQueued = () => {
  // The first item is enough, as the setup queues one message for each session.
  return queues.snapshot().sessions.map(({ items: [item] }) => `${item?.sendConfig.agent}: ${item?.text}, ${item?.skills}`)
}
const listWork = () => tasks.list().map(({ draft }) => `${draft?.execution.agent}: ${draft?.execution.prompt}`)

test('new sessions and scheduled tasks follow a new name, but not where the old one means something else', async () => {
  // From here on "other" has its own herald and lint, so the user's renames must not touch what is
  // chosen there.
  room.put('other/.opencode/agents/herald.md', 'Shout.')
  room.put('other/.opencode/commands/lint.md', 'Dust.')
  expect(await room.call('PATCH', '/api/config/agents/herald', { renameTo: 'crier' })).toMatchObject({ status: 200 })
  expect(await room.call('PATCH', '/api/config/commands/lint', { renameTo: 'tidy' })).toMatchObject({ status: 200 })
  expect(listDefaults()).toEqual(['crier', 'herald', 'crier'])
  // The first "tidy" is the command starter that was "lint"; the second is the skill starter,
  // which had that name before.
  expect(listFavorites()).toEqual(['tidy', 'tidy', 'plan', 'crier'])
  // Only the call at the start and the mention of the agent change: "/lint the lint" becomes
  // "/tidy the lint".
  expect(listWork()).toEqual(['crier: /tidy the lint by $tidy, @crier', 'herald: /lint the lint by $tidy, @herald'])

  // Skills are called as commands are.
  await room.call('DELETE', '/api/config/commands/tidy')
  // The command "tidy" had to go first: commands and skills share their names, so while it was
  // there the old name would still mean something and nothing would be renamed.
  room.put('config/opencode/skills/tidy/SKILL.md', '---\nname: tidy\n---\nSweep.')
  expect(await room.call('PATCH', '/api/config/skills/tidy', { renameTo: 'mop' })).toMatchObject({ status: 200 })
  // The command starter keeps "tidy", because a starter must match by type as well as by name.
  expect(listFavorites()).toEqual(['tidy', 'mop', 'plan', 'crier'])
  expect(listQueued()).toEqual(['crier: /mop by $mop, mop', 'herald: /lint by $mop, mop'])
  // In the first project the call "/tidy" now means the skill and follows it. In the other one
  // "/lint" is its own command, but "$tidy" was the user's skill there, too.
  expect(listWork()).toEqual(['crier: /mop the lint by $mop, @crier', 'herald: /lint the lint by $mop, @herald'])
})

test('the starters of a project follow a new name: those that it shares only if its own command has that', async () => {
  const { project, services } = room
  const draftStarters = [
    { type: 'command' as const, name: 'lint' },
    { type: 'skill' as const, name: 'lint' },
  ]
  const lists = { projectActions: [], hiddenSharedActionIds: [], setupWorktree: [], setupWorktreeMode: 'append' as const }
  const setups = await openOwnSetups(services)
  await setups.change(() => ({ [project]: { ...lists, draftStarters, setupWorktreeWait: true, trustedHash: null } }))
  // The same starters are kept twice: in the user's own setup of the project, and in the file that
  // the repository shares.
  room.put('project/.morvalen/project.json', JSON.stringify({ setupWorktree: ['make'], draftStarters }))
  const listNames = () => {
    const shared = JSON.parse(room.read('project/.morvalen/project.json')) as { draftStarters: { name: string }[] }
    return [setups.value[project]!, shared].map((setup) => setup.draftStarters.map(({ name }) => name).join())
  }
  const rename = (name: string, renameTo: string) => room.call('PATCH', `/api/config/commands/${name}`, { renameTo })
  expect(await rename('lint', 'dust')).toMatchObject({ status: 200 })
  // The command was the user's own, so only the user's list changes. The skill starter "lint"
  // stays in both.
  expect(listNames()).toEqual(['dust,lint', 'lint,lint'])
  // Now the project itself defines the command, so the next rename has the scope "project" and
  // reaches the shared file. The user's own list already says "dust" and has no command "lint"
  // left to rename.
  room.put('project/.opencode/commands/lint.md', 'Lint.')
  expect(await rename('lint', 'sweep')).toMatchObject({ status: 200 })
  expect(listNames()).toEqual(['dust,lint', 'sweep,lint'])
})

test('new sessions no longer begin with an agent that was deleted, and a task that names it gets no other one', async () => {
  room.put('other/.opencode/agents/herald.md', 'Shout.')
  const remove = (directory: string | null) => room.call('DELETE', '/api/config/agents/herald', {}, directory)
  expect(await remove(null)).toMatchObject({ status: 200 })
  // The second project still has its own herald. That doesn't save the user's default: for a
  // deletion from the user's configuration, only what exists for all projects is asked.
  expect(listDefaults()).toEqual([undefined, 'herald', ''])
  expect(await remove(join(room.disk, 'other'))).toMatchObject({ status: 200 })
  // With its own file gone as well, and the user's deleted before, nothing in the second project
  // is called herald any more.
  expect(listDefaults()).toEqual([undefined, undefined, ''])
  expect(listWork()).toEqual(['herald: /lint the lint by $tidy, @herald', 'herald: /lint the lint by $tidy, @herald'])
})

test.each([
  ['deleted', 'DELETE', {}, ''],
  ['switched off', 'PATCH', { disabled: true }, ''],
  ['renamed', 'PATCH', { renameTo: 'crier' }, 'crier'],
])('the agent chosen for all projects may be that of some, and counts until the last one is %s', async (_case, method, body, last) => {
  // Both projects define scout and the user's configuration doesn't, so the default for all
  // projects rests on these two files alone.
  const paths = ['project', 'other']
  for (const path of paths) room.put(`${path}/.opencode/agents/scout.md`, 'Look.')
  await room.services.settings.change({ defaultAgent: 'scout' })
  const chosen = []
  for (const path of paths) {
    expect(await room.call(method, '/api/config/agents/scout', body, join(room.disk, path))).toMatchObject({ status: 200 })
    // The last entry of the list is the user's own default, noted after each of the two changes.
    chosen.push(listDefaults().at(-1))
  }
  // After the first change the other project still has a scout, so the default stays. After the
  // second it is emptied, or becomes "crier" where the agent was renamed.
  expect(chosen).toEqual(['scout', last])
})

test('new sessions no longer begin with a built-in agent where it is switched off', async () => {
  const { project, services } = room
  const projects = [project, join(room.disk, 'other')].map((path) => ({ id: path, path, defaultAgent: 'plan' }))
  await services.settings.change({ defaultAgent: 'plan', projects })
  // An entry that sets only the steps doesn't say whether the agent is on, so the built-in one
  // still counts until `disabled` is written.
  room.put('project/opencode.json', JSON.stringify({ agents: { plan: { steps: 5 } } }))
  const switchOff = (directory: string | null) => room.call('PATCH', '/api/config/agents/plan', { disabled: true }, directory)
  expect(await switchOff(project)).toMatchObject({ status: 200 })
  // The first project alone loses its default. For all projects "plan" is still there, as a
  // built-in agent needs no file.
  expect(listDefaults()).toEqual([undefined, 'plan', 'plan'])
  expect(await switchOff(null)).toMatchObject({ status: 200 })
  expect(listDefaults()).toEqual([undefined, undefined, ''])
})
