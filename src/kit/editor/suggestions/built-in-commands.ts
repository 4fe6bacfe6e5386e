import { type ComposerCommand, listEnteredCommands } from '../../../shell/chat/composer-commands'

/** What it does: commands of other rooms say it themselves, those of the chat only once they are listed (command-suggestions.ts). */
type OwnCommand = Omit<ComposerCommand, 'descriptionKey'> & {
  descriptionKey?: ComposerCommand['descriptionKey']
  /** OpenCode's own; the others are Morvalen's. */
  isBuiltIn?: true
  /** It stands for a prompt, and gives way to a command that OpenCode has under this name. */
  isPrompt?: true
}

/** In the order of the list. */
const chatCommands: readonly OwnCommand[] = [
  { name: 'init', isBuiltIn: true },
  { name: 'undo', isBuiltIn: true, runsAtOnce: true },
  { name: 'redo', isBuiltIn: true, runsAtOnce: true },
  { name: 'timeline', isBuiltIn: true, runsAtOnce: true },
  { name: 'compact', isBuiltIn: true, runsAtOnce: true },
  { name: 'btw' },
  { name: 'fork' },
  { name: 'summary', isPrompt: true },
  { name: 'workspace-review', worksInDraft: true, isPrompt: true },
  { name: 'plan-feature', worksInDraft: true, isPrompt: true },
  { name: 'catch-up', worksInDraft: true, isPrompt: true },
  { name: 'debug', worksInDraft: true, isPrompt: true },
  { name: 'weigh', worksInDraft: true, isPrompt: true },
  { name: 'explore', worksInDraft: true, isPrompt: true },
  { name: 'craft-goal', worksInDraft: true, isPrompt: true },
  { name: 'schedule-task', worksInDraft: true, isPrompt: true },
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
