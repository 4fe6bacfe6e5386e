/*
 * Works out which settings pages to offer, by filtering the registry through the loaded pages and
 * the state of the device. The same filter serves a hook for components and a plain function for
 * code outside of rendering.
 */
import { useMemo } from 'react'
import { isVSCodeWebView } from '../runtime/platform'
import { type SettingsPages, useSettingsPages } from '../shell/settings-pages'
import { useUIStore } from '../shell/ui-store'
import { type SettingsPageEntry, settingsPageRegistry } from './page-registry'

type Device = { isMobile: boolean; routingFeatureAvailable: boolean }

/** The pages that are built and make sense here, in the order of the navigation. */
function listOfferedPages(pages: SettingsPages, { isMobile, routingFeatureAvailable }: Device): readonly SettingsPageEntry[] {
  const surroundings = { isVSCode: isVSCodeWebView(), isMobile, hasRouting: routingFeatureAvailable }
  // A page needs both an entry in `pages` and the consent of its own `isAvailable`. Filtering
  // keeps the registry's order.
  return settingsPageRegistry.filter(({ slug, isAvailable }) => pages[slug] !== undefined && isAvailable(surroundings))
}

/**
 * A snapshot of the moment: callers aren't told of later changes.
 */
export function readOfferedPages(): readonly SettingsPageEntry[] {
  return listOfferedPages(useSettingsPages.getState(), useUIStore.getState())
}

export function useOfferedPages(): readonly SettingsPageEntry[] {
  const pages = useSettingsPages()
  // Selected one by one, so that other changes in the UI store don't render the caller again.
  const isMobile = useUIStore((state) => state.isMobile)
  const routingFeatureAvailable = useUIStore((state) => state.routingFeatureAvailable)
  return useMemo(() => listOfferedPages(pages, { isMobile, routingFeatureAvailable }), [pages, isMobile, routingFeatureAvailable])
}
