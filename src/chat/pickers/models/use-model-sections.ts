/*
 * Turns the providers and the user's model preferences into the sections of the model list,
 * narrowed by a query, and tells whether automatic choice of a model is both offered and ready.
 */
import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { ProviderRecord } from '../../../config/models/provider-records'
import { useRoutingStore } from '../../../config/models/routing-store'
import { useUIStore } from '../../../shell/ui-store'
import { buildModelSections, filterModelSections, type ModelSection } from './model-sections'

export function useModelSections(providers: readonly ProviderRecord[], query: string): readonly ModelSection[] {
  // The selector makes a new object at each call. Compared field by field, it keeps its identity
  // until one of the four changes, and so do the sections built from it.
  const preferences = useUIStore(useShallow(({ favoriteModels, recentModels, hiddenModels, modelProviderOrder }) => {
    return { favoriteModels, recentModels, hiddenModels, modelProviderOrder }
  }))
  // Kept apart from the filter, so that typing a query doesn't build the sections anew.
  const sections = useMemo(() => buildModelSections(providers, preferences), [providers, preferences])
  return useMemo(() => filterModelSections(sections, query), [sections, query])
}

/** Whether the server can choose a model for each prompt. */
export function useAutoModelAvailable(): boolean {
  // Read on its own line, since a hook behind && would be skipped in some renders.
  const isOffered = useUIStore((state) => state.routingFeatureAvailable)
  return useRoutingStore((state) => state.autoReady) && isOffered
}
