import type { SkillCatalogItem } from '../../../contract/config'

// Skills are installed and deleted together only when they come from one source.

/** A skill that has been installed or deleted since isn't selected any more. */
export function catalogSelectionKey({ sourceId, skillDir, installed }: SkillCatalogItem): string {
  return [sourceId, installed.isInstalled, skillDir].join(':')
}

export type ItemSelection = {
  items: readonly SkillCatalogItem[]
  /** What "select all" means. */
  all: readonly SkillCatalogItem[]
  /** The source whose items can be selected now. */
  activeSourceId: string | null
  isSelected(item: SkillCatalogItem): boolean
  canSelect(item: SkillCatalogItem): boolean
}

const isSelectable = ({ installable, installed }: SkillCatalogItem) => installable || installed.isInstalled

/** `shownSourceId`: the source that is shown alone; null during a search. Only what is visible counts as selected. */
export function readSelection(
  keys: ReadonlySet<string>,
  visible: readonly SkillCatalogItem[],
  shownSourceId: string | null,
): ItemSelection {
  const selectable = visible.filter(isSelectable)
  const items = selectable.filter((item) => keys.has(catalogSelectionKey(item)))
  const selected = new Set(items)
  const activeSourceId = items[0]?.sourceId ?? shownSourceId ?? selectable[0]?.sourceId ?? null
  return {
    items,
    all: selectable.filter(({ sourceId }) => sourceId === activeSourceId),
    activeSourceId,
    isSelected: (item) => selected.has(item),
    canSelect: (item) => isSelectable(item) && (items.length === 0 || item.sourceId === activeSourceId),
  }
}

/** The keys after a click on the box of an item. */
export function toggleItem({ items, canSelect, isSelected }: ItemSelection, item: SkillCatalogItem): ReadonlySet<string> {
  const others = items.filter((other) => other !== item)
  return new Set([...others, ...(!isSelected(item) && canSelect(item) ? [item] : [])].map(catalogSelectionKey))
}
