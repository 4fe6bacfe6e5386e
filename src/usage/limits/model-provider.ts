const others: Record<string, string> = { claude: 'anthropic', codex: 'openai' }

/** The provider of models, with its logo, whose use counts towards these limits. */
export function modelProviderOf(limitProviderId: string): string {
  return others[limitProviderId] ?? limitProviderId
}
