/*
 * Finds the Markdown files that a project keeps under .agents/loops, turns each into a task, and
 * gathers the whole text that an agent would be told when one runs. Listing reads the files anew
 * each time and keeps no state; a file that can't be used stays in the list with a fault. Reading
 * the text of a loop also asks OpenCode for its agents, commands and skills and hashes the result.
 * An approval holds that hash, so whatever goes into it decides when the user is asked again.
 */
import type { AgentInfo, CommandInfo, SkillInfo } from '@opencode/client'
import { createHash } from 'node:crypto'
import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isCronExpression, isTimezone } from '../../../src/contract/schedule-times'
import type { LoopText, TaskDraft } from '../../../src/contract/scheduled-tasks'
import { serverTexts } from '../../../src/contract/server-texts'
import { revealHiddenCharacters } from '../../../src/lib/hidden-characters'
import { readPromptNotation, trimLineBreaks } from '../../../src/lib/prompt/read-notation'
import { splitSlashInput } from '../../../src/lib/slash-input'
import { builtInCommands, readCommandMeanings } from '../../config/definitions/command-text'
import { parseDefinition } from '../../config/editing/definition-text'
import { readText } from '../../config/editing/text-file'
import { expandSnippetsOf } from '../../config/snippets/snippets'
import { isBelow, resolveLinks, writePath } from '../../files/paths'
import { HttpFailure } from '../../http/failure'
import { readOpenCodeData } from '../../opencode/ask-opencode'
import type { ProjectPlace } from '../../projects/project-of-folder'
import type { Services } from '../../services'
import { chooseAgent, describeAgent } from './choose-agent'
import { parseModelName } from './model-name'

// Tasks that come with a repository. Anybody who can push may have written them.

const idPrefix = 'loop:'
/**
 * Counted after sorting by name. A file beyond the hundredth is not found by its id either, since
 * requireLoopFile searches the same list.
 */
const mostFiles = 100
/** In bytes. All of them are read whenever somebody looks at the tasks, and a prompt has to be read by its user, too. */
const largestFile = 128 * 1024

export const isLoopTask = (taskId: string) => taskId.startsWith(idPrefix)

/**
 * The id is the prefix and the file name with its ending: tidy.md becomes "loop:tidy.md". Renaming
 * a file therefore makes it another task.
 */
export type LoopFile = {
  id: string
  path: string
  task: Omit<TaskDraft, 'id' | 'enabled'>
  /** Why it can't run. */
  fault?: string
}

export async function listLoopFiles(project: string): Promise<LoopFile[]> {
  const folder = join(project, '.agents', 'loops')
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  // A directory entry that is a symbolic link doesn't count as a file, so single linked files drop
  // out here. The folder itself is checked further down.
  const names = entries
    .flatMap((entry) => (entry.isFile() && /\.md$/i.test(entry.name) ? entry.name : []))
    .sort()
    .slice(0, mostFiles)
  // A link in the repository must not bring files of other places here.
  const [place, root] = await Promise.all([resolveLinks(folder), resolveLinks(project)])
  if (!isBelow(place, root)) return []
  return Promise.all(names.map((name) => readLoopFile(join(folder, name), name)))
}

export async function requireLoopFile(project: string, taskId: string): Promise<LoopFile> {
  const file = (await listLoopFiles(project)).find(({ id }) => id === taskId)
  if (!file) throw new HttpFailure(404, 'This file is gone.', { code: 'gone' })
  return file
}

/**
 * A failure to read or parse becomes a fault under the same id, so one bad file can't make the
 * whole list fail.
 */
