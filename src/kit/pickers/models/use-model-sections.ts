/*
 * Supplies model lists with their data: the sections built from providers and the user's
 * preferences, and the row for the automatic model where it is available. Everything is read
 * through store hooks, so the lists follow changes in the stores.
 */
import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { SelectedModel } from '../../../config/directory-config'
import type { ProviderRecord } from '../../../config/models/provider-records'
import { useRoutingStore } from '../../../config/models/routing-store'
import { autoModel } from '../../../contract/auto-model'
import { useI18n } from '../../../i18n/i18n-provider'
import { useUIStore } from '../../../shell/ui-store'
import type { LeadingRow } from './model-list-rows'
import { buildModelSections, filterModelSections, type ModelSection } from './model-sections'

export function useModelSections(providers: readonly ProviderRecord[], query: string): readonly ModelSection[] {
  // The selector returns a new object on each call; the shallow comparison keeps the former one
  // while its four fields are unchanged, without which the memo below would be useless.
  const preferences = useUIStore(
    useShallow(({ favoriteModels, recentModels, hiddenModels, modelProviderOrder }) => {
      return { favoriteModels, recentModels, hiddenModels, modelProviderOrder }
    }),
  )
  // Split in two so that typing only filters again and does not rebuild the sections.
  const sections = useMemo(() => buildModelSections(providers, preferences), [providers, preferences])
  return useMemo(() => filterModelSections(sections, query), [sections, query])
}

/** The automatic model, at the top of a list where the server can choose one for each prompt. */
export function useAutoModelRows(onPick: (model: SelectedModel) => void): LeadingRow[] {
  const { t } = useI18n()
  if (!useAutoModelAvailable()) return []
  const model = { providerId: autoModel.providerID, modelId: autoModel.modelID }
  return [{ key: 'leading', icon: 'morvalen', label: t('chat.modelControls.autoModel'), model, onSelect: () => onPick(model) }]
}

/** Whether the server can choose a model for each prompt. */
export function useAutoModelAvailable(): boolean {
  // Read into a constant first: behind `&&` this hook would be skipped while `autoReady` is false.
  const isOffered = useUIStore((state) => state.routingFeatureAvailable)
  return useRoutingStore((state) => state.autoReady) && isOffered
}
