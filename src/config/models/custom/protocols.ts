// The languages that services of one's own speak, each with the package that OpenCode talks to them with.

export const protocols = ['openai-compatible', 'openai', 'anthropic'] as const
export type Protocol = (typeof protocols)[number]

const packages: Record<Protocol, string> = {
  'openai-compatible': '@ai-sdk/openai-compatible',
  openai: '@ai-sdk/openai',
  anthropic: '@ai-sdk/anthropic',
}

/** How OpenCode marks packages of this kind. Not every version does. */
const prefix = 'aisdk:'

/** `listed`: the packages of the providers that this OpenCode has. They show how it writes them. */
export function packageOf(protocol: Protocol, listed: readonly string[] = []): string {
  const isBare = listed.some((name) => Object.values(packages).includes(name))
  return isBare ? packages[protocol] : `${prefix}${packages[protocol]}`
}

export function protocolOfPackage(name: unknown): Protocol | undefined {
  if (typeof name !== 'string') return undefined
  const bare = name.startsWith(prefix) ? name.slice(prefix.length) : name
  return protocols.find((protocol) => packages[protocol] === bare)
}

/** Tokens to think with. */
const budgets: Record<string, number> = { minimal: 1_024, low: 4_000, medium: 10_000, high: 16_000, max: 31_999 }

/** What a thinking variant that nobody has described asks of the model. */
export function defaultVariantSettings(protocol: Protocol, variantId: string): Record<string, unknown> {
  if (protocol !== 'anthropic') return { reasoningEffort: variantId }
  return { thinking: { type: 'enabled', budgetTokens: budgets[variantId] ?? budgets.high } }
}

/** What a model may take and give. */
export const modalities = ['text', 'image', 'audio', 'video', 'pdf'] as const
