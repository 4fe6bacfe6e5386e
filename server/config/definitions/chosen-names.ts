import type { ConfigScope } from '../../../src/contract/config'
import type { QueueItem } from '../../../src/contract/message-queue'
import { type ProjectsChange, projectIdForPath } from '../../../src/contract/projects'
import type { TaskExecution } from '../../../src/contract/scheduled-tasks'
import { type DraftStarter, readSetting } from '../../../src/contract/settings'
import { spaceIdOfDirectory } from '../../../src/contract/space-folders'
import { normalizePath } from '../../../src/lib/paths'
import { classifyAtMentions, findPrefixMentions } from '../../../src/lib/prompt/mentions'
import { splitSlashInput } from '../../../src/lib/slash-input'
import { changeProjects, readProjects } from '../../projects/known-projects'
import { openOwnSetups } from '../../projects/own-setups'
import { changeSharedConfig, readSharedConfig } from '../../projects/shared-config'
import { findProjectPlace } from '../../projects/project-of-folder'
import type { Services } from '../../services'
import { type ConfigPlace, findTarget } from '../places'
import { listSkillFiles } from '../skills/skill-files'
import { agentKind, builtInAgents, commandKind, findDefinitions, findSwitchOff } from './definitions'

// Users choose agents, commands and skills by name: for new sessions, kinds of prompts, scheduled tasks, and to have them at hand.

type IsDefined = (places: readonly ConfigPlace[], name: string) => Promise<boolean>

const isAgent: IsDefined = async (places, name) => {
  const definitions = await findDefinitions(agentKind, places, name)
  return (definitions.length > 0 || builtInAgents.has(name)) && !findSwitchOff(definitions)
}
const isCommandOrSkill: IsDefined = async (places, name) => {
  return (
    (await findDefinitions(commandKind, places, name)).length > 0 || (await listSkillFiles(places)).some((skill) => skill.name === name)
  )
}

/** `newName` missing: it was deleted or switched off. */
type Change = { isDefined: IsDefined; name: string; newName?: string }

/** Another project may have its own of that name. Null: what there is for all projects. */
async function isConcerned({ isDefined, name, newName }: Change, ...directories: (string | null)[]): Promise<boolean> {
  const targets = await Promise.all(directories.map(findTarget))
  const isThere = async (wanted: string) => (await Promise.all(targets.map(({ places }) => isDefined(places, wanted)))).includes(true)
  try {
    return !(await isThere(name)) && (newName === undefined || (await isThere(newName)))
  } catch {
    // Nobody can tell while a file there is damaged.
    return false
  }
}

async function changeProjectDefaults({ settings }: Services, change: Change): Promise<void> {
  const changes: ProjectsChange[] = []
  for (const { path, defaultAgent } of readProjects(settings)) {
    if (defaultAgent !== change.name || !(await isConcerned(change, path))) continue
    const edit = change.newName === undefined ? { set: {}, unset: ['defaultAgent'] } : { set: { defaultAgent: change.newName }, unset: [] }
    changes.push({ type: 'edit', id: projectIdForPath(normalizePath(path)), ...edit })
  }
  if (changes.length > 0) await changeProjects(settings, changes)
}

/** What the user chose for all projects may be that of one of them. */
function isConcernedForAll({ settings }: Services, change: Change, scope: ConfigScope): Promise<boolean> {
  const projects = scope === 'project' ? readProjects(settings).map(({ path }) => path) : []
  return isConcerned(change, null, ...projects)
}

async function changeOwnChoices(services: Services, change: Change, scope: ConfigScope): Promise<void> {
  const { settings, routing } = services
  const { name, newName } = change
  const isMeant = () => isConcernedForAll(services, change, scope)
  const isDefault = readSetting(settings.read(), 'defaultAgent') === name
  if (isDefault && (await isMeant())) await settings.change({ defaultAgent: newName ?? '' })
  if (newName === undefined) return
  await routing.renameAgent(name, newName, isMeant)
  const rename = (favorite: string) => (favorite === name ? newName : favorite)
  const listFavorites = () => readSetting(settings.read(), 'favoriteAgents') ?? []
  if (listFavorites().includes(name) && (await isMeant())) await settings.change({ favoriteAgents: listFavorites().map(rename) })
}

/** Of what is sent later: its words, and the agent and the skills that were chosen with them. */
type Renaming = { words(text: string): string; agent(name: string): string; skill(name: string): string }

function isNamedIn(text: string, chosen: string | undefined, { words, agent }: Renaming): boolean {
  return words(text) !== text || (chosen !== undefined && agent(chosen) !== chosen)
}

type IsMeantIn = (directory: string | null) => Promise<boolean>

/** Changes what is sent later, each time for the folders in which OpenCode knows the new name. */
function followIn(services: Services, change: Change, renaming: Renaming): () => Promise<void> {
  const answers = new Map<string | null, Promise<boolean>>()
  const isMeantIn: IsMeantIn = async (directory) => {
    // Asked only once: until OpenCode knows this name, there may be yet another one.
    const answer = answers.get(directory) ?? isConcerned(change, directory)
    answers.set(directory, answer)
    return (await answer) && !(directory !== null && services.folders.isOutdated(directory))
  }
  return async () => {
    await changeTasks(services, isMeantIn, renaming)
    await changeQueues(services, isMeantIn, renaming)
  }
}

