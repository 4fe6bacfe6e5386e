/*
 * Decides which settings pages are offered here, names them and collects their searchable rows.
 * The registry gives the order, and the registered pages, the device and the enterprise policy
 * thin it out. One function does this for both a one-time read and a hook. The hook's list is
 * memoized because the search index compares it by identity to know whether its rows are still the
 * right ones.
 */
import { useEffect, useMemo, useState } from 'react'
import { useEnterprisePolicyStore } from '../config/enterprise-policy-store'
import { useI18n } from '../i18n/i18n-provider'
import type { Translate, TranslationKey } from '../i18n/translate'
import { type SettingsPages, type SettingsPageSlug, useSettingsPages } from '../shell/settings-pages'
import { useUIStore } from '../shell/ui-store'
import { buildSettingsRuntimeContext, findSettingsPage, isSettingsPageAvailable, settingsPageRegistry, type SettingsPageEntry } from './page-registry'
import type { IndexedItem } from './search-items'

export type OfferedPage = SettingsPageEntry & { slug: SettingsPageSlug }

type Device = { isMobile: boolean; routingFeatureAvailable: boolean }
type Policy = ReturnType<typeof useEnterprisePolicyStore.getState>['policy']

/** The pages that are built and make sense here, in the order of the navigation. */
function listOfferedPages(pages: SettingsPages, { isMobile, routingFeatureAvailable }: Device, policy: Policy): readonly OfferedPage[] {
  // A policy of null means no enterprise mode, and then nothing is blocked either.
  const context = buildSettingsRuntimeContext({
    isMobile,
    routingAvailable: routingFeatureAvailable,
    enterpriseMode: policy !== null,
    keshBlockedByEnterprise: policy?.keshBlocked ?? false,
  })
  // Filtering the registry, not the registered pages, keeps the navigation's order whatever order
  // they were registered in. An entry without a registered page is left out.
  return settingsPageRegistry.filter((entry): entry is OfferedPage => {
    return entry.slug !== 'home' && pages[entry.slug] !== undefined && isSettingsPageAvailable(entry, context)
  })
}

/**
 * For code outside of components: a snapshot of the three stores that doesn't update. Here
 * `isMobile` comes from the UI store, while the hook takes it from its caller.
 */
export function readOfferedPages(): readonly OfferedPage[] {
  return listOfferedPages(useSettingsPages.getState(), useUIStore.getState(), useEnterprisePolicyStore.getState().policy)
}

export function useOfferedPages(isMobile: boolean, visiblePageSlugs?: readonly SettingsPageSlug[]): readonly OfferedPage[] {
  const pages = useSettingsPages()
  const routingFeatureAvailable = useUIStore((state) => state.routingFeatureAvailable)
  const policy = useEnterprisePolicyStore((state) => state.policy)
  // A caller has to pass the same `visiblePageSlugs` array between renders. One written inline is
  // new each time, gives a new list each time and makes `useSettingsItems` fetch again.
  return useMemo(() => {
    const offered = listOfferedPages(pages, { isMobile, routingFeatureAvailable }, policy)
    return visiblePageSlugs ? offered.filter(({ slug }) => visiblePageSlugs.includes(slug)) : offered
  }, [pages, isMobile, routingFeatureAvailable, policy, visiblePageSlugs])
}

/**
 * Partial on purpose of the type: a slug may be missing here and then takes its title from the
 * registry.
 */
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
  agents: 'settings.page.agents.title',
  commands: 'settings.page.commands.title',
  'skills.installed': 'settings.page.skills.title',
  snippets: 'settings.page.snippets.title',
  usage: 'settings.page.usage.title',
  git: 'settings.page.git.title',
  integrations: 'settings.page.integrations.title',
}

export function getPageTitle(slug: SettingsPageSlug, t: Translate): string {
  const key = titleKeys[slug]
  // Three steps: the translated title, the registry's own, and at last the slug itself, so the
  // result is never undefined.
  return key ? t(key) : (findSettingsPage(slug)?.title ?? slug)
}

/** Every row of these pages. */
export async function loadSettingsItems(offered: readonly OfferedPage[]): Promise<readonly IndexedItem[]> {
  const pages = useSettingsPages.getState()
  const read = async ({ slug }: OfferedPage) => {
    // One page whose file can't be had keeps nobody from finding the others.
    const items = await pages[slug]?.loadItems().catch(() => [])
    return (items ?? []).map((item): IndexedItem => ({ ...item, page: slug }))
  }
  // `Promise.all` keeps the order of `offered` whichever page answers first, so the rows stay in
  // the order of the navigation.
  return (await Promise.all(offered.map(read))).flat()
}

/** The rows are fetched once somebody searches. */
export function useSettingsItems(offered: readonly OfferedPage[], isWanted: boolean): readonly IndexedItem[] | null {
  const [index, setIndex] = useState<{ of: readonly OfferedPage[]; items: readonly IndexedItem[] } | null>(null)
  useEffect(() => {
    // Compared by identity. Once the rows of this very list are there, `index` changes, the effect
    // runs again and stops here.
    if (!isWanted || index?.of === offered) return undefined
    let isCurrent = true
    void loadSettingsItems(offered).then((items) => isCurrent && setIndex({ of: offered, items }))
    // Rows that arrive after the list has changed or the component is gone are dropped, so an old
    // answer can't replace a newer one.
    return () => {
      isCurrent = false
    }
  }, [offered, isWanted, index])
  // While the rows of a new list are on their way, those of the former one are still returned.
  // Null means that none have arrived yet.
  return index?.items ?? null
}

export function usePageTitle(): (slug: SettingsPageSlug) => string {
  const { t } = useI18n()
  return (slug) => getPageTitle(slug, t)
}
