import type { PaletteCommand } from '../shell/palette-commands'
import { useUIStore } from '../shell/ui-store'
import { getPageTitle, loadSettingsItems, type OfferedPage, readOfferedPages } from './use-offered-pages'

/** The pages and rows of the settings, as the command palette finds them. */
export async function listPaletteSettings(): Promise<readonly PaletteCommand[]> {
  const pages = readOfferedPages()
  const items = await loadSettingsItems(pages)
  const iconOf = (page: string) => pages.find(({ slug }) => slug === page)?.icon ?? 'settings-3'
  const open = (page: string, itemId?: string) => useUIStore.getState().requestSettingsJump(page, itemId)
  const toPage = ({ slug, keywords }: OfferedPage): PaletteCommand => ({
    id: `settings:${slug}`,
    title: (t) => getPageTitle(slug, t),
    icon: iconOf(slug),
    keywords: () => keywords.join(' '),
    run: () => open(slug),
  })
  const rows = items.filter(({ isOffered }) => isOffered?.() ?? true).map(({ id, page, titleKey, descriptionKey, keywords }): PaletteCommand => ({
    id: `settings:${page}:${id}`,
    title: (t) => t(titleKey),
    icon: iconOf(page),
    detail: (t) => getPageTitle(page, t),
    keywords: (t) => [descriptionKey && t(descriptionKey), keywords].filter(Boolean).join(' '),
    run: () => open(page, id),
  }))
  return [...pages.map(toPage), ...rows]
}