async function changeTasks(services: Services, isMeantIn: IsMeantIn, renaming: Renaming): Promise<void> {
  const { words, agent } = renaming
  const rename = (work: TaskExecution) => ({ ...work, prompt: words(work.prompt), agent: work.agent && agent(work.agent) })
  const tasks = await services.tasks()
  for (const task of tasks.list()) {
    const { draft, projectId } = task
    if (!draft || !isNamedIn(draft.execution.prompt, draft.execution.agent, renaming)) continue
    if (!(await isMeantIn(findProjectPlace(services, projectId)?.path ?? null))) continue
    await tasks.change(task, (held) => (held.draft ? { ...held, draft: { ...held.draft, execution: rename(held.draft.execution) } } : held))
    services.notices.publish('morvalen:scheduled-tasks-changed', { projectId })
  }
}

async function changeQueues({ queues }: Services, isMeantIn: IsMeantIn, renaming: Renaming): Promise<void> {
  const { words, agent, skill } = renaming
  const rename = (item: QueueItem): QueueItem => ({
    ...item,
    content: words(item.content),
    text: words(item.text),
    sendConfig: { ...item.sendConfig, agent: item.sendConfig.agent && agent(item.sendConfig.agent) },
    agentMention: item.agentMention && agent(item.agentMention),
    skills: item.skills?.map(skill),
  })
  for (const sessionId of queues.sessionIds()) {
    const { directory, items } = queues.queueOf(sessionId)
    if (!items.some(({ text, sendConfig }) => isNamedIn(text, sendConfig.agent, renaming))) continue
    // An isolated space has a configuration of its own.
    if (spaceIdOfDirectory(directory) || !(await isMeantIn(directory))) continue
    await queues.change(sessionId, (queue) => ({ ...queue, items: queue.items.map(rename) }))
  }
}

type Mention = { start: number; end: number }

/** The first character of a mention says what it names. */
function renameMentions(text: string, mentions: readonly Mention[], newName: string): string {
  return mentions.reduceRight((changed, { start, end }) => changed.slice(0, start + 1) + newName + changed.slice(end), text)
}

/** To be called when the agent has its new name. What is sent later takes it over by the answered function. */
export async function renameChosenAgent(
  services: Services,
  name: string,
  newName: string,
  scope: ConfigScope,
): Promise<() => Promise<void>> {
  const change = { isDefined: isAgent, name, newName }
  await changeProjectDefaults(services, change)
  await changeOwnChoices(services, change, scope)
  const named = { knownAgentNames: new Set([name]), confirmedMentions: new Set<string>() }
  const words = (text: string) => {
    const calls = classifyAtMentions(text, named).filter(({ kind }) => kind === 'agent')
    return renameMentions(text, calls, newName)
  }
  return followIn(services, change, { words, agent: (held) => (held === name ? newName : held), skill: (held) => held })
}

/** For an agent that was deleted from `scope`, or switched off there. A task that names it doesn't run: another one may have wider rights. */
export async function forgetChosenAgent(services: Services, name: string, scope: ConfigScope): Promise<void> {
  const change = { isDefined: isAgent, name }
  await changeProjectDefaults(services, change)
  await changeOwnChoices(services, change, scope)
}

type CalledKind = DraftStarter['type']

async function renameStarters(services: Services, kind: CalledKind, change: Required<Change>, scope: ConfigScope): Promise<void> {
  const { settings, notices } = services
  const { name, newName } = change
  const listStarters = () => readSetting(settings.read(), 'draftStarters') ?? []
  const isNamed = (starter: DraftStarter) => starter.type === kind && starter.name === name
  const rename = (starters: readonly DraftStarter[]) =>
    starters.map((starter) => (isNamed(starter) ? { ...starter, name: newName } : starter))
  if (listStarters().some(isNamed) && (await isConcernedForAll(services, change, scope))) {
    await settings.change({ draftStarters: rename(listStarters()) })
  }
  const setups = await openOwnSetups(services)
  for (const project of readProjects(settings).map(({ path }) => normalizePath(path))) {
    const listOwn = () => setups.value[project]?.draftStarters ?? []
    // What the user alone has renamed is still called so by those who share the repository.
    const shared = scope === 'project' ? (await readSharedConfig(project)).draftStarters : []
    if (![...listOwn(), ...shared].some(isNamed) || !(await isConcerned(change, project))) continue
    if (listOwn().some(isNamed)) {
      await setups.change((all) => ({ ...all, [project]: { ...all[project]!, draftStarters: rename(listOwn()) } }))
    }
    if (shared.some(isNamed)) await changeSharedConfig(project, { draftStarters: rename(shared) })
    notices.publish('morvalen:project-setup-changed', {})
  }
}

/** The same for a command, or for a skill, which is called the same way and by "$" besides. */
export async function renameChosenCommand(
  services: Services,
  kind: CalledKind,
  name: string,
  newName: string,
  scope: ConfigScope,
): Promise<() => Promise<void>> {
  const change = { isDefined: isCommandOrSkill, name, newName }
  await renameStarters(services, kind, change, scope)
  const words = (text: string) => {
    const slash = splitSlashInput(text)?.name === name ? [{ start: 0, end: name.length + 1 }] : []
    const calls = kind === 'skill' ? findPrefixMentions(text, '$', new Set([name])) : []
    return renameMentions(text, [...slash, ...calls], newName)
  }
  return followIn(services, change, { words, agent: (held) => held, skill: (held) => (held === name ? newName : held) })
}
