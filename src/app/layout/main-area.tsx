import { useLayoutEffect, useRef, type MouseEvent, type ReactNode } from 'react'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useLayoutViews } from '../../shell/layout-views'
import { notePanelsInSight, uncoverChat } from '../../shell/show-chat'
import { getOpenMainSurface } from '../../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { ErrorBoundary } from '../../ui/error-boundary'
import { LateView } from '../../ui/late-view'
import { usePanelDirectory } from '../panels/panel-directory'
import { useCoveringZone } from '../panels/zones/zone-view'
import { useLayoutStore } from './layout-store'
import { useWorkStatusRoom, WorkStatusPlace } from './work-status-place'

/** The chat, or a page in its place. The chat stays as it is below a page, with its scroll position and its draft. */
export function MainArea() {
  const pages = useLayoutViews((state) => state.pages)
  const openPage = useUIStore(getOpenMainSurface)
  const loadPage = (openPage && pages[openPage]) || null
  const loadSettings = useLayoutViews((state) => state.settings)
  const isInSettings = useUIStore((state) => state.isSettingsDialogOpen) && loadSettings !== null
  const loadChat = useLayoutViews((state) => state.chat)
  // Each opening of the archive begins with its own search.
  const archiveOpenings = useUIStore((state) => state.archivePageOpenCount)

  const areaRef = useRef<HTMLDivElement>(null)
  const isCovered = loadPage !== null
  const directory = usePanelDirectory()
  const isBelowPanel = useCoveringZone(directory) === 'bottom'
  const isRoomKnown = useWorkStatusRoom(areaRef)
  useLayoutEffect(() => useLayoutStore.setState({ isChatCovered: isCovered }), [isCovered])
  useLayoutEffect(() => {
    notePanelsInSight(directory)
    // Whoever opens a session may open a panel beside it at once.
    return useSessionUiStore.subscribe(() => notePanelsInSight(getChatDirectory() ?? ''))
  }, [directory])
  useLayoutEffect(() => {
    // Whoever opens a page wants to see it.
    if (openPage) uncoverChat()
  }, [openPage])

  return (
    <main inert={isBelowPanel} data-page-scroll-lock="true" className="relative min-h-0 flex-1 overflow-clip">
      <div ref={areaRef} inert={isCovered} className={mergeClassNames('absolute inset-0 flex', isCovered && 'mv-resting-surface')}>
        <div className="relative flex min-w-0 flex-1 flex-col">
          <ErrorBoundary>{loadChat && <LateView load={loadChat} props={{ active: !isCovered && !isInSettings }} />}</ErrorBoundary>
        </div>
        {isRoomKnown && <WorkStatusPlace />}
      </div>
      {loadPage && (
        <PagePlace key={`${openPage}:${archiveOpenings}`}>
          <ErrorBoundary>
            <LateView load={loadPage} props={{}} />
          </ErrorBoundary>
        </PagePlace>
      )}
    </main>
  )
}

function PagePlace({ children }: { children: ReactNode }) {
  const wasPressed = useRef(false)
  const handlePress = (event: MouseEvent) => {
    // The second press of a double click on what led here would select text of the page.
    if (event.detail > 1 && !wasPressed.current) event.preventDefault()
    else wasPressed.current = true
  }
  return (
    <div className="absolute inset-0 flex flex-col bg-background" onMouseDownCapture={handlePress}>
      {children}
    </div>
  )
}
