import { askForFocusAfterPress } from '../../../shell/awaited-focus'
import { contextPanelDirectoryKey } from '../../../shell/context-panel/context-panel'
import type { SurfaceDrag } from '../../../shell/context-panel/context-surface-views'
import { contextZones, type ContextZone } from '../../../shell/context-panel/context-surfaces'
import { dockSurface } from '../../../shell/context-panel/dock-surface'
import { useUIStore } from '../../../shell/ui-store'
import { computeDropTargets, contains, mirror, type Point, type Rectangle, type ZoneRectangles } from './drop-targets'
import { endSurfaceDrag, useSurfaceDrag, type DraggedSurface } from './surface-drag-store'

/**
 * Follows the pointer that took hold of a surface. Where `activate` says no, it is still sorted among its neighbours; beyond
 * that the zones show where it can go.
 */
export function startSurfaceDrag(surface: DraggedSurface, directory: string, activate: (point: Point) => boolean): SurfaceDrag {
  const follow = ({ clientX: x, clientY: y }: PointerEvent) => {
    if (!activate({ x, y })) return endSurfaceDrag()
    if (useSurfaceDrag.getState().drag || beginSurfaceDrag(surface)) hoverZone({ x, y })
  }
  window.addEventListener('pointermove', follow, true)
  const stop = () => window.removeEventListener('pointermove', follow, true)
  return {
    finish() {
      stop()
      return finishSurfaceDrop(directory)
    },
    cancel() {
      stop()
      endSurfaceDrag()
    },
  }
}

/** Measures once where the surface can go. False without a layout to measure. */
function beginSurfaceDrag(surface: DraggedSurface): boolean {
  const row = measure('[data-workspace-row]')
  const chat = measure('[data-workspace-chat]')
  if (!row || !chat) return false
  const bottom = measure('[data-context-zone="bottom"][data-context-panel-open="true"]')
  useSurfaceDrag.setState({ drag: { ...surface, targets: targetsAsSeen(row, chat, bottom) }, hovered: null })
  return true
}

function targetsAsSeen(row: Rectangle, chat: Rectangle, bottom: Rectangle | null): ZoneRectangles {
  if (document.documentElement.dir !== 'rtl') return computeDropTargets(row, chat, bottom)
  const mirrored = computeDropTargets(mirror(row), mirror(chat), bottom && mirror(bottom))
  return { left: mirror(mirrored.left), right: mirror(mirrored.right), bottom: mirror(mirrored.bottom) }
}

function measure(selector: string): Rectangle | null {
  const rectangle = document.querySelector(selector)?.getBoundingClientRect()
  return rectangle ? { left: rectangle.left, top: rectangle.top, width: rectangle.width, height: rectangle.height } : null
}

function hoverZone(point: Point): void {
  const { drag, hovered } = useSurfaceDrag.getState()
  const zone = contextZones.find((candidate) => drag && contains(drag.targets[candidate], point)) ?? null
  if (zone !== hovered) useSurfaceDrag.setState({ hovered: zone })
}

/** Docks the surface where it was dropped and shows it there. False when it was dropped on no zone. */
function finishSurfaceDrop(directory: string): boolean {
  const { drag, hovered } = useSurfaceDrag.getState()
  endSurfaceDrag()
  if (!drag || !hovered) return false
  void dropOn(hovered, drag, directory)
  return true
}

async function dropOn(zone: ContextZone, { mode, tabId, from }: DraggedSurface, directory: string): Promise<void> {
  const isThere = zone === from || (await dockSurface(mode, zone))
  const key = contextPanelDirectoryKey(directory)
  if (!isThere || !key) return
  useUIStore.getState().showContextSurface(key, mode)
  if (tabId) useUIStore.getState().setActiveContextPanelTab(key, tabId)
  // It was taken by its button, which would get the next keys: a blank closes a terminal there.
  askForFocusAfterPress(mode, true)
}
