/*
 * Answers which surfaces get a button in the rail, in which order and under which label.
 * Registered surfaces are combined with the order and the hidden list from the UI store, and both
 * button lists drop a mode that has no registered surface. One function holds the rule for visible
 * buttons; a plain reader gives it a snapshot of the stores, and a hook gives it subscribed
 * values.
 */
import { useMemo } from 'react'
import type { Translate } from '../../../i18n/translate'
import { isVSCodeWebView, useDeviceInfo } from '../../../runtime/platform'
import { contextPanelDirectoryKey } from '../../../shell/context-panel/context-panel'
import {
  railSurfacesInOrder,
  visibleRailSurfaces,
  type ContextRailSurface,
  type RailFacts,
} from '../../../shell/context-panel/context-rail'
import { useContextSurfaceViews, type ContextSurface } from '../../../shell/context-panel/context-surface-views'
import type { ContextSurfaceMode } from '../../../shell/context-panel/context-surfaces'
import { useRailFacts } from '../../../shell/context-panel/rail-facts-store'
import { useUIStore } from '../../../shell/ui-store'

// Which surfaces the rail offers: those that some feature has entered, in the user's order.

type Surfaces = { readonly [Mode in ContextSurfaceMode]?: ContextSurface }

function surfacesOfExtensions(surfaces: Surfaces): ContextRailSurface[] {
  // A surface whose railSurface is null adds nothing, since flatMap flattens the empty array away.
  return Object.values(surfaces).flatMap((surface) => surface?.railSurface ?? [])
}

function listVisible(surfaces: Surfaces, facts: Omit<RailFacts, 'extras' | 'isVSCode'>): ContextRailSurface[] {
  const offered = visibleRailSurfaces({ ...facts, extras: surfacesOfExtensions(surfaces), isVSCode: isVSCodeWebView() })
  // A button for a mode without a registered surface would have no view to load.
  return offered.filter(({ mode }) => surfaces[mode])
}

/** The buttons of the rail from top to bottom, for code outside of views. */
export function readVisibleRailSurfaces(directory: string): ContextRailSurface[] {
  // Nothing is subscribed to here, so a caller that needs the current list has to ask again.
  const { contextRailOrder, contextRailHiddenSurfaces, contextPanelByDirectory } = useUIStore.getState()
  return listVisible(useContextSurfaceViews.getState().surfaces, {
    railOrder: contextRailOrder,
    hiddenSurfaces: contextRailHiddenSurfaces,
    screenWidth: window.innerWidth,
    tabs: contextPanelByDirectory[contextPanelDirectoryKey(directory)]?.tabs ?? [],
    sourceControlConnected: useRailFacts.getState().hasSourceControl === true,
  })
}

export function useVisibleRailSurfaces(directory: string): ContextRailSurface[] {
  const surfaces = useContextSurfaceViews((state) => state.surfaces)
  const railOrder = useUIStore((state) => state.contextRailOrder)
  const hiddenSurfaces = useUIStore((state) => state.contextRailHiddenSurfaces)
  // May stay undefined: an empty array made inside the selector would be a new value at each call,
  // and the store would take that for a change.
  const tabs = useUIStore((state) => state.contextPanelByDirectory[contextPanelDirectoryKey(directory)]?.tabs)
  const sourceControlConnected = useRailFacts((state) => state.hasSourceControl === true)
  const { screenWidth } = useDeviceInfo()
  return useMemo(
    () => listVisible(surfaces, { railOrder, hiddenSurfaces, screenWidth, tabs: tabs ?? [], sourceControlConnected }),
    [surfaces, railOrder, hiddenSurfaces, screenWidth, tabs, sourceControlConnected],
  )
}

/** Also those that the user hid. */
export function useOrderedRailSurfaces(): ContextRailSurface[] {
  const surfaces = useContextSurfaceViews((state) => state.surfaces)
  const railOrder = useUIStore((state) => state.contextRailOrder)
  // Neither the open tabs nor the screen width play a part here, so callers apply such limits
  // themselves.
  return useMemo(
    () => railSurfacesInOrder(railOrder, surfacesOfExtensions(surfaces)).filter(({ mode }) => surfaces[mode]),
    [surfaces, railOrder],
  )
}

/** False while all there is are surfaces that wait for content, such as chats beside the main one. */
export function useHasRail(directory: string): boolean {
  const tabs = useUIStore((state) => state.contextPanelByDirectory[contextPanelDirectoryKey(directory)]?.tabs)
  // Hidden surfaces count too, so the rail stays when the user has hidden every button. A surface
  // that isn't always available counts only while a tab of its own mode is open in this folder.
  return useOrderedRailSurfaces().some(({ mode, availability }) => availability === 'always' || tabs?.some((tab) => tab.mode === mode))
}

/** What a surface is called. */
export function railSurfaceLabel({ label, labelKey }: ContextRailSurface, t: Translate): string {
  // A label of its own wins over a key to translate; with neither, the name is empty.
  return label ?? (labelKey ? t(labelKey) : '')
}

/**
 * Reads the store once and is no hook, so it may be called outside of rendering, but doesn't
 * follow later changes.
 */
export function surfaceLabel(mode: ContextSurfaceMode, t: Translate): string {
  const extensions = surfacesOfExtensions(useContextSurfaceViews.getState().surfaces)
  // The order is left empty because a single mode is looked up and its position doesn't matter.
  const surface = railSurfacesInOrder([], extensions).find((candidate) => candidate.mode === mode)
  return surface ? railSurfaceLabel(surface, t) : ''
}
