import type { ComponentType } from 'react'
import { create } from 'zustand'
import type { Translate } from '../i18n/translate'
import type { IconName } from '../ui/icons/icon-sprite'
import type { ShortcutActionId } from './shortcuts/actions'

// What the command palette offers beside the commands of the window itself. Features enter their commands here, from their
// `register.ts` or whenever what they offer changes.

export type PaletteCommand = {
  id: string
  /** What it is called, and found by. */
  title: (t: Translate) => string
  icon: IconName | ComponentType<{ className?: string }>
  /** Stands behind the title, and is searched, too. */
  detail?: (t: Translate) => string
  /** Further words that find it. */
  keywords?: (t: Translate) => string
  /** The action that does the same; its keys are shown. */
  shortcutId?: ShortcutActionId
  /** Needed less often: stands below the others. */
  isSecondary?: boolean
  /** Whether there is something that it can do now; always, if it doesn't say. */
  isOffered?: () => boolean
  run: () => unknown
}

type PaletteCommands = {
  /** By the name of the feature. */
  commands: Readonly<Record<string, readonly PaletteCommand[]>>
  /** Fetches the pages of the settings and the single settings, which show once somebody searches. */
  loadSettings: () => Promise<readonly PaletteCommand[]>
}

export const usePaletteCommands = create<PaletteCommands>()(() => ({ commands: {}, loadSettings: async () => [] }))

/** Takes the place of what the feature entered before. */
export function enterPaletteCommands(feature: string, commands: readonly PaletteCommand[]): void {
  usePaletteCommands.setState((state) => ({ commands: { ...state.commands, [feature]: commands } }))
}

export function enterPaletteSettings(load: () => Promise<readonly PaletteCommand[]>): void {
  usePaletteCommands.setState({ loadSettings: load })
}

/** For menus outside the page. Nothing happens while no feature has entered the command. */
export function runPaletteCommand(id: string): void {
  Object.values(usePaletteCommands.getState().commands)
    .flat()
    .find((command) => command.id === id)
    ?.run()
}
