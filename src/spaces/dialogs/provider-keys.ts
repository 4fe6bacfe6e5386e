import type { GrantRequest } from '../../contract/spaces'
import { useConfigStore } from '../../config/config-store'

/** Providers that are reached with a key: the variable in which agents look for it, and the domain that they ask. */
const known: Record<string, { variable: string; domain: string }> = {
  anthropic: { variable: 'ANTHROPIC_API_KEY', domain: 'api.anthropic.com' },
  openai: { variable: 'OPENAI_API_KEY', domain: 'api.openai.com' },
  google: { variable: 'GOOGLE_GENERATIVE_AI_API_KEY', domain: 'generativelanguage.googleapis.com' },
  openrouter: { variable: 'OPENROUTER_API_KEY', domain: 'openrouter.ai' },
  mistral: { variable: 'MISTRAL_API_KEY', domain: 'api.mistral.ai' },
  groq: { variable: 'GROQ_API_KEY', domain: 'api.groq.com' },
  deepseek: { variable: 'DEEPSEEK_API_KEY', domain: 'api.deepseek.com' },
  xai: { variable: 'XAI_API_KEY', domain: 'api.x.ai' },
}

export type KeyProvider = { id: string; name: string; variable: string; domain: string }

/** The providers that OpenCode knows here. */
export function useKeyProviders(): KeyProvider[] {
  const providers = useConfigStore((state) => state.providers)
  return providers.flatMap(({ id, name }) => (known[id] ? [{ id, name: name || id, ...known[id] }] : []))
}

/** Where a space gets a key from. */
export type KeyChoice = { source: 'none' | 'env' | 'typed'; value: string }
export const noKey: KeyChoice = { source: 'none', value: '' }
export const keyOfServer: KeyChoice = { source: 'env', value: '' }

export const isKeyComplete = ({ source, value }: KeyChoice) => source !== 'typed' || value.trim() !== ''

export function toGrantRequest({ id, variable }: KeyProvider, { source, value }: KeyChoice): GrantRequest {
  const from = source === 'typed' ? { kind: 'typed' as const, value: value.trim() } : { kind: 'env' as const, name: variable }
  return { provider: id, kind: 'model', variable, source: from }
}
