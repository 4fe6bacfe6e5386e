import type { AgentRecord } from '../runtime/opencode/records'
import type { ModelRecord, ProviderRecord } from './models/provider-records'

// For tests only: providers and agents in short form.

/** `models`: names, each with the thinking variants behind a colon, as in "large:low,high". */
export function testProvider(id: string, ...models: string[]): ProviderRecord {
  return { id, name: id, activation: 'enabled', package: '', models: models.map((text) => testModel(id, text)) }
}

function testModel(providerID: string, text: string): ModelRecord {
  const [id = '', variants = ''] = text.split(':')
  return {
    id,
    modelID: id,
    providerID,
    name: id,
    enabled: true,
    status: 'active',
    time: { released: 0 },
    cost: [],
    capabilities: { tools: true, input: ['text'], output: ['text'] },
    limit: { context: 1000, output: 100 },
    variants: variants
      .split(',')
      .filter(Boolean)
      .map((variant) => ({ id: variant })),
  }
}

export function testAgent(name: string, facts: Partial<AgentRecord> = {}): AgentRecord {
  return { name, mode: 'primary', hidden: false, permissions: [], request: { settings: {}, headers: {}, body: {} }, ...facts }
}
