import {
  type CommandRecord,
  isBuiltInCommand,
  selectCommandsForDirectory,
  useCommandsStore,
} from '../../../config/catalogues/commands-store'
import { selectSkillsForDirectory, useSkillsStore } from '../../../config/catalogues/skills-store'
import type { Translate } from '../../../i18n/translate'
import { isCoveredCommandName } from '../../../kit/editor/suggestions/built-in-commands'
import { draftName, keepDraft } from '../kit/editing/drafts'
import { nameItemCopy, nameNewItem } from '../kit/item-names'

keepDraft(useCommandsStore, 'commandDraft')

export function listCommandNames(directory: string | null): string[] {
  return selectCommandsForDirectory(useCommandsStore.getState(), directory).map(({ name }) => name)
}

/** Why a command can't have this name. */
export function findNameProblem(name: string, directory: string | null, t: Translate): string | null {
  if (isCoveredCommandName(name)) return t('settings.commands.page.nameCovered', { name })
  return listCommandNames(directory).includes(name) ? t('settings.item.nameTaken', { name: `/${name}` }) : null
}

/** Each skill is a command, too. Those have a page of their own, unless a file defines a command of that name: it runs in place of the skill. */
export function useListedCommands(directory: string | null): readonly CommandRecord[] {
  const commands = useCommandsStore((state) => selectCommandsForDirectory(state, directory))
  const skills = useSkillsStore((state) => selectSkillsForDirectory(state, directory))
  return commands.filter(({ name, scope }) => scope !== undefined || !skills.some((skill) => skill.name === name))
}

/** Others come from OpenCode itself, a plugin or an MCP server. */
export function canChangeCommand(command: CommandRecord): boolean {
  return isBuiltInCommand(command) || command.scope !== undefined
}

/** Goes on with the one that is begun, if there is one. */
export function beginCommand(directory: string | null): void {
  const { commandDraft, setCommandDraft, setSelectedCommand } = useCommandsStore.getState()
  if (!commandDraft) setCommandDraft({ name: nameNewItem('new-command', listCommandNames(directory)), scope: 'user' })
  setSelectedCommand(draftName)
}

export function copyCommand(command: CommandRecord, directory: string | null): void {
  const { description, template, agent, model, subagent, scope = 'user', path } = command
  const { setCommandDraft, setSelectedCommand } = useCommandsStore.getState()
  setCommandDraft({
    name: nameItemCopy(command.name, listCommandNames(directory)),
    scope,
    projectPath: directory ?? undefined,
    description,
    template,
    agent,
    model,
    subagent,
    copyOf: path ? { name: command.name, directory } : undefined,
  })
  setSelectedCommand(draftName)
}
