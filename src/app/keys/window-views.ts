/*
 * Answers what the window is able to show, by looking into the store of layout views and the store
 * of context surfaces. `describe` wraps one state of both in a small object of questions.
 * `readWindowViews` builds it from the stores as they are now, while `useWindowViews` subscribes
 * to them.
 */
import { useMemo } from 'react'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import type { ContextSurfaceMode } from '../../shell/context-panel/context-surfaces'
import { hasLayoutDialog, useLayoutViews, type LayoutViews } from '../../shell/layout-views'
import type { MainSurfaces } from '../../shell/ui-state/ui-main-surfaces'
import type { UIState } from '../../shell/ui-store'

/** What this window can show. Commands for anything else are left out. */
export type WindowViews = {
  has(place: 'chat' | 'sidebar' | 'settings'): boolean
  hasPage(page: keyof MainSurfaces): boolean
  hasSurface(mode: ContextSurfaceMode): boolean
  /** `flag`: what opens the dialog in the interface store. */
  hasDialog(flag: keyof UIState): boolean
}

type Surfaces = ReturnType<typeof useContextSurfaceViews.getState>['surfaces']

function describe(views: LayoutViews, surfaces: Surfaces): WindowViews {
  return {
    // An absent place is null, while an absent page or surface has no entry in its record: hence
    // the two kinds of check.
    has: (place) => views[place] !== null,
    hasPage: (page) => views.pages[page] !== undefined,
    hasSurface: (mode) => surfaces[mode] !== undefined,
    hasDialog: (flag) => hasLayoutDialog(flag, views),
  }
}

export function readWindowViews(): WindowViews {
  // Subscribes to nothing, so it can be called outside of a render. Ask again rather than keep the
  // answer.
  return describe(useLayoutViews.getState(), useContextSurfaceViews.getState().surfaces)
}

export function useWindowViews(): WindowViews {
  const views = useLayoutViews()
  const surfaces = useContextSurfaceViews((state) => state.surfaces)
  // The same object comes back until one of the stores changes, so it can stand in a dependency
  // list.
  return useMemo(() => describe(views, surfaces), [views, surfaces])
}
