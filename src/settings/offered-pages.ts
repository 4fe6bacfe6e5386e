import { useMemo } from 'react'
import { useEnterprisePolicyStore } from '../config/enterprise-policy-store'
import { isVSCodeWebView } from '../runtime/platform'
import { type SettingsPages, useSettingsPages } from '../shell/settings-pages'
import { useUIStore } from '../shell/ui-store'
import { type SettingsPageEntry, settingsPageRegistry } from './page-registry'

type Device = { isMobile: boolean; routingFeatureAvailable: boolean }
type Policy = ReturnType<typeof useEnterprisePolicyStore.getState>['policy']

/** The pages that are built and make sense here, in the order of the navigation. */
function listOfferedPages(pages: SettingsPages, { isMobile, routingFeatureAvailable }: Device, policy: Policy): readonly SettingsPageEntry[] {
  const surroundings = { isVSCode: isVSCodeWebView(), isMobile, hasRouting: routingFeatureAvailable && !policy?.keshBlocked }
  return settingsPageRegistry.filter(({ slug, isAvailable }) => pages[slug] !== undefined && isAvailable(surroundings))
}

export function readOfferedPages(): readonly SettingsPageEntry[] {
  return listOfferedPages(useSettingsPages.getState(), useUIStore.getState(), useEnterprisePolicyStore.getState().policy)
}

export function useOfferedPages(): readonly SettingsPageEntry[] {
  const pages = useSettingsPages()
  const isMobile = useUIStore((state) => state.isMobile)
  const routingFeatureAvailable = useUIStore((state) => state.routingFeatureAvailable)
  const policy = useEnterprisePolicyStore((state) => state.policy)
  return useMemo(() => listOfferedPages(pages, { isMobile, routingFeatureAvailable }, policy), [pages, isMobile, routingFeatureAvailable, policy])
}
