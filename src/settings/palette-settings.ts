import { translateNow } from '../i18n/translate-now'
import type { PaletteCommand } from '../shell/palette-commands'
import { useUIStore } from '../shell/ui-store'
import { readOfferedPages } from './offered-pages'
import type { SettingsPageEntry } from './page-registry'
import { loadSettingsItems, readOtherWords } from './search-items'

/** Their rows bear the names of what they belong to, such as "Write a commit message": whoever looks for that would change its prompt. */
const namedAfterActions = ['shortcuts', 'magic-prompts']

/** The pages and rows of the settings, as the command palette finds them. */
export async function listPaletteSettings(): Promise<readonly PaletteCommand[]> {
  const pages = readOfferedPages()
  const items = await loadSettingsItems(pages)
  const otherWordsOf = readOtherWords(translateNow)
  const open = (page: SettingsPageEntry, itemId?: string) => useUIStore.getState().requestSettingsJump(page.slug, itemId)
  const toPage = (page: SettingsPageEntry): PaletteCommand => ({
    id: `settings:${page.slug}`,
    title: (t) => t(page.titleKey),
    icon: page.icon,
    keywords: () => otherWordsOf({ titleKey: page.titleKey, keywords: page.keywords.join(' ') }),
    run: () => open(page),
  })
  const offered = items.filter(({ page, isOffered }) => !namedAfterActions.includes(page.slug) && (isOffered?.() ?? true))
  const rows = offered.map(({ id, page, titleKey, descriptionKey, keywords }): PaletteCommand => ({
    id: `settings:${page.slug}:${id}`,
    title: (t) => t(titleKey),
    icon: page.icon,
    detail: (t) => t(page.titleKey),
    keywords: (t) => [descriptionKey && t(descriptionKey), otherWordsOf({ titleKey, keywords })].filter(Boolean).join(' '),
    run: () => open(page, id),
  }))
  return [...pages.map(toPage), ...rows]
}
