/*
 * Offers the way to connecting a provider as one settings entry.
 */
import type { SettingsItem } from '../../../shell/settings-pages'
import { useUIStore } from '../../../shell/ui-store'

export const providerItems: readonly SettingsItem[] = [
  {
    id: 'providers.connect',
    titleKey: 'settings.providers.grid.connect',
    descriptionKey: 'settings.providers.grid.connectHint',
    keywords:
      'api key token login log in sign in account subscription llm models anthropic claude openai gpt google gemini openrouter ollama local custom',
    // ProvidersPage reads this flag when it mounts or on a store change, then clears it.
    prepare: () => useUIStore.getState().setSettingsProvidersConnectRequested(true),
  },
]
