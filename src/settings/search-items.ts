import type { Translate } from '../i18n/translate'
import type { SettingsItem, SettingsPageSlug } from '../shell/settings-pages'

export type IndexedItem = SettingsItem & { page: SettingsPageSlug }
export type FoundItem = IndexedItem & { title: string; description: string | null; pageTitle: string }

const normalize = (text: string) => text.trim().toLocaleLowerCase()

type Search = {
  query: string
  items: readonly IndexedItem[]
  t: Translate
  getPageTitle: (page: SettingsPageSlug) => string
}

/** The settings whose texts, page or keywords hold every word of the query. */
export function searchSettingsItems({ query, items, t, getPageTitle }: Search): FoundItem[] {
  const words = normalize(query).split(/\s+/).filter(Boolean)
  if (words.length === 0) return []
  return items.flatMap((item) => {
    if (item.isOffered && !item.isOffered()) return []
    const title = t(item.titleKey)
    const description = item.descriptionKey ? t(item.descriptionKey) : null
    const pageTitle = getPageTitle(item.page)
    const text = normalize([title, description, pageTitle, item.keywords].filter(Boolean).join(' '))
    return words.every((word) => text.includes(word)) ? [{ ...item, title, description, pageTitle }] : []
  })
}
