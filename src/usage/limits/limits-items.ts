/*
 * Describes the settings item for usage limits by its id, the keys of its texts and its keywords.
 */
import type { SettingsItem } from '../../shell/settings-pages'

export const limitItems: readonly SettingsItem[] = [
  {
    id: 'usage.limits', titleKey: 'settings.page.usage.title', descriptionKey: 'settings.page.usage.description',
    keywords: 'quota billing tokens usage rate limit reset plan credits balance subscription claude codex copilot kimi openrouter deepseek api key',
  },
]
