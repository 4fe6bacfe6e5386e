/*
 * Arranges the main window as a row of sidebar, workspace and rail, with the dialogs and the
 * corner buttons beside them in the tree. The layout views supply functions that load the content,
 * and a sidebar or header without one is left out. Measurements pass through the layout store: the
 * workspace reports whether its row is narrow, the end buttons report their width, and the header
 * takes its padding from there.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { MainLayoutContext, useLayoutViews } from '../../shell/layout-views'
import { isChatRowNarrow } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { WindowControlsSlot } from '../../shell/window-controls-slot'
import { ErrorBoundary } from '../../ui/error-boundary'
import { LateView, lateView } from '../../ui/late-view'
import { ContextPanel } from '../panels/late-panels'
import { usePanelDirectory } from '../panels/panel-directory'
import { ContextRail } from '../panels/rail/context-rail'
import { ContextZoneFrame } from '../panels/zones/context-zone-frame'
import { SideZoneSpaceGuard } from '../panels/zones/guard-side-zones'
import { useCoveringZone, useZoneViews } from '../panels/zones/zone-view'
import { useCornerWidth, useCoveredCorners } from './covered-corners'
import { LayoutDialogs } from './layout-dialogs'
import './layout.css'
import { useLayoutMotion } from './layout-motion'
import { useLayoutStore } from './layout-store'
import { MainArea } from './main-area'
import { LeftSidebarPanel } from './sidebar/left-sidebar-panel'
import { SidebarToggleBar } from './sidebar/sidebar-toggle-bar'
import { useFloatingSidebar } from './sidebar/use-floating-sidebar'
import { useSidebarPeek } from './sidebar/use-sidebar-peek'
import { TitleBarDragRegion } from './title-bar-drag-region'
import { useToastRoom } from './use-toast-room'

const SurfaceDragGhost = lateView(() => import('../panels/dragging/surface-drag-ghost').then((module) => module.SurfaceDragGhost), {
  isInFirstPicture: true,
})

/** The places of the main window. What is in them comes from the features (src/shell/layout-views.ts). */
export function LayoutFrame() {
  // The rail has an error boundary of its own with an empty fallback: if it fails to render, it
  // disappears and the rest of the window stays.
  return (
    <MainLayoutContext value>
      <div
        data-page-scroll-lock="true"
        className="mv-main-layout main-content-safe-area relative flex h-[calc(100dvh-var(--mv-keyboard-inset,0px))] overflow-hidden bg-background text-foreground"
      >
        <LayoutDialogs />
        <SidebarToggleBar />
        <Sidebar />
        <Workspace />
        <ErrorBoundary fallback={null}>
          <ContextRail />
        </ErrorBoundary>
        <EndControls />
      </div>
    </MainLayoutContext>
  )
}

function Sidebar() {
  const load = useLayoutViews((state) => state.sidebar)
  const isOpen = useUIStore((state) => state.isSidebarOpen)
  const isMobile = useUIStore((state) => state.isMobile)
  // Peeking is enabled only for a sidebar that exists, is closed, and isn't on a phone.
  const peek = useSidebarPeek(load !== null && !isOpen && !isMobile, useLayoutMotion())
  useFloatingSidebar()
  // The check for a missing sidebar comes after the hooks, which have to run in the same order in
  // each render.
  return (
    load && (
      <LeftSidebarPanel isOpen={isOpen} isMobile={isMobile} peek={peek} topBar={<TitleBarDragRegion />}>
        <LateView load={load} props={{}} />
      </LeftSidebarPanel>
    )
  )
}

/** Buttons of the window at its upper end. What is there keeps their place free. */
function EndControls() {
  const ref = useRef<HTMLDivElement>(null)
  // `useCoveredCorners` reads this width back for the header, less the width of the rail if there
  // is one.
  useCornerWidth(ref, 'endButtonsWidth')
  return (
    <div ref={ref} className="app-region-no-drag absolute end-0 top-0 z-30 flex">
      <WindowControlsSlot side="end" />
    </div>
  )
}

/** The chat and the panels around it. */
function Workspace() {
  const directory = usePanelDirectory()
  const { left, right } = useZoneViews(directory)
  const coveringZone = useCoveringZone(directory)
  const header = useLayoutViews((state) => state.header)
  // A panel from the side that covers the chat makes header and chat inert together. The bottom
  // one is left out because its frame lies inside this same area and would become inert with it;
  // for that case `MainArea` makes only itself inert.
  const isCovered = coveringZone !== null && coveringZone !== 'bottom'
  const rowRef = useRef<HTMLDivElement>(null)
  const chatAreaRef = useRef<HTMLDivElement>(null)
  // The row also changes its width when the sidebar opens or closes, without any resize of the
  // window, so the element itself is observed. The observer reports once at its start, too, which
  // sets the first value. `followNarrowWindow` writes the same field and may put it back to false
  // until it has handled a resize.
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => useLayoutStore.setState({ isRowNarrow: isChatRowNarrow() }))
    // The row is drawn unconditionally, so its ref is set by the time a layout effect runs.
    observer.observe(rowRef.current!)
    return () => observer.disconnect()
  }, [])
  useToastRoom(chatAreaRef, coveringZone)
  // The order of the children is the order on screen: left panel, chat area, right panel. The
  // header touches a corner only while the panel on that side is closed, since an open one stands
  // between them.
  return (
    <div ref={rowRef} data-workspace-row="true" className="relative flex min-w-0 grow">
      <ContextZoneFrame zone="left" />
      <div ref={chatAreaRef} data-chat-area="true" inert={isCovered} className="flex min-w-0 flex-1 flex-col">
        {header && (
          <HeaderRow touchesStart={!left.isOpen} touchesEnd={!right.isOpen}>
            <LateView load={header} props={{}} />
          </HeaderRow>
        )}
        <div data-workspace-chat="true" className="relative flex min-h-0 grow flex-col">
          <MainArea />
          <ContextZoneFrame zone="bottom" />
        </div>
      </div>
      <ContextZoneFrame zone="right" />
      <ContextPanel />
      <SurfaceDragGhost />
      <SideZoneSpaceGuard />
    </div>
  )
}

/** Keeps clear of the buttons in the window's corners. Only this draws again when they have been measured. */
function HeaderRow({ touchesStart, touchesEnd, children }: { touchesStart: boolean; touchesEnd: boolean; children: ReactNode }) {
  const { start, end } = useCoveredCorners()
  // The first value is for the start of the line, the second for its end. With 138 px of end
  // buttons and a rail of 44, `end` is 94: the header keeps 94 px free while the right panel is
  // closed, and 0 once it is open.
  const paddingInline = `${touchesStart ? start : 0}px ${touchesEnd ? end : 0}px`
  return (
    <div className="mv-header" style={{ paddingInline }}>
      {children}
    </div>
  )
}
