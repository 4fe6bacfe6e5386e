import { type ComposerCommand, listEnteredCommands } from '../../../shell/chat/composer-commands'

type OwnCommand = ComposerCommand & {
  /** OpenCode's own; the others are Morvalen's. */
  isBuiltIn?: true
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
  { name: 'summary', descriptionKey: 'chat.commandAutocomplete.command.summaryDescription' },
  { name: 'workspace-review', descriptionKey: 'chat.commandAutocomplete.command.workspaceReviewDescription', worksInDraft: true },
  { name: 'plan-feature', descriptionKey: 'chat.commandAutocomplete.command.featurePlanDescription', worksInDraft: true },
  { name: 'catch-up', descriptionKey: 'chat.commandAutocomplete.command.catchUpDescription', worksInDraft: true },
  { name: 'debug', descriptionKey: 'chat.commandAutocomplete.command.debugDescription', worksInDraft: true },
  { name: 'weigh', descriptionKey: 'chat.commandAutocomplete.command.weighDescription', worksInDraft: true },
  { name: 'explore', descriptionKey: 'chat.commandAutocomplete.command.exploreDescription', worksInDraft: true },
]

/** The commands that the composer answers itself. */
export function listOwnCommands(): OwnCommand[] {
  return [...chatCommands, ...listEnteredCommands()]
}
