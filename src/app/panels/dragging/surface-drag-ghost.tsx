/*
 * Lays a dimmed picture of the drop zones over the window while a surface is dragged, with a label
 * beside the pointer. The drag store decides when it is there, where the zones lie and which one
 * is lit. The pointer's position bypasses React: the label listens for movements itself and writes
 * its own style.
 */
import { useEffect, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { useI18n } from '../../../i18n/i18n-provider'
import { contextZones } from '../../../shell/context-panel/context-surfaces'
import { zoneLabelKey } from '../../../shell/context-panel/zone-labels'
import { mergeClassNames } from '../../../ui/class-names'
import { useSurfaceDrag } from './surface-drag-store'

/** Shows where a dragged surface can be dropped. */
export function SurfaceDragGhost() {
  // Selecting a boolean keeps this component from rendering again each time the hovered zone
  // changes.
  const isDragging = useSurfaceDrag((state) => state.drag !== null)
  return isDragging && createPortal(<Ghost />, document.body)
}

function Ghost() {
  const { t, direction } = useI18n()
  const { drag, hovered } = useSurfaceDrag()
  // Has to stay above the early return, since hooks must run in the same order in each render.
  useIframesStandBack()
  if (!drag) return null
  return (
    <div aria-hidden="true" className="mv-drag-ghost pointer-events-none fixed inset-0 z-60">
      <div className="absolute inset-0 bg-overlay/40" />
      {contextZones.map((zone) => {
        // The targets were measured against the viewport, which the fixed parent fills, so they
        // serve as offsets unchanged.
        const { left, top, width, height } = drag.targets[zone]
        if (width <= 0 || height <= 0) return null
        return (
          <div key={zone} className="absolute p-2" style={{ left, top, width, height }}>
            <div
              className={mergeClassNames(
                'flex size-full items-center justify-center rounded-xl border bg-elevated/60 text-muted-foreground',
                zone === hovered && 'border-primary bg-elevated text-foreground shadow-popup',
              )}
            >
              {t(zoneLabelKey(zone, direction))}
            </div>
          </div>
        )
      })}
      <PointerLabel>{drag.label}</PointerLabel>
    </div>
  )
}

/** Follows the pointer without being drawn again. */
function PointerLabel({ children }: { children: string }) {
  const ref = useRef<HTMLDivElement>(null)
  // The label starts out invisible because its place is unknown until the first movement. A
  // pointer at 100, 200 puts it at 112, 212, clear of the cursor.
  useLayoutEffect(() => {
    const follow = ({ clientX, clientY }: PointerEvent) => {
      const label = ref.current
      if (!label) return
      label.style.transform = `translate(${clientX + 12}px, ${clientY + 12}px)`
      label.style.visibility = 'visible'
    }
    window.addEventListener('pointermove', follow, true)
    // The capture flag must match the one used when adding, or the listener would stay.
    return () => window.removeEventListener('pointermove', follow, true)
  }, [])
  return (
    <div
      ref={ref}
      dir="auto"
      className="invisible absolute top-0 left-0 rounded-md bg-elevated px-2 py-1 font-medium text-elevated-foreground shadow-popup"
    >
      {children}
    </div>
  )
}

/** Pages in frames would keep the movements over them to themselves. */
function useIframesStandBack() {
  useEffect(() => {
    document.documentElement.classList.add('mv-dragging-surface')
    return () => document.documentElement.classList.remove('mv-dragging-surface')
  }, [])
}
