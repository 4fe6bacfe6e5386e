/*
 * Registers the usage page with the settings, loading its module when load is called.
 */
import type { SettingsPage } from '../../shell/settings-pages'

export const limitsSettings: SettingsPage = {
  load: () => import('./limits-page').then((module) => module.LimitsPage),
  // The ids are the same strings that LimitsPage puts on its card and display switch; change them
  // together.
  loadItems: async () => [
    {
      id: 'usage.limits',
      titleKey: 'settings.page.usage.title',
      descriptionKey: 'settings.page.usage.description',
      keywords:
        'quota billing tokens usage rate limit reset plan credits balance subscription claude codex copilot kimi openrouter deepseek api key work status',
    },
    { id: 'usage.display', titleKey: 'settings.usage.display.label', keywords: 'used left remaining rest percent' },
  ],
}
