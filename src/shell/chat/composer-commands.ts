import type { Words } from '../../i18n/words'
import { isVSCodeWebView } from '../../runtime/platform'
import { useUIStore } from '../ui-store'

/** A command that is written with "/" and never reaches the agent as it stands. */
export type ComposerCommand = {
  name: string
  descriptionKey: Words
  /** Also offered before the first message. */
  worksInDraft?: true
  /** The command takes no words: choosing it is enough. */
  runsAtOnce?: true
  /** What it opens has no place on a phone or in the column of an editor. */
  needsRoom?: true
}

/** Of another room than the chat. */
export type EnteredCommand = ComposerCommand & {
  /** Left out: with words behind it, the text goes to the agent. */
  takesWords?: true
  /** A command of OpenCode with this name comes first. */
  yields?: true
  /** `sessionId` is null before the first message, with `worksInDraft`. False, sooner or later: it came to nothing, and the user gets the words back. */
  run(place: { sessionId: string | null; directory: string }, argument: string): unknown
}

const entered = new Map<string, EnteredCommand>()

/** Answers how to take it out again. */
export function enterComposerCommand(command: EnteredCommand): () => void {
  entered.set(command.name, command)
  return () => void (entered.get(command.name) === command && entered.delete(command.name))
}

export function listEnteredCommands(): EnteredCommand[] {
  return [...entered.values()]
}

export function findEnteredCommand(name: string): EnteredCommand | undefined {
  const command = entered.get(name)
  return command && hasRoomFor(command) ? command : undefined
}

export function hasRoomFor({ needsRoom }: Pick<ComposerCommand, 'needsRoom'>): boolean {
  return !needsRoom || (!useUIStore.getState().isMobile && !isVSCodeWebView())
}
