import { definedOnly } from '../../lib/defined-only'
import { isRecord } from '../../lib/is-record'
import { keepIfSame } from '../../sync/same-content'
import type { ModelRecord, ProviderRecord } from './provider-records'

/** What pickers and settings pages show of a model. Fields that nobody states are missing. */
export type ModelMetadata = {
  id: string
  providerId: string
  name?: string
  tool_call?: boolean
  reasoning?: boolean
  temperature?: boolean
  /** Takes files along with a prompt. */
  attachment?: boolean
  structured_output?: boolean
  modalities?: { input?: string[]; output?: string[] }
  /** US dollars for a million tokens. */
  cost?: { input?: number; output?: number; cache_read?: number; cache_write?: number }
  /** Tokens. */
  limit?: { context?: number; output?: number }
  knowledge?: string
  release_date?: string
  last_updated?: string
}

export function modelMetadataKey(providerId: string, modelId: string): string {
  return `${providerId}/${modelId}`
}

/** What OpenCode's own list says of a model. */
export function toModelMetadata(providerId: string, model: ModelRecord): ModelMetadata {
  const { capabilities, compatibility, limit } = model
  const price = model.cost.find((cost) => !cost.tier) ?? model.cost[0]
  return {
    id: model.id,
    providerId,
    name: model.name,
    tool_call: capabilities.tools,
    ...((model.variants.length > 0 || compatibility?.reasoningField !== undefined) && { reasoning: true }),
    ...(capabilities.input.includes('image') && { attachment: true }),
    modalities: { input: capabilities.input, output: capabilities.output },
    ...(price && {
      cost: { input: price.input, output: price.output, cache_read: price.cache.read, cache_write: price.cache.write },
    }),
    limit: { context: limit.context, output: limit.output },
  }
}

/**
 * Lays what OpenCode states over what the public catalogue knows: its prices and limits are those that apply. Answers the
 * same map when that brings nothing new.
 */
export function addListedModels(
  metadata: ReadonlyMap<string, ModelMetadata>,
  providers: readonly ProviderRecord[],
): ReadonlyMap<string, ModelMetadata> {
  const joined = new Map(metadata)
  let isChanged = false
  for (const provider of providers) {
    for (const model of provider.models) {
      const key = modelMetadataKey(provider.id, model.id)
      const known = metadata.get(key)
      const facts = keepIfSame(known, { ...known, ...toModelMetadata(provider.id, model) })
      if (facts === known) continue
      joined.set(key, facts)
      isChanged = true
    }
  }
  return isChanged ? joined : metadata
}

// ---- the public catalogue

/** Reads a catalogue document, an object of providers with their models. What has another form than expected is left out. */
export function parseModelCatalog(document: unknown): Map<string, ModelMetadata> {
  const found = new Map<string, ModelMetadata>()
  for (const [providerKey, provider] of entriesOf(document)) {
    if (!isRecord(provider)) continue
    const providerId = textOf(provider.id) || providerKey
    for (const [modelKey, model] of entriesOf(provider.models)) {
      if (!isRecord(model)) continue
      const modelId = modelKey || textOf(model.id)
      if (modelId) found.set(modelMetadataKey(providerId, modelId), parseModel(providerId, modelId, model))
    }
  }
  return found
}

function parseModel(providerId: string, modelId: string, model: Record<string, unknown>): ModelMetadata {
  const modalities = isRecord(model.modalities) ? model.modalities : undefined
  return definedOnly({
    id: textOf(model.id) || modelId,
    providerId,
    name: textOf(model.name),
    tool_call: flagOf(model.tool_call),
    reasoning: flagOf(model.reasoning),
    temperature: flagOf(model.temperature),
    attachment: flagOf(model.attachment),
    structured_output: flagOf(model.structured_output),
    modalities: modalities && definedOnly({ input: textsOf(modalities.input), output: textsOf(modalities.output) }),
    cost: isRecord(model.cost) ? model.cost : undefined,
    limit: isRecord(model.limit) ? model.limit : undefined,
    knowledge: textOf(model.knowledge),
    release_date: textOf(model.release_date),
    last_updated: textOf(model.last_updated),
  })
}

function entriesOf(value: unknown): [string, unknown][] {
  return isRecord(value) ? Object.entries(value) : []
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

function flagOf(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined
}

function textsOf(value: unknown): string[] | undefined {
  return Array.isArray(value) && value.every((text) => typeof text === 'string') ? value : undefined
}
