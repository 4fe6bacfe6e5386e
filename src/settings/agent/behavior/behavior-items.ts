/*
 * Describes the two cards of the behavior page; each id is the same as the settingsItem of its
 * card there, so both have to change together.
 */
import type { SettingsItem } from '../../../shell/settings-pages'

export const behaviorItems: readonly SettingsItem[] = [
  {
    id: 'behavior.system-prompt',
    titleKey: 'settings.behavior.page.section.systemPrompt',
    descriptionKey: 'settings.page.behavior.description',
    keywords: 'agents.md system prompt global rules memory custom instructions',
  },
  {
    id: 'behavior.response-style',
    titleKey: 'settings.behavior.page.section.responseStyle',
    keywords: 'response output tone concise short verbose explain language',
  },
]
