/*
 * Draws one zone: a header, an empty body and a handle for resizing. The body element goes into a
 * shared store, through which surfaces find their place, so nothing here knows their content. The
 * size reaches the stylesheet as a custom property. While the handle moves, that property is
 * written straight to the element, and only the end of the drag changes the UI store.
 */
import { useCallback, useRef, type CSSProperties } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { surfaceHeightLimits, surfaceWidthLimits } from '../../../shell/context-panel/context-panel'
import type { ContextZone } from '../../../shell/context-panel/context-surfaces'
import { zoneLabelKey } from '../../../shell/context-panel/zone-labels'
import { useUIStore } from '../../../shell/ui-store'
import { ResizeHandle } from '../../../ui/resize-handle'
import { useLastShown } from '../../../ui/use-last-shown'
import { useIsAway, useLayoutMotion } from '../../layout/layout-motion'
import { ContextZoneHeader } from '../late-panels'
import { usePanelDirectory } from '../panel-directory'
import '../panels.css'
import { surfaceLabel } from '../rail/rail-surfaces'
import { leastChatWidth } from './side-zone-space'
import { setZoneElement } from './zone-elements-store'
import { handleZoneKeys } from './zone-keys'
import { isBelowOther, useCoveringZone, useZoneViews } from './zone-view'

/** What the chat keeps above the panel below it. */
const leastChatHeight = 160
/**
 * The edge that faces the chat, where the handle sits.
 */
const innerEdges = { left: 'end', right: 'start', bottom: 'top' } as const

/** One of the three places around the chat: its tabs, its size, and the room into which the surfaces are put. */
export function ContextZoneFrame({ zone }: { zone: ContextZone }) {
  const { t, direction } = useI18n()
  const directory = usePanelDirectory()
  const views = useZoneViews(directory)
  // The views of the other zones are needed too: the width across goes into the style below.
  const { activeTab, isOpen, isExpanded, ...view } = views[zone]
  const coveringZone = useCoveringZone(directory)
  const isOverChat = coveringZone === zone
  const isHidden = isBelowOther(zone, coveringZone)
  const across = views[zone === 'left' ? 'right' : 'left']
  // The zone keeps its size while it closes.
  const size = useLastShown(isOpen ? view.size : null) ?? 0
  const duration = useLayoutMotion()
  const isAway = useIsAway(isOpen, duration)
  const setSize = useUIStore((state) => (zone === 'bottom' ? state.setContextSurfaceHeight : state.setContextSurfaceWidth))
  const frameRef = useRef<HTMLElement>(null)
  // React calls a changed ref callback with null and then with the element, which would take the
  // body out of the store for a moment. So it changes only with the zone.
  const setBody = useCallback((element: HTMLElement | null) => setZoneElement('body', zone, element), [zone])

  // Spares a render for each step of the drag. setSize then stores the last value under the active
  // tab's mode, where viewZone reads it again.
  const showSize = (pixels: number) => frameRef.current?.style.setProperty('--zone-size', `${pixels}px`)
  // A closed zone still has a stored width but takes no room, so it counts as 0 across.
  const style = {
    '--zone-size': `${size}px`,
    '--zone-size-across': `${across.isOpen ? across.size : 0}px`,
    transitionDuration: `${duration}ms`,
  } as CSSProperties
  // The section stays in the page while the zone is closed, and inert keeps the focus out of its
  // content. The size is 0 until the zone is first opened, so until then there is no header
  // either. An expanded zone has no handle.
  return (
    <section
      ref={frameRef}
      // What lies over the chat takes its part for who can't see the page, too.
      role={isOverChat ? 'main' : undefined}
      aria-label={isOpen ? t(zoneLabelKey(zone, direction)) : undefined}
      data-context-zone={zone}
      data-context-panel-open={isOpen}
      data-expanded={isExpanded || undefined}
      data-away={isAway || undefined}
      data-hidden={isHidden || undefined}
      className="mv-zone"
      style={style}
      onKeyDown={(event) => handleZoneKeys(event, directory, zone)}
    >
      <div className="mv-zone-content" inert={!isOpen || isHidden}>
        {isOverChat && activeTab && <h1 className="sr-only">{surfaceLabel(activeTab.mode, t)}</h1>}
        {size > 0 && <ContextZoneHeader zone={zone} directory={directory} view={views[zone]} />}
        <div ref={setBody} className="relative min-h-0 grow outline-none" />
      </div>
      {isOpen && !isExpanded && activeTab && (
        <ResizeHandle
          label={t('contextPanel.actions.resizePanelAria')}
          edge={innerEdges[zone]}
          size={size}
          least={zone === 'bottom' ? surfaceHeightLimits.least : surfaceWidthLimits.least}
          most={() => measureRoom(frameRef.current, zone)}
          onMove={showSize}
          onEnd={(pixels) => setSize(directory, activeTab.mode, pixels)}
        />
      )}
    </section>
  )
}

/** How large a zone can get without taking from the chat what that needs. */
function measureRoom(frame: HTMLElement | null, zone: ContextZone): number {
  const isBottom = zone === 'bottom'
  const chat = document.querySelector(isBottom ? '[data-workspace-chat] > main' : '[data-chat-area]')?.getBoundingClientRect()
  const own = frame?.getBoundingClientRect()
  // Without a chat or a frame to measure, no room is reported.
  if (!chat || !own) return 0
  // The zone's own size plus what the chat can spare. A panel 300 high below a chat of 500 may
  // grow to 300 + 500 - 160 = 640.
  return isBottom ? own.height + chat.height - leastChatHeight : own.width + chat.width - leastChatWidth
}
