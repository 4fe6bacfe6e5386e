/*
 * Keeps the choices that users made by name in step with the definitions behind them. Two entry
 * points, one for a rename and one for an agent that is gone, go through settings, projects,
 * routing, starters, tasks and queues as far as each applies. A choice is changed only where it
 * holds the old name and `isConcerned` finds that this name no longer means anything in the folder
 * in question. That is read from the configuration as it stands, so the definitions must have been
 * changed before either entry point is called.
 */
import type { ConfigScope } from '../../../src/contract/config'
import type { QueueItem } from '../../../src/contract/message-queue'
import { type ProjectsChange, projectIdForPath } from '../../../src/contract/projects'
import type { TaskExecution } from '../../../src/contract/scheduled-tasks'
import { type DraftStarter, readSetting } from '../../../src/contract/settings'
import { spaceIdOfDirectory } from '../../../src/contract/space-folders'
import { normalizePath } from '../../../src/lib/paths'
import { changeProjects, readProjects } from '../../projects/known-projects'
import { openOwnSetups } from '../../projects/own-setups'
import { changeSharedConfig, readSharedConfig } from '../../projects/shared-config'
import { findProjectPlace } from '../../projects/project-of-folder'
import type { Services } from '../../services'
import { type ConfigPlace, findTarget } from '../places'
import { listSkillFiles } from '../skills/skill-files'
import { agentKind, builtInAgents, commandKind, findDefinitions, findSwitchOff } from './definitions'
import { renameIn, type Renaming } from './rename-in-message'

// Users choose agents, commands and skills by name: for new sessions, kinds of prompts, scheduled tasks, and to have them at hand.

/** `newName` missing: it was deleted or switched off. */
type Change = Omit<Renaming, 'newName'> & Partial<Renaming>

/**
 * Commands and skills are looked up together, as both are called by the same kind of name. An
 * agent needs a definition or must be built in, and must not be switched off: "plan" counts
 * without any file, but not once the deciding definition has `disabled: true`.
 */
async function isDefined(places: readonly ConfigPlace[], kind: Change['kind'], name: string): Promise<boolean> {
  const definitions = await findDefinitions(kind === 'agent' ? agentKind : commandKind, places, name)
  if (kind === 'agent') return (definitions.length > 0 || builtInAgents.has(name)) && !findSwitchOff(definitions)
  return definitions.length > 0 || (await listSkillFiles(places)).some((skill) => skill.name === name)
}

/** Another project may have its own of that name. Null: what there is for all projects. */
async function isConcerned({ kind, name, newName }: Change, ...directories: (string | null)[]): Promise<boolean> {
  const targets = await Promise.all(directories.map(findTarget))
  // One folder that has the name is enough for all that were asked about.
  const isThere = async (wanted: string) => (await Promise.all(targets.map(({ places }) => isDefined(places, kind, wanted)))).includes(true)
  try {
    // The old name must be gone from every folder, and the new one must be found in at least one.
    // Without the second half, a rename within one project would also rewrite choices in another
    // that never had such a definition. A deletion has no new name, so the first half decides.
    return !(await isThere(name)) && (newName === undefined || (await isThere(newName)))
  } catch {
    // Nobody can tell while a file there is damaged.
    return false
  }
}

async function changeProjectDefaults({ settings }: Services, change: Change): Promise<void> {
  const changes: ProjectsChange[] = []
  for (const { path, defaultAgent } of readProjects(settings)) {
    // The names are compared first, so files are read only for projects whose default is affected.
    if (defaultAgent !== change.name || !(await isConcerned(change, path))) continue
    const edit = change.newName === undefined ? { set: {}, unset: ['defaultAgent'] } : { set: { defaultAgent: change.newName }, unset: [] }
    // Edits are gathered and handed over in one call. Without a new name the field is unset, so
    // that the project has no default of its own.
    changes.push({ type: 'edit', id: projectIdForPath(normalizePath(path)), ...edit })
  }
  if (changes.length > 0) await changeProjects(settings, changes)
}

/** What the user chose for all projects may be that of one of them. */
function isConcernedForAll({ settings }: Services, change: Change, scope: ConfigScope): Promise<boolean> {
  // A definition from a project may have been chosen for all, so after a change there every known
  // project is asked, too. With the scope "user" only the configuration for all projects counts,
  // even if some project has its own agent of that name.
  const projects = scope === 'project' ? readProjects(settings).map(({ path }) => path) : []
  return isConcerned(change, null, ...projects)
}

async function changeOwnChoices(services: Services, change: Change, scope: ConfigScope): Promise<void> {
  const { settings, routing } = services
  const { name, newName } = change
  // A function, so that the definitions are looked up only once the old name is found among the
  // choices.
  const isMeant = () => isConcernedForAll(services, change, scope)
  const isDefault = readSetting(settings.read(), 'defaultAgent') === name
  // An empty string says that there is no default. A deletion ends after this step: favorites and
  // routing keep the name.
  if (isDefault && (await isMeant())) await settings.change({ defaultAgent: newName ?? '' })
  if (newName === undefined) return
  await routing.renameAgent(name, newName, isMeant)
  const rename = (favorite: string) => (favorite === name ? newName : favorite)
  const listFavorites = () => readSetting(settings.read(), 'favoriteAgents') ?? []
  // The list is read again after the wait, so that favorites which changed meanwhile aren't
  // overwritten with an older list.
  if (listFavorites().includes(name) && (await isMeant())) await settings.change({ favoriteAgents: listFavorites().map(rename) })
}

