import { useCommandsStore } from '../../../config/catalogues/commands-store'
import { catalogueKey } from '../../../config/directory-loads'
import { splitSlashInput } from '../../../lib/slash-input'
import { opencodeClient } from '../../../runtime/opencode/client'
import { type EnteredCommand, findEnteredCommand } from '../../../shell/chat/composer-commands'
import type { InputMode } from '../../sending/send-types'
import type { ComposerTarget } from '../composer-types'

// The commands that the composer carries out itself. All others are OpenCode's.

const actions = ['undo', 'redo', 'timeline', 'compact', 'fork'] as const

/** Each stands for a prompt that shows and instructions that don't. */
const magicPrompts = {
  explore: 'session.explore',
  summary: 'session.summary',
  'workspace-review': 'session.review',
  'plan-feature': 'session.plan',
  'craft-goal': 'session.craftGoal',
  'schedule-task': 'session.scheduleTask',
  'catch-up': 'session.catchup',
  debug: 'session.debug',
  weigh: 'session.weigh',
} as const

export type ActionCommand = { kind: 'action'; name: (typeof actions)[number]; argument: string }
/** A command that another room has entered. */
export type EnteredAction = { kind: 'action'; name: string; argument: string; entered: EnteredCommand }
export type PromptCommand = { kind: 'prompt'; name: keyof typeof magicPrompts; argument: string }
export type ComposerCommand = ActionCommand | EnteredAction | PromptCommand | { kind: 'side-question'; argument: string }

/** Null for a text that goes out as it is. `directory`: where the session works, whose own commands come before these prompts. */
export function parseComposerCommand(text: string, inputMode: InputMode, hasSession: boolean, directory?: string): ComposerCommand | null {
  const slash = inputMode === 'normal' ? splitSlashInput(text.trimStart()) : null
  if (!slash) return null
  const { name } = slash
  const argument = slash.argument.trim()
  if (Object.hasOwn(magicPrompts, name)) {
    if (useCommandsStore.getState().getCommandByName(name, directory)) return null
    return hasSession || name !== 'summary' ? { kind: 'prompt', name: name as PromptCommand['name'], argument } : null
  }
  if (name === 'btw') return hasSession ? { kind: 'side-question', argument } : null
  const entered = findEnteredCommand(name)
  if (entered && (!argument || entered.takesWords)) return { kind: 'action', name, argument, entered }
  const action = actions.find((known) => known === name)
  // "/undo the renaming" is a wish to the agent: the action would throw the words away.
  return action && (action === 'fork' || !argument) ? { kind: 'action', name: action, argument } : null
}

export function isOpenCodeCommand(text: string, { directory }: ComposerTarget): boolean {
  const slash = splitSlashInput(text)
  return slash !== null && useCommandsStore.getState().getCommandByName(slash.name, directory) !== undefined
}

/** Another room's command gives way to OpenCode's of the same name, and nobody knows yet whether there is one. */
export function mayBecomeOpenCodes(
  { text, inputMode }: { text: string; inputMode: InputMode },
  { directory, sessionId }: ComposerTarget,
): boolean {
  const command = parseComposerCommand(text, inputMode, sessionId !== null)
  const yields = command !== null && 'entered' in command && command.entered.yields
  return Boolean(yields) && !(catalogueKey(directory.trim() || null) in useCommandsStore.getState().commandsByDirectory)
}

/** A folder's own command comes before a prompt of the same name, also where nobody knew of it when the message was written. */
export async function unlessOwnCommand(prompt: PromptCommand | null, directory: string): Promise<PromptCommand | null> {
  const commands = prompt ? await opencodeClient.listCommands(directory || null) : []
  return commands.some(({ name }) => name === prompt?.name) ? null : prompt
}

export async function renderPromptCommand(
  name: PromptCommand['name'],
  argument: string,
): Promise<{ visible: string; instructions: string }> {
  const id = magicPrompts[name]
  const { renderMagicPrompt } = await import('../../../config/magic-prompts')
  const [visible, instructions] = await Promise.all([
    renderMagicPrompt(`${id}.visible`, { argument }),
    renderMagicPrompt(`${id}.instructions`, { argument }),
  ])
  // Most templates have no place for the user's words.
  return { visible: visible.includes(argument) ? visible.trim() : `${visible.trim()}\n\n${argument}`, instructions }
}
