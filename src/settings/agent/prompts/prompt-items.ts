import type { SettingsItem } from '../../../shell/settings-pages'
import { magicPromptPages } from './prompt-pages'
import { selectMagicPrompt } from './prompts-store'

/** Each prompt is found by its name and by what sends it. */
export const promptItems: readonly SettingsItem[] = magicPromptPages.map(({ id, titleKey, command }) => {
  return { id: `magic-prompts.${id}.visible`, titleKey, keywords: `${command ?? 'git'} magic prompt template text override`, prepare: () => selectMagicPrompt(id) }
})
