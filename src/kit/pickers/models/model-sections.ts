/*
 * Builds the sections that a model list shows from the provider records and the user's
 * preferences, and narrows them to a query. Stored choices are first resolved against the
 * providers at hand, then hidden models, repeated ones and empty sections fall away. Filtering
 * works on the finished sections and makes new ones, so the same sections can serve one query
 * after another. Nothing here reads a store.
 */
import { formatModelLabel } from '../../../config/models/model-labels'
import { findModel, type ModelRecord, type ProviderRecord } from '../../../config/models/provider-records'
import type { ModelChoice } from '../../../shell/ui-state/ui-choices'

// What every model picker lists: favourites, recent models, and then each provider's.

export type ModelListEntry = { provider: ProviderRecord; model: ModelRecord; providerId: string; modelId: string; label: string }

/**
 * The key is unique among the sections; "provider:" keeps a provider whose id is "recent" apart
 * from the recent models.
 */
export type ModelSection = { key: string; entries: ModelListEntry[] } & (
  | { kind: 'favorites' | 'recent' }
  | { kind: 'provider'; provider: ProviderRecord }
)

/**
 * Stored choices write providerID and modelID, while list entries write providerId and modelId, so
 * one can't be passed for the other.
 */
export type ModelPreferences = {
  favoriteModels: readonly ModelChoice[]
  recentModels: readonly ModelChoice[]
  hiddenModels: readonly ModelChoice[]
  /** Providers that it doesn't name come behind, in their own order. */
  modelProviderOrder: readonly string[]
}

/**
 * Has the same form as the strings in the set of hidden models below.
 */
export function modelKey({ providerId, modelId }: { providerId: string; modelId: string }): string {
  return `${providerId}/${modelId}`
}

export function buildModelSections(providers: readonly ProviderRecord[], preferences: ModelPreferences): ModelSection[] {
  const { favoriteModels, recentModels, hiddenModels, modelProviderOrder: order } = preferences
  const hidden = new Set(hiddenModels.map(({ providerID, modelID }) => `${providerID}/${modelID}`))
  // Gives a list of one or none for flatMap. As all sections go through here, a hidden model is
  // also missing from the favourites and the recent ones.
  const entriesOf = (provider: ProviderRecord, model: ModelRecord | undefined): ModelListEntry[] => {
    if (!model || hidden.has(`${provider.id}/${model.id}`)) return []
    return [{ provider, model, providerId: provider.id, modelId: model.id, label: formatModelLabel(model) }]
  }
  // A choice whose provider or model is no longer there is skipped without an error, and stays in
  // the preferences.
  const resolve = ({ providerID, modelID }: ModelChoice) => {
    const provider = providers.find(({ id }) => id === providerID)
    return provider ? entriesOf(provider, findModel(provider.models, modelID)) : []
  }
  const favorites = favoriteModels.flatMap(resolve)
  // Comparing the objects is enough, as both lists take their models from the same records. A
  // provider's own section still repeats its favourites and recent models.
  const recent = recentModels.flatMap(resolve).filter(({ model }) => !favorites.some((favorite) => favorite.model === model))
  // Providers not in the order share the last place, and the sort keeps equal ones as they came:
  // with the order [b], the providers a, b, c get 1, 0, 1 and are listed as b, a, c.
  const placeOf = ({ id }: ProviderRecord) => (order.includes(id) ? order.indexOf(id) : order.length)
  const sections: ModelSection[] = [
    { key: 'favorites', kind: 'favorites', entries: favorites },
    { key: 'recent', kind: 'recent', entries: recent },
    ...[...providers]
      .sort((one, other) => placeOf(one) - placeOf(other))
      .map((provider) => {
        return {
          key: `provider:${provider.id}`,
          kind: 'provider' as const,
          provider,
          entries: provider.models.flatMap((model) => entriesOf(provider, model)),
        }
      }),
  ]
  return sections.filter(({ entries }) => entries.length > 0)
}

/** Nobody remembers whether a name has a hyphen or a space. */
const plain = (text: string) => text.toLowerCase().replace(/[\s_-]+/g, '')

/** Whether every word of the query is in one of the texts. */
export function matchesModelQuery(texts: readonly string[], query: string): boolean {
  // Each text loses its own blanks before they are joined by one, so no word can match across two
  // texts. "Big Model-2" becomes "bigmodel2", which both "big-model" and "model 2" find.
  const all = texts.map(plain).join(' ')
  return query.split(/\s+/).every((word) => all.includes(plain(word)))
}

/**
 * A blank query gives back the very same array.
 */
export function filterModelSections(sections: readonly ModelSection[], query: string): readonly ModelSection[] {
  if (!query.trim()) return sections
  // The provider's name and id count too, so typing them lists all its models.
  const fits = ({ label, modelId, provider }: ModelListEntry) => matchesModelQuery([label, modelId, provider.name, provider.id], query)
  return sections.map((section) => ({ ...section, entries: section.entries.filter(fits) })).filter(({ entries }) => entries.length > 0)
}
