import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { type Translate, translate } from '../i18n/translate'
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

type Named = Pick<SettingsItem, 'titleKey' | 'keywords'>

/** What answers further words that find a setting: its keywords, and what people call these in their language. */
export function readOtherWords(t: Translate): (named: Named) => string {
  const entries = t('settings.view.search.otherWords').split(', ')
  const known = entries.map((entry) => {
    const [words = '', meant = ''] = entry.split(': ')
    return { words, meant: meant.split(' ').map((word) => ` ${word}`) }
  })
  return ({ titleKey, keywords = '' }) => {
    const english = ` ${translate({}, titleKey)} ${keywords}`.toLowerCase()
    const own = known.filter(({ meant }) => meant.every((word) => english.includes(word)))
    return [keywords, ...own.map(({ words }) => words)].join(' ')
  }
}

/** The settings that have every word of the query in their texts or the name of their page, or another word that begins with it. */
export function searchSettingsItems(query: string, items: readonly IndexedItem[], t: Translate): FoundItem[] {
  const words = foldText(query).split(/\s+/).filter(Boolean)
  if (words.length === 0) return []
  const otherWordsOf = readOtherWords(t)
  return items.flatMap((item) => {
    const title = t(item.titleKey)
    const description = item.descriptionKey ? t(item.descriptionKey) : null
    const text = foldText([title, description, t(item.page.titleKey)].filter(Boolean).join(' '))
    // Only from their beginning: "ton" is in "buttons".
    const others = foldText(` ${otherWordsOf(item)}`)
    return words.every((word) => text.includes(word) || others.includes(` ${word}`)) ? [{ ...item, title, description }] : []
  })
}
