import type { TranslationKey } from '../../i18n/translate'
import { isVSCodeWebView } from '../../runtime/platform'
import { useUIStore } from '../ui-store'

/** A command that is written with "/" and never reaches the agent as it stands. */
export type ComposerCommand = {
  name: string
  descriptionKey: TranslationKey
  /** Also offered before the first message. */
  worksInDraft?: true
  /** The command takes no words: choosing it is enough. */
  runsAtOnce?: true
  /** What it opens has no place on a phone or in the column of an editor. */
  needsRoom?: true
}

/** Of another room than the chat. It takes no words: with some behind it, the text goes to the agent. */
export type EnteredCommand = ComposerCommand & { runsAtOnce: true; run(sessionId: string): unknown }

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

export function hasRoomFor({ needsRoom }: ComposerCommand): boolean {
  return !needsRoom || (!useUIStore.getState().isMobile && !isVSCodeWebView())
}
