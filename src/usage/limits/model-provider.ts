// Some plans are sold under another name than the models that count towards them.

const limitProviders: Record<string, string> = { anthropic: 'claude', 'claude-code': 'claude', openai: 'codex', chatgpt: 'codex' }
const modelProviders: Record<string, string> = { claude: 'anthropic', codex: 'openai' }

/** The provider of models, with its logo, whose use counts towards these limits. */
export function modelProviderOf(limitProviderId: string): string {
  return modelProviders[limitProviderId] ?? limitProviderId
}

export function limitProviderOf(modelProviderId: string): string {
  return limitProviders[modelProviderId] ?? modelProviderId
}
