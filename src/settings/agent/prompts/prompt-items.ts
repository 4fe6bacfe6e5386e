/*
 * Makes the prompts, and the action that resets them all, into items for the settings. Choosing a
 * prompt's item selects it in the prompts store.
 */
import type { SettingsItem } from '../../../shell/settings-pages'
import { magicPromptPages } from './prompt-pages'
import { selectMagicPrompt } from './prompts-store'

/** Each prompt is found by its name and what sends it. */
export const promptItems: readonly SettingsItem[] = [
  ...magicPromptPages.map(({ id, group, titleKey, command }): SettingsItem => {
    return {
      id: `magic-prompts.${id}.visible`,
      titleKey,
      keywords: `${command ?? group} magic prompt template text override`,
      prepare: () => selectMagicPrompt(id),
    }
  }),
  {
    id: 'magic-prompts.reset-overrides',
    titleKey: 'settings.magicPrompts.page.actions.resetAllOverrides',
    keywords: 'default original texts undo',
  },
]
