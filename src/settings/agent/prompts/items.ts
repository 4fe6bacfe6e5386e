import type { SettingsItem } from '../../../shell/settings-pages'
import { magicPromptSidebarGroups } from './prompt-pages'
import { selectMagicPrompt } from './prompts-store'

/** Each prompt is found by its name and its command. */
export const promptItems: readonly SettingsItem[] = magicPromptSidebarGroups.flatMap(({ pages }) => {
  return pages.map(({ id, titleKey, command }) => ({
    id: `magic-prompts.${id}.visible`, titleKey, keywords: `${command} magic prompt template text override`, prepare: () => selectMagicPrompt(id),
  }))
})