/**
 * Tries the rename and compares, so this test can't disagree with what the rename then does.
 */
function isNamedIn(text: string, agent: string | undefined, renaming: Renaming): boolean {
  const renamed = renameIn({ text, agent }, renaming)
  return renamed.text !== text || renamed.agent !== agent
}

async function changeTasks(services: Services, renaming: Renaming): Promise<void> {
  const rename = (work: TaskExecution) => {
    const { text, agent } = renameIn({ text: work.prompt, agent: work.agent }, renaming)
    return { ...work, prompt: text, agent }
  }
  const tasks = await services.tasks()
  for (const task of tasks.list()) {
    const { draft, projectId } = task
    if (!draft || !isNamedIn(draft.execution.prompt, draft.execution.agent, renaming)) continue
    // A task whose project isn't known is judged by what there is for all projects.
    if (!(await isConcerned(renaming, findProjectPlace(services, projectId)?.path ?? null))) continue
    // The rename is applied to the task as it is held at that moment, not to the copy from the
    // list; by then its draft may have changed or be gone.
    await tasks.change(task, (held) => (held.draft ? { ...held, draft: { ...held.draft, execution: rename(held.draft.execution) } } : held))
    services.notices.publish('morvalen:scheduled-tasks-changed', { projectId })
  }
}

async function changeQueues({ queues }: Services, renaming: Renaming): Promise<void> {
  // `renameIn` works on `text`, so `content` needs a second pass of its own, and the agent is
  // taken out of `sendConfig` and put back.
  const rename = ({ content, sendConfig, ...item }: QueueItem): QueueItem => {
    const { agent, ...renamed } = renameIn({ ...item, agent: sendConfig.agent }, renaming)
    return { ...renamed, content: renameIn({ text: content }, renaming).text, sendConfig: { ...sendConfig, agent } }
  }
  for (const sessionId of queues.sessionIds()) {
    const { directory, items } = queues.queueOf(sessionId)
    if (!items.some(({ text, sendConfig }) => isNamedIn(text, sendConfig.agent, renaming))) continue
    // An isolated space has a configuration of its own.
    if (spaceIdOfDirectory(directory) || !(await isConcerned(renaming, directory))) continue
    // Renames the items that the queue has by then, including those added during the checks.
    await queues.change(sessionId, (queue) => ({ ...queue, items: queue.items.map(rename) }))
  }
}

/** For an agent that was deleted from `scope`, or switched off there. A task that names it doesn't run: another one may have wider rights. */
export async function forgetChosenAgent(services: Services, name: string, scope: ConfigScope): Promise<void> {
  // Without `newName` it is enough that the agent is gone: defaults are cleared and nothing takes
  // their place.
  await changeProjectDefaults(services, { kind: 'agent', name })
  await changeOwnChoices(services, { kind: 'agent', name }, scope)
}

async function renameStarters(services: Services, renaming: Renaming, scope: ConfigScope): Promise<void> {
  const { settings, notices } = services
  const { kind, name, newName } = renaming
  const listStarters = () => readSetting(settings.read(), 'draftStarters') ?? []
  // A command and a skill may have the same name in the list, and only the renamed kind may
  // change.
  const isNamed = (starter: DraftStarter) => starter.type === kind && starter.name === name
  const rename = (starters: readonly DraftStarter[]) =>
    starters.map((starter) => (isNamed(starter) ? { ...starter, name: newName } : starter))
  if (listStarters().some(isNamed) && (await isConcernedForAll(services, renaming, scope))) {
    await settings.change({ draftStarters: rename(listStarters()) })
  }
  const setups = await openOwnSetups(services)
  // Own setups are kept by normalized path, so the paths from the settings must be normalized
  // before the lookup.
  for (const project of readProjects(settings).map(({ path }) => normalizePath(path))) {
    const listOwn = () => setups.value[project]?.draftStarters ?? []
    // What the user alone has renamed is still called so by those who share the repository.
    const shared = scope === 'project' ? (await readSharedConfig(project)).draftStarters : []
    if (![...listOwn(), ...shared].some(isNamed) || !(await isConcerned(renaming, project))) continue
    if (listOwn().some(isNamed)) {
      // `listOwn()` has just found a starter here, so the project has an entry. Its other fields
      // are carried over.
      await setups.change((all) => ({ ...all, [project]: { ...all[project]!, draftStarters: rename(listOwn()) } }))
    }
    if (shared.some(isNamed)) await changeSharedConfig(project, { draftStarters: rename(shared) })
    notices.publish('morvalen:project-setup-changed', {})
  }
}

/** To be called when the agent, command or skill has its new name. */
export async function renameChosen(services: Services, renaming: Renaming, scope: ConfigScope): Promise<void> {
  // Agents are chosen as defaults and favorites, commands and skills as starters. Tasks and queued
  // messages can name all three, so those steps run for each kind.
  if (renaming.kind === 'agent') {
    await changeProjectDefaults(services, renaming)
    await changeOwnChoices(services, renaming, scope)
  } else await renameStarters(services, renaming, scope)
  await changeTasks(services, renaming)
  await changeQueues(services, renaming)
}
