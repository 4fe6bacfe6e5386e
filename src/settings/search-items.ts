import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { Translate } from '../i18n/translate'
import { foldText } from '../lib/fold-text'
import { type SettingsItem, useSettingsPages } from '../shell/settings-pages'
import { useUIStore } from '../shell/ui-store'
import type { SettingsPageEntry } from './page-registry'

type IndexedItem = SettingsItem & { page: SettingsPageEntry }
export type FoundItem = IndexedItem & { title: string; description: string | null }

/** Every row of these pages. */
export async function loadSettingsItems(offered: readonly SettingsPageEntry[]): Promise<readonly IndexedItem[]> {
  const pages = useSettingsPages.getState()
  const read = async (page: SettingsPageEntry) => {
    // One page whose file can't be had keeps nobody from finding the others.
    const items = await pages[page.slug]?.loadItems().catch(() => [])
    return (items ?? []).map((item): IndexedItem => ({ ...item, page }))
  }
  return (await Promise.all(offered.map(read))).flat()
}

/** The rows are fetched once somebody searches. Those that their page leaves out come and go with the switch that they depend on. */
export function useSettingsItems(offered: readonly SettingsPageEntry[], isWanted: boolean): readonly IndexedItem[] | null {
  const [index, setIndex] = useState<{ of: readonly SettingsPageEntry[]; items: readonly IndexedItem[] } | null>(null)
  useEffect(() => {
    if (!isWanted || index?.of === offered) return undefined
    let isCurrent = true
    void loadSettingsItems(offered).then((items) => isCurrent && setIndex({ of: offered, items }))
    return () => {
      isCurrent = false
    }
  }, [offered, isWanted, index])
  return useUIStore(useShallow(() => index?.items.filter(({ isOffered }) => isOffered?.() ?? true) ?? null))
}

/** The settings whose texts, page or keywords hold every word of the query. */
export function searchSettingsItems(query: string, items: readonly IndexedItem[], t: Translate): FoundItem[] {
  const words = foldText(query).split(/\s+/).filter(Boolean)
  if (words.length === 0) return []
  return items.flatMap((item) => {
    const title = t(item.titleKey)
    const description = item.descriptionKey ? t(item.descriptionKey) : null
    const text = foldText([title, description, t(item.page.titleKey), item.keywords].filter(Boolean).join(' '))
    return words.every((word) => text.includes(word)) ? [{ ...item, title, description }] : []
  })
}