async function readLoopFile(path: string, name: string): Promise<LoopFile> {
  const ownZone = Intl.DateTimeFormat().resolvedOptions().timeZone
  // `execution` is spread last, so a model from the file replaces the empty ids. An empty schedule
  // is shown as "-".
  const describe = (
    title: string,
    prompt: string,
    cron: string,
    timezone: string,
    execution: Partial<TaskDraft['execution']>,
  ): LoopFile => ({
    id: idPrefix + name,
    path,
    task: {
      name: revealHiddenCharacters(title).slice(0, 200),
      targetSessionId: '',
      schedule: { kind: 'cron', timezone, cron: cron || '-' },
      execution: { prompt, providerID: '', modelID: '', ...execution },
    },
  })
  const plainName = name.replace(/\.md$/i, '')
  try {
    if ((await stat(path)).size > largestFile) throw new Error(serverTexts['server.task.fileTooLarge'])
    const { fields, text } = parseDefinition(path, (await readText(path)) ?? '')
    const field = (key: string) => (typeof fields[key] === 'string' || typeof fields[key] === 'number' ? String(fields[key]).trim() : '')
    const [model, cron, timezone] = [parseModelName(field('model')), field('schedule'), field('timezone') || ownZone]
    // A variant field wins over the one in the model's name: "a/b#low" with variant "high" gives
    // "high". An unreadable model also ends up with the defaults here, and the fault noModel below
    // marks it.
    const execution = model ? { ...model, variant: field('variant') || model.variant } : { useDefaults: true as const }
    const file = describe(field('name') || plainName, text, cron, timezone, { ...execution, agent: field('agent') || undefined })
    // Only the first reason is told: a file with neither prompt nor schedule says noPrompt.
    const fault = !text.trim()
      ? 'noPrompt'
      : !isTimezone(timezone)
        ? 'noTimezone'
        : !isCronExpression(cron)
          ? 'noSchedule'
          : field('model') && !model
            ? 'noModel'
            : undefined
    return fault ? { ...file, fault: serverTexts[`server.task.${fault}`] } : file
  } catch (error) {
    return { ...describe(plainName, '', '', ownZone, { useDefaults: true }), fault: (error as Error).message }
  }
}

/** `isWhole`: there is no command in it whose text only OpenCode knows, or which can't be read. */
type CurrentLoopText = LoopText & { isWhole: boolean }

/** All that an agent would be told, as it is at this moment. */
export async function readLoopText(
  { openCode, settings }: Pick<Services, 'openCode' | 'settings'>,
  { id: projectId, path: project }: ProjectPlace,
  { path, task }: LoopFile,
): Promise<CurrentLoopText> {
  const { prompt } = task.execution
  // One failed request rejects the whole reading, so no hash is ever made from half of the parts.
  const [agents, commands, skills, text] = await Promise.all([
    readOpenCodeData<AgentInfo[]>(openCode, '/api/agent', project),
    readOpenCodeData<CommandInfo[]>(openCode, '/api/command', project),
    readOpenCodeData<SkillInfo[]>(openCode, '/api/skill', project),
    expandSnippetsOf(project, trimLineBreaks(prompt)),
  ])
  const notation = readPromptNotation(prompt, {
    agents: agents.filter(({ hidden }) => !hidden).map(({ id, mode }) => ({ name: id, mode })),
    skills: skills.map(({ name }) => name),
    isCommand: (name) => commands.some((command) => command.name === name),
    folder: project,
  })
  // A snippet may stand for a command.
  const slash = splitSlashInput(text)?.name
  const named = skills.filter(({ name }) => name === slash || notation.skills.includes(name))
  const command = commands.find(({ name }) => name === slash)?.name
  // An empty list: there is no command, or nothing was found for it. Null makes the text count as
  // not whole.
  const meanings = command === undefined ? [] : await readCommandMeanings(openCode, project, command)
  const called = [notation.agent, ...(meanings ?? []).map(({ agent }) => agent)].flatMap((name) => name ?? [])
  // An undefined name stands for the default agent, which describeAgent then looks up.
  const agentNames = new Set([chooseAgent(settings, projectId, task.execution, true), ...called])
  const workers = (await Promise.all([...agentNames].map((name) => describeAgent(openCode, project, name)))).flatMap((agent) => agent ?? [])
  const parts = [
    // The default agent may be named, too.
    ...workers.filter(({ name }, index) => workers.findIndex((agent) => agent.name === name) === index),
    ...(meanings ?? []).map(({ text: meaning, agent }) => ({ name: `/${command}${agent ? ` @${agent}` : ''}`, text: meaning })),
    ...named.map(({ name, content }) => ({ name: `/${name}`, text: content })),
  ]
  const isKnown = (name: string) => builtInCommands.has(name) || named.some((skill) => skill.name === name)
  // Without a command the text is whole. With one it needs a meaning, a built-in name or a skill
  // of that name; otherwise an approval lasts for one run.
  const isWhole = meanings !== null && (command === undefined || meanings.length > 0 || isKnown(command))
  // The task is hashed as well, so a new schedule or model needs a new approval just as a new
  // prompt does.
  const hash = createHash('sha256')
    .update(JSON.stringify([task, text, parts]))
    .digest('base64url')
  return { path: writePath(path), prompt: text, parts, hash, isWhole }
}

/**
 * The id only selects from the listed files and is never made into a path.
 */
export async function deleteLoopFile(project: string, taskId: string): Promise<void> {
  const { path } = await requireLoopFile(project, taskId)
  await rm(path, { force: true })
}
