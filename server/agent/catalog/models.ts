/*
 * Builds the catalog of providers and models for a location from the built-in tables and the
 * configuration. Provider definitions are merged across the documents first, then policies switch
 * providers off, and only models of the remaining providers are listed. The default is chosen
 * last, from the models that are still enabled. Nothing is cached here, so each call reads the
 * configuration anew.
 */
import type { ModelInfo, ModelRef, ProviderInfo } from '@opencode/client'
import { definedOnly } from '../../../src/lib/defined-only'
import { layOver } from '../../../src/lib/value-patch'
import type { AgentLocation } from '../kernel'
import { readConfigDocuments, type ConfigDocument } from './config-documents'
import { connectableProviders, demonstrationModels, demonstrationProvider } from './demonstration-models'
import { parseModelReference } from './model-reference'

/**
 * `default` is null only when no model is enabled. `defaultVariant` appears only when the
 * configured model itself was chosen.
 */
export type ModelCatalog = { providers: ProviderInfo[]; models: ModelInfo[]; default: ModelInfo | null; defaultVariant?: string }

type ProviderDefinition = NonNullable<ConfigDocument['providers']>[string]
type ModelDefinition = NonNullable<ProviderDefinition['models']>[string]

/** `connected` holds the integrations with an account. Providers that need one appear with it. */
export async function readModels(location: AgentLocation, connected: ReadonlySet<string>): Promise<ModelCatalog> {
  const documents = await readConfigDocuments(location)
  const configured = new Map<string, ProviderDefinition>()
  for (const [id, definition] of documents.flatMap((document) => Object.entries(document.providers ?? {}))) {
    // The documents are taken in order, so a later definition of a provider is laid over the
    // earlier ones.
    configured.set(id, layOver(configured.get(id) ?? {}, definition) as ProviderDefinition)
  }

  const known = [demonstrationProvider, ...connectableProviders.filter((provider) => connected.has(provider.id))]
  const unknown = [...configured.keys()].filter((id) => !known.some((provider) => provider.id === id))
  // Policies come after the definitions, so a denied provider stays in the list as "disabled",
  // whatever was configured for it.
  const providers = [...known, ...unknown.map(customProvider)]
    .map((provider) => withDefinition(provider, configured.get(provider.id)))
    .map((provider) => (isDenied(provider.id, documents) ? { ...provider, activation: 'disabled' as const } : provider))

  const usable = new Set(providers.filter((provider) => provider.activation !== 'disabled').map((provider) => provider.id))
  const custom = [...configured].flatMap(([providerID, { models = {} }]) =>
    Object.entries(models).map(([id, definition]) => describeModel(providerID, id, definition)),
  )
  // A configured model replaces the built-in one with the same provider and id entirely; it
  // inherits no price or limit. The newest come first, and configured models, released at 0,
  // follow the built-in ones.
  const models = [...demonstrationModels.filter((model) => !custom.some((other) => isSameModel(other, model))), ...custom]
    .filter((model) => usable.has(model.providerID))
    .sort((one, other) => other.time.released - one.time.released)

  // The last document that names a model decides. If its text cannot be read as a reference, the
  // built-in default applies.
  const wanted = parseModelReference(documents.findLast((document) => document.model)?.model)
  const enabled = models.filter((model) => model.enabled)
  const ownDefault = { providerID: demonstrationProvider.id, id: 'steady' }
  const choice = enabled.find((model) => wanted && isSameModel(model, wanted)) ?? enabled.find((model) => isSameModel(model, ownDefault))
  // With "demonstration/thorough#max" the variant is "max". If that model is disabled, "steady"
  // steps in and the variant is dropped, since it belonged to the other model.
  const variant = wanted && choice && isSameModel(choice, wanted) ? wanted.variant : undefined
  return { providers, models, default: choice ?? enabled[0] ?? null, ...(variant ? { defaultVariant: variant } : {}) }
}

export function isSameModel(one: Pick<ModelRef, 'providerID' | 'id'>, other: Pick<ModelRef, 'providerID' | 'id'>): boolean {
  return one.providerID === other.providerID && one.id === other.id
}

function customProvider(id: string): ProviderInfo {
  return { id, integrationID: id, name: id, activation: 'auto', package: '' }
}

function withDefinition(provider: ProviderInfo, definition: ProviderDefinition | undefined): ProviderInfo {
  // Only the fields below are taken over, and an empty name or package keeps the provider's own.
  if (!definition) return provider
  const { name, settings, headers, body } = definition
  return {
    ...provider,
    ...(name ? { name } : {}),
    ...(definition.package ? { package: definition.package } : {}),
    ...(settings ? { settings } : {}),
    ...(headers ? { headers } : {}),
    ...(body ? { body } : {}),
  }
}

/** The last policy that names the provider decides. */
export function isDenied(id: string, documents: ConfigDocument[]): boolean {
  // Within a document the experimental policies come first, so the plain ones override them.
  const policies = documents.flatMap((document) => [...(document.experimental?.policies ?? []), ...(document.policies ?? [])])
  // "*" names every provider. Deny "*" followed by another effect for "demonstration" leaves that
  // one usable; in the reverse order it is denied too. Without a matching policy nothing is
  // denied.
  return policies.findLast((policy) => policy.resource === id || policy.resource === '*')?.effect === 'deny'
}

function describeModel(providerID: string, id: string, definition: ModelDefinition): ModelInfo {
  const { modelID, family, name, capabilities, variants, cost, disabled, limit } = definition
  // Gaps are filled so that a definition may be empty: the id serves as name, the price list is
  // empty, and the limits are 128,000 tokens of context and 16,000 of output.
  return {
    id,
    modelID: modelID ?? id,
    providerID,
    ...(family ? { family } : {}),
    name: name ?? id,
    capabilities: capabilities ?? { tools: true, input: ['text'], output: ['text'] },
    variants: (variants ?? []).map((variant) => ({ ...definedOnly(variant), id: variant.id })),
    time: { released: 0 },
    cost: (cost ?? []).map(({ tier, input, output, cache }) => ({
      ...(tier ? { tier } : {}),
      input,
      output,
      cache: { read: cache?.read ?? 0, write: cache?.write ?? 0 },
    })),
    status: 'active',
    enabled: !disabled,
    limit: { context: limit?.context ?? 128_000, ...(limit?.input ? { input: limit.input } : {}), output: limit?.output ?? 16_000 },
  }
}
