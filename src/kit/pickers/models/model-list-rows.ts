import type { SelectedModel } from '../../../config/directory-config'
import { moveItem } from '../../../shell/move-item'
import { useUIStore } from '../../../shell/ui-store'
import type { IconName } from '../../../ui/icons/icon'
import { type ModelListEntry, modelKey, type ModelSection } from './model-sections'

/** A row at the top of the list that is no model of a provider: the automatic one, or something to do. */
export type LeadingRow = { key: string; label: string; icon: IconName; model?: SelectedModel; onSelect(): void }

export type ListRow =
  | ({ kind: 'leading' } & LeadingRow)
  | { kind: 'header'; key: string; section: ModelSection; isCollapsed: boolean }
  | { kind: 'model'; key: string; section: ModelSection; entry: ModelListEntry }

/** All sections as one list, of which only the rows in sight are drawn. */
export function flattenSections(sections: readonly ModelSection[], collapsedKeys: readonly string[]): ListRow[] {
  return sections.flatMap((section): ListRow[] => {
    const isCollapsed = collapsedKeys.includes(collapseKeyOf(section))
    const models = isCollapsed
      ? []
      : section.entries.map((entry) => ({ kind: 'model' as const, key: `${section.key} ${modelKey(entry)}`, section, entry }))
    return [{ kind: 'header', key: section.key, section, isCollapsed }, ...models]
  })
}

function collapseKeyOf(section: ModelSection): string {
  return section.kind === 'provider' ? section.provider.id : section.key
}

export function toggleSection(section: ModelSection): void {
  const { collapsedModelProviders: collapsed, setCollapsedModelProviders } = useUIStore.getState()
  const key = collapseKeyOf(section)
  setCollapsedModelProviders(collapsed.includes(key) ? collapsed.filter((other) => other !== key) : [...collapsed, key])
}

/** Rows of the same group can change places; null for those that stay. */
export function reorderGroupOf(row: ListRow): 'favorites' | 'providers' | null {
  if (row.kind === 'model') return row.section.kind === 'favorites' ? 'favorites' : null
  return row.kind === 'header' && row.section.kind === 'provider' ? 'providers' : null
}

/** Puts a favourite or a provider in the place of another. */
export function moveRow(rows: readonly ListRow[], moved: ListRow, target: ListRow): void {
  const { reorderFavoriteModel, modelProviderOrder, setModelProviderOrder } = useUIStore.getState()
  if (moved.kind === 'model' && target.kind === 'model') {
    const choiceOf = ({ providerId, modelId }: ModelListEntry) => ({ providerID: providerId, modelID: modelId })
    return reorderFavoriteModel(choiceOf(moved.entry), choiceOf(target.entry))
  }
  const headers = rows.filter((row) => reorderGroupOf(row) === 'providers')
  const ids = headers.flatMap((row) => (row.kind === 'header' ? [collapseKeyOf(row.section)] : []))
  // Providers of other folders keep their order.
  setModelProviderOrder([...new Set([...moveItem(ids, headers.indexOf(moved), headers.indexOf(target)), ...modelProviderOrder])])
}
