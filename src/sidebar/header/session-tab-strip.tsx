/*
 * Draws the open sessions as a row of tabs that can be scrolled, sorted, and worked with the
 * keyboard. The tab ids come from one store, the sessions from another, and the current session
 * decides which tab is active. What is on screen without a tab of its own gets a loose one at the
 * end. Keys and dragging share one handler for moving, and the active tab is brought into view
 * when it changes or the strip is resized.
 */
import { useLayoutEffect, useRef, type KeyboardEvent, type ReactNode, type WheelEvent } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useI18n } from '../../i18n/i18n-provider'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useSessionTabsStore } from '../../sessions/lists/session-tabs-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { lateView } from '../../ui/late-view'
import { ScrollShadow } from '../../ui/scrolling/scroll-shadow'
import { TabSorting } from '../../ui/tabs/sortable-tab-drag'
import { showTab } from '../../ui/tabs/sortable-tab-item'
import { handleTabKeys } from '../../ui/tabs/sortable-tab-keys'
import { CloseTabButton, looseId, SessionTab, sessionTabId, TabShape } from './session-tab'
import type { HeaderCommands } from './tab-menu-items'
import { closeSessionTab, leaveDraft, listTabSessions } from './tab-navigation'

const LeftDrafts = lateView(() => import('./left-drafts').then((module) => module.LeftDrafts), { isInFirstPicture: true })

/**
 * Shaped like a ref and made once for the module, so `TabSorting` gets the same object on each
 * render.
 */
const dragHandlers = { current: { onReorder: useSessionTabsStore.getState().moveTab } }

type SessionTabStripProps = {
  commands: HeaderCommands
  /** Stands in the active tab while its title is edited. */
  editor: ReactNode
  looseTitle: string
}

export function SessionTabStrip({ commands, editor, looseTitle }: SessionTabStripProps) {
  const { t, direction } = useI18n()
  const currentId = useSessionUiStore((state) => state.currentSessionId)
  const isDraft = useSessionUiStore((state) => state.newSessionDraft.open)
  const tabIds = useSessionTabsStore((state) => state.tabIds)
  // `useShallow` compares the list item by item, so a change in the global sessions that leaves
  // these tabs alone causes no render.
  const sessions = useGlobalSessions(useShallow(({ entityById }) => listTabSessions(tabIds, entityById, currentId)))
  const listRef = useRef<HTMLDivElement>(null)

  // Leaves out the loose tab. Sorting by drag gets this list as it is, while the keys get
  // `looseId` added at the end, where that tab is drawn.
  const ids = sessions.map(({ id }) => id)
  // Where nothing is shown yet, the draft of a new session will be.
  const isLoose = currentId === null || !ids.includes(currentId)
  const activeId = isLoose ? looseId : (currentId ?? ids[0])
  // Leaving a draft needs another tab to go to, so a draft that stands alone has no close button.
  const canLeaveDraft = isDraft && ids.length > 0

  // Each new `activeId` gets a new observer, whose first report shows that tab. Doing this as a
  // layout effect puts the observer in place before the browser paints.
  useLayoutEffect(() => {
    const list = listRef.current
    if (!list) return undefined
    // Also tells at once.
    const sizes = new ResizeObserver(() => showTab(list, activeId))
    sizes.observe(list)
    return () => sizes.disconnect()
  }, [activeId])

  const handleKey = (event: KeyboardEvent) => {
    // Keys pressed in the rename field or on a tab's buttons bubble up to here as well; there an
    // arrow or a delete key must keep its usual meaning.
    if (!(event.target instanceof Element && event.target.matches('[role="tab"]'))) return
    handleTabKeys(event, {
      ids: isLoose ? [...ids, looseId] : ids,
      direction,
      listRef,
      move: dragHandlers.current.onReorder,
      // The loose tab isn't in the tabs store, so closing it means leaving the draft, and is
      // possible only under the same condition as its close button.
      canClose: (id) => id !== looseId || canLeaveDraft,
      close: (id) => (id === looseId ? leaveDraft() : closeSessionTab(id)),
    })
  }
  // Most mice have only the one wheel.
  const scrollSideways = ({ currentTarget, deltaX, deltaY, target }: WheelEvent<HTMLElement>) => {
    // A mostly sideways movement is left to the browser. React also passes on events from menus
    // that are rendered elsewhere in the document, and the `contains` check keeps these from
    // moving the strip.
    if (Math.abs(deltaY) <= Math.abs(deltaX) || !currentTarget.contains(target as Node)) return
    // Right to left, `scrollLeft` runs from 0 into the negative, so turning the wheel down by 100
    // has to subtract 100 to move towards the end.
    currentTarget.scrollLeft += direction === 'rtl' ? -deltaY : deltaY
  }

  if (ids.length === 0 && !isLoose) return null
  return (
    <>
      <span
        role="tablist"
        aria-label={t('header.sessionTabs.stripAria')}
        aria-owns={[...ids, ...(isLoose ? [looseId] : [])].map(sessionTabId).join(' ')}
      />
      <ScrollShadow
        ref={listRef}
        orientation="horizontal"
        size={24}
        className="session-tabs-scroll overlay-scrollbar-container flex min-w-0 gap-1 overflow-x-auto overscroll-x-contain"
        onKeyDown={handleKey}
        onWheel={scrollSideways}
      >
        {sessions.map((session) => (
          <div key={session.id} data-sortable-tab-id={session.id} className="session-tab-slot">
            <SessionTab
              session={session}
              isTabStop={session.id === activeId}
              hasOtherTabs={ids.length > 1}
              commands={commands}
              editor={session.id === currentId ? editor : null}
            />
          </div>
        ))}
        <LeftDrafts />
        {isLoose && (
          <div data-sortable-tab-id={looseId} className="session-tab-slot">
            <TabShape isActive onClick={useUIStore.getState().closeMainSurfaces}>
              <div id={sessionTabId(looseId)} role="tab" aria-selected tabIndex={0} className="session-tab-title">
                <bdi className="truncate">{looseTitle}</bdi>
              </div>
              {canLeaveDraft && (
                <div className="session-tab-controls">
                  <CloseTabButton title={looseTitle} isActive onClose={leaveDraft} />
                </div>
              )}
            </TabShape>
          </div>
        )}
      </ScrollShadow>
      <TabSorting ids={ids} listRef={listRef} handlersRef={dragHandlers} />
    </>
  )
}
