import { useEffect, useMemo, useState } from 'react'
import { useEnterprisePolicyStore } from '../config/enterprise-policy-store'
import { useI18n } from '../i18n/i18n-provider'
import type { Translate, TranslationKey } from '../i18n/translate'
import { type SettingsPageSlug, useSettingsPages } from '../shell/settings-pages'
import { useUIStore } from '../shell/ui-store'
import { buildSettingsRuntimeContext, findSettingsPage, isSettingsPageAvailable, settingsPageRegistry, type SettingsPageEntry } from './page-registry'
import type { IndexedItem } from './search-items'

export type OfferedPage = SettingsPageEntry & { slug: SettingsPageSlug }

/** The pages that are built and make sense here, in the order of the navigation. */
export function useOfferedPages(isMobile: boolean, visiblePageSlugs?: readonly SettingsPageSlug[]): readonly OfferedPage[] {
  const pages = useSettingsPages()
  const routingAvailable = useUIStore((state) => state.routingFeatureAvailable)
  const policy = useEnterprisePolicyStore((state) => state.policy)
  return useMemo(() => {
    const context = buildSettingsRuntimeContext({
      isMobile, routingAvailable, enterpriseMode: policy !== null, keshBlockedByEnterprise: policy?.keshBlocked ?? false,
    })
    return settingsPageRegistry.filter((entry): entry is OfferedPage => {
      const { slug } = entry
      return slug !== 'home' && pages[slug] !== undefined && (visiblePageSlugs?.includes(slug) ?? true) && isSettingsPageAvailable(entry, context)
    })
  }, [pages, isMobile, routingAvailable, policy, visiblePageSlugs])
}

const titleKeys: { [Slug in SettingsPageSlug]?: TranslationKey } = {
  general: 'settings.page.general.title',
  appearance: 'settings.page.appearance.title',
  chat: 'settings.page.chat.title',
  notifications: 'settings.page.notifications.title',
  sessions: 'settings.page.sessions.title',
  shortcuts: 'settings.page.shortcuts.title',
  about: 'settings.page.about.title',
  projects: 'settings.page.projects.title',
  providers: 'settings.page.providers.title',
  routing: 'settings.page.routing.title',
  'web-search': 'settings.page.webSearch.title',
  behavior: 'settings.page.behavior.title',
  mcp: 'settings.page.mcp.title',
  plugins: 'settings.page.plugins.title',
  'magic-prompts': 'settings.magicPrompts.sidebar.title',
  'skills.catalog': 'settings.page.skillsCatalog.title',
}

export function getPageTitle(slug: SettingsPageSlug, t: Translate): string {
  const key = titleKeys[slug]
  return key ? t(key) : (findSettingsPage(slug)?.title ?? slug)
}

/** Every row of the offered pages. Their tables are fetched once somebody searches. */
export function useSettingsItems(offered: readonly OfferedPage[], isWanted: boolean): readonly IndexedItem[] | null {
  const pages = useSettingsPages()
  const [index, setIndex] = useState<{ of: readonly OfferedPage[]; items: readonly IndexedItem[] } | null>(null)
  useEffect(() => {
    if (!isWanted || index?.of === offered) return undefined
    let isCurrent = true
    const read = async ({ slug }: OfferedPage) => {
      // A page whose file can't be had is found by its title all the same.
      const items = await pages[slug]?.loadItems().catch(() => [])
      return (items ?? []).map((item): IndexedItem => ({ ...item, page: slug }))
    }
    void Promise.all(offered.map(read)).then((items) => isCurrent && setIndex({ of: offered, items: items.flat() }))
    return () => {
      isCurrent = false
    }
  }, [offered, isWanted, index, pages])
  return index?.items ?? null
}

export function usePageTitle(): (slug: SettingsPageSlug) => string {
  const { t } = useI18n()
  return (slug) => getPageTitle(slug, t)
}
