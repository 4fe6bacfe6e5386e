import { create } from 'zustand'
import type { ContextSurfaceMode, ContextZone } from '../../../shell/context-panel/context-surfaces'
import type { ZoneRectangles } from './drop-targets'

export type DraggedSurface = {
  mode: ContextSurfaceMode
  /** Of several with this mode, such as open files, the one that was taken. */
  tabId?: string
  /** Shown beside the pointer. */
  label: string
  /** Where it is docked now. */
  from: ContextZone
}

type SurfaceDragState = {
  drag: (DraggedSurface & { targets: ZoneRectangles }) | null
  /** The zone under the pointer. */
  hovered: ContextZone | null
}

/** The one surface that is being dragged to another zone. */
export const useSurfaceDrag = create<SurfaceDragState>()(() => ({ drag: null, hovered: null }))

export function endSurfaceDrag(): void {
  if (useSurfaceDrag.getState().drag) useSurfaceDrag.setState({ drag: null, hovered: null })
}
