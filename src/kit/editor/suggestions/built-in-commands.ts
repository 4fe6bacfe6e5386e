import { type ComposerCommand, listEnteredCommands } from '../../../shell/chat/composer-commands'

type OwnCommand = ComposerCommand & {
  /** OpenCode's own; the others are Morvalen's. */
  isBuiltIn?: true
  /** It stands for a prompt, and gives way to a command that OpenCode has under this name. */
  isPrompt?: true
}

/** In the order of the list. */
const chatCommands: readonly OwnCommand[] = [
  { name: 'init', descriptionKey: 'chat.commandAutocomplete.command.initDescription', isBuiltIn: true },
  { name: 'undo', descriptionKey: 'chat.commandAutocomplete.command.undoDescription', isBuiltIn: true, runsAtOnce: true },
  { name: 'redo', descriptionKey: 'chat.commandAutocomplete.command.redoDescription', isBuiltIn: true, runsAtOnce: true },
  { name: 'timeline', descriptionKey: 'chat.commandAutocomplete.command.timelineDescription', isBuiltIn: true, runsAtOnce: true },
  { name: 'compact', descriptionKey: 'chat.commandAutocomplete.command.compactDescription', isBuiltIn: true, runsAtOnce: true },
  { name: 'btw', descriptionKey: 'chat.commandAutocomplete.command.btwDescription' },
  { name: 'fork', descriptionKey: 'chat.commandAutocomplete.command.forkDescription' },
  { name: 'summary', descriptionKey: 'chat.commandAutocomplete.command.summaryDescription', isPrompt: true },
  {
    name: 'workspace-review',
    descriptionKey: 'chat.commandAutocomplete.command.workspaceReviewDescription',
    worksInDraft: true,
    isPrompt: true,
  },
  { name: 'plan-feature', descriptionKey: 'chat.commandAutocomplete.command.featurePlanDescription', worksInDraft: true, isPrompt: true },
  { name: 'catch-up', descriptionKey: 'chat.commandAutocomplete.command.catchUpDescription', worksInDraft: true, isPrompt: true },
  { name: 'debug', descriptionKey: 'chat.commandAutocomplete.command.debugDescription', worksInDraft: true, isPrompt: true },
  { name: 'weigh', descriptionKey: 'chat.commandAutocomplete.command.weighDescription', worksInDraft: true, isPrompt: true },
  { name: 'explore', descriptionKey: 'chat.commandAutocomplete.command.exploreDescription', worksInDraft: true, isPrompt: true },
  { name: 'craft-goal', descriptionKey: 'chat.commandAutocomplete.command.craftGoalDescription', worksInDraft: true, isPrompt: true },
  { name: 'schedule-task', descriptionKey: 'chat.commandAutocomplete.command.scheduleTaskDescription', worksInDraft: true, isPrompt: true },
]

/** The commands that the composer answers itself. */
export function listOwnCommands(): OwnCommand[] {
  return [...chatCommands, ...listEnteredCommands()]
}

/** Whatever else has this name never runs: the composer has an action of its own for it. */
export function isCoveredCommandName(name: string): boolean {
  const isAction = ({ isPrompt, ...command }: OwnCommand) =>
    !isPrompt && command.name !== 'init' && !('yields' in command && command.yields)
  return listOwnCommands().some((command) => command.name === name && isAction(command))
}
