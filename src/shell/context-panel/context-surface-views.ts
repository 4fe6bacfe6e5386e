import { createContext, createElement, useContext, type ComponentType } from 'react'
import { create } from 'zustand'
import type { ContextPanelTab } from './context-panel-tabs'
import type { ContextRailSurface } from './context-rail'
import type { ContextSurfaceMode } from './context-surfaces'
import { isMiniChatWindow } from '../../runtime/platform'
import type { LoadView } from '../../ui/late-view'

// What the context panel shows beside the chat. Features enter their surfaces here, from their `register.ts`; a surface that
// nobody entered has no button, no tab and no body, whatever older layouts say.

/** Where a surface's view is. */
export type SurfacePlace = {
  /** The folder whose panel it belongs to. */
  directory: string
  /** The tab it shows. */
  tab: ContextPanelTab
  /** False behind another tab and in a closed zone: the view stays as it is and rests. */
  visible: boolean
}

/**
 * How many views a surface has: one for each of its tabs, one that shows all of them by turns, or one that is only there
 * while it is seen, made afresh for each tab.
 */
export type SurfaceBodies = 'each-tab' | 'shared' | 'while-shown'

export type ContextSurface = {
  load: LoadView<SurfacePlace>
  bodies: SurfaceBodies
  /** Only surfaces of extensions bring their own button; the others stand in `contextRailSurfaces`. */
  railSurface: ContextRailSurface | null
}

type SurfaceOptions<Props> = {
  load: LoadView<Props>
  /** What the view is given; without it, the place itself. */
  props?: (place: SurfacePlace) => Props
  bodies?: SurfaceBodies
  railSurface?: ContextRailSurface
}

type ContextSurfaceViews = {
  surfaces: { readonly [Mode in ContextSurfaceMode]?: ContextSurface }
  /** The tree that stands beside the editor in the files surface. */
  fileTree: LoadView<{ visible: boolean }> | null
}

export const useContextSurfaceViews = create<ContextSurfaceViews>()(() => ({ surfaces: {}, fileTree: null }))

/** Answers how to take the surface out again, for extensions that can be removed. */
export function registerContextSurface(mode: ContextSurfaceMode, options: SurfaceOptions<SurfacePlace>): () => void
export function registerContextSurface<Props extends object>(
  mode: ContextSurfaceMode,
  options: SurfaceOptions<Props> & { props: (place: SurfacePlace) => Props },
): () => void
export function registerContextSurface<Props extends object>(mode: ContextSurfaceMode, options: SurfaceOptions<Props>): () => void {
  // A mini chat has no panel, and links must not open there what nobody sees.
  if (isMiniChatWindow()) return () => {}
  const { load, props, bodies = 'each-tab', railSurface = null } = options
  const surface: ContextSurface = {
    load: props ? () => load().then((View) => adapt(View, props)) : (load as unknown as LoadView<SurfacePlace>),
    bodies,
    railSurface,
  }
  useContextSurfaceViews.setState(({ surfaces }) => ({ surfaces: { ...surfaces, [mode]: surface } }))
  return () => {
    useContextSurfaceViews.setState((state) => {
      if (state.surfaces[mode] !== surface) return state
      const { [mode]: _removed, ...surfaces } = state.surfaces
      return { surfaces }
    })
  }
}

function adapt<Props extends object>(View: ComponentType<Props>, props: (place: SurfacePlace) => Props): ComponentType<SurfacePlace> {
  return function Surface(place) {
    return createElement(View, props(place))
  }
}

export function registerFileTree({ load }: { load: LoadView<{ visible: boolean }> }): void {
  useContextSurfaceViews.setState({ fileTree: load })
}

// ---- what the frame hands to the views

type Point = { x: number; y: number }

/** A surface that is being dragged out of its place. */
export type SurfaceDrag = {
  /** Lets go. Answers whether the surface was dropped on a zone, so that the drag needs no other end. */
  finish: () => boolean
  cancel: () => void
}

export type SurfaceFrame = {
  /** Takes input: open, at rest and in front. */
  isInteractive: boolean
  /** The place in the zone's header for controls of the view in front; null for all others. Render into it with a portal. */
  headerSlot: HTMLElement | null
  /** Begins to dock the surface elsewhere, once the test on the pointer's place first holds. */
  startDrag: (activate: (point: Point) => boolean) => SurfaceDrag
}

const noDrag: SurfaceDrag = { finish: () => false, cancel: () => {} }

export const SurfaceFrameContext = createContext<SurfaceFrame>({ isInteractive: true, headerSlot: null, startDrag: () => noDrag })

export function useSurfaceFrame(): SurfaceFrame {
  return useContext(SurfaceFrameContext)
}

// ---- pages that nobody looks at

/**
 * Tabs whose views are there although nobody has looked at them yet, by `contextPanelDirectoryKey` and tab. A view is made
 * when its tab is first shown; an agent that works in a browser tab needs it sooner. The one needed last comes last.
 */
export const useWokenTabs = create<{ keys: ReadonlySet<string> }>()(() => ({ keys: new Set() }))

export function contextTabKey(directoryKey: string, tabId: string): string {
  return `${directoryKey}\0${tabId}`
}

export function wakeContextTab(directoryKey: string, tabId: string): void {
  const key = contextTabKey(directoryKey, tabId)
  useWokenTabs.setState((state) => {
    const others = [...state.keys].filter((other) => other !== key)
    return [...state.keys].at(-1) === key ? state : { keys: new Set([...others, key]) }
  })
}
