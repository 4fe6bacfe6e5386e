/*
 * Renders a surface into the body of its zone and tells it through context whether it is in front,
 * where its header controls go and how to start a drag. A surface that is not shown stays mounted
 * but inert, with its tickers paused, so its state is still there when it returns.
 */
import { useCallback, useMemo, type ReactNode } from 'react'
import { SurfaceFrameContext, type SurfaceFrame } from '../../../shell/context-panel/context-surface-views'
import type { ContextSurfaceMode, ContextZone } from '../../../shell/context-panel/context-surfaces'
import { mergeClassNames } from '../../../ui/class-names'
import { MutedSurfaceContext } from '../../../ui/muted-surface'
import { TickerPauseScope } from '../../../ui/use-ticker'
import { startSurfaceDrag } from '../dragging/surface-drag'
import { ZoneBodyPortal } from './zone-body-portal'
import { useZoneElements } from './zone-elements-store'
import { handleZoneKeys } from './zone-keys'

type ContextZoneContainerProps = {
  zone: ContextZone
  directory: string
  mode: ContextSurfaceMode
  /** What the surface is called while it is dragged. */
  label: string
  /** In front, in an open zone. What is not stays as it is and rests. */
  isShown: boolean
  className?: string
  children: ReactNode
}

/** Around every surface: puts it into its zone and tells it whether it is seen. */
export function ContextZoneContainer(props: ContextZoneContainerProps) {
  const { zone, directory, mode, label, isShown, className, children } = props
  // A zone has one slot for all its surfaces, so only the one in front gets it. It is null until
  // the zone's header is mounted.
  const headerSlot = useZoneElements((state) => (isShown ? (state.headerSlot[zone] ?? null) : null))
  // No tabId goes along, unlike in a drag that starts at a tab of the header.
  const startDrag = useCallback<SurfaceFrame['startDrag']>(
    (activate) => startSurfaceDrag({ mode, label, from: zone }, directory, activate),
    [mode, label, zone, directory],
  )
  // A new object at each render would wake everything that reads the context.
  const frame = useMemo(() => ({ isInteractive: isShown, headerSlot, startDrag }), [isShown, headerSlot, startDrag])
  return (
    <ZoneBodyPortal zone={zone}>
      <div
        data-surface-body={mode}
        inert={!isShown}
        className={mergeClassNames('absolute inset-0 flex min-h-0 flex-col', !isShown && 'mv-resting-surface', className)}
        onKeyDown={(event) => handleZoneKeys(event, directory, zone)}
      >
        <MutedSurfaceContext value>
          <SurfaceFrameContext value={frame}>
            <TickerPauseScope paused={!isShown}>{children}</TickerPauseScope>
          </SurfaceFrameContext>
        </MutedSurfaceContext>
      </div>
    </ZoneBodyPortal>
  )
}
