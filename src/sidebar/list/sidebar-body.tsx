/*
 * Builds the scrolling middle of the sidebar and joins its data to its view. In each render the
 * session list passes projects and branches through sections into one row model, which then feeds
 * the visible rows, the match count, the selection and the prefetch of neighbours. Whether the
 * list is in use is worked out first, because projects, sections and the sessions in sight all
 * depend on it. The scroll element is null in the first render, and those who receive it must cope
 * with that.
 */
import { memo, useEffect, useLayoutEffect, useRef, useState, type ComponentProps, type RefObject } from 'react'
import { useCurrentBranchByDirectory } from '../../git/state/use-branches'
import { useI18n } from '../../i18n/i18n-provider'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useSidebarSelectionStore } from '../../sessions/lists/sidebar-selection-store'
import { lateModule, useLateModule } from '../../ui/late-module'
import { lateView } from '../../ui/late-view'
import { Placeholder } from '../../ui/placeholder'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import type { SidebarProject } from '../model/sidebar-group'
import type { SidebarRow } from '../model/sidebar-row'
import { RowClock } from '../rows/row-content'
import { noSelectionSource, SelectionSourceContext } from '../rows/selection/selection-entries'
import { dropUnlisted, type SelectionSource } from '../rows/selection/selection-rules'
import { sessionPrefetch } from '../session-prefetch'
import { useSidebarOptions } from '../sidebar-options'
import { useSidebarProjects } from '../sidebar-projects'
import { setSearchMatchCount } from '../../shell/sidebar-view-store'
import { useMissingFolderChecks } from './missing-folders'
import { ProjectSessionMemory } from './project-session-memory'
import { SidebarProjectsList } from './projects-list'
import { useSessionsInSight } from './sessions-in-sight'
import { useArchivedSessionFolders } from './use-archived-folders'
import { useProjectRepoStatus } from './use-project-repo-status'
import { useProjectSections } from './use-project-sections'
import { useRowModel } from './use-row-model'
import { useListInUse } from './use-steady-ranks'

const WaitingOutOfSight = lateView(() => import('./waiting-out-of-sight').then((module) => module.WaitingOutOfSight), {
  isInFirstPicture: true,
})

type BodyProps = { isVisible: boolean; showOnlyMainWorkspace: boolean }

/** Everything between toolbar and footer. */
export function SessionSidebarBody(props: BodyProps) {
  const scrollRef = useRef<HTMLDivElement>(null)
  const [scrollElement, setScrollElement] = useState<HTMLElement | null>(null)
  // Not while it is put into the page: React would draw the list again before the first picture is painted.
  useEffect(() => setScrollElement(scrollRef.current), [])
  // Shared through the context as a ref: SessionList replaces its content after a change of the
  // model, and doing so draws none of the readers again.
  const selectionRef = useRef(noSelectionSource)
  return (
    <SelectionSourceContext value={selectionRef}>
      <SidebarBulkActions />
      <ScrollableOverlay
        ref={scrollRef}
        outerClassName="min-h-0 grow"
        className="[overflow-anchor:none]"
        disableHorizontal
        useScrollShadow
        scrollShadowSize={40}
        hideTopScrollShadow
      >
        <RowClock>
          <SessionList {...props} {...{ scrollElement, selectionRef }} />
        </RowClock>
      </ScrollableOverlay>
      {!props.showOnlyMainWorkspace && <WaitingOutOfSight scrollElement={scrollElement} />}
    </SelectionSourceContext>
  )
}

const lateBulkActions = lateModule(() => import('../rows/selection/bulk-actions'))

function SidebarBulkActions() {
  const isSelecting = useSidebarSelectionStore((state) => state.enabled)
  // The bar's module is loaded apart from the sidebar, so selecting can be on while there is no
  // bar to show yet.
  const bulk = useLateModule(lateBulkActions, isSelecting)
  // While nothing is selected or the module is not there, this gives false or an empty value,
  // which React draws as nothing.
  return isSelecting && bulk && <bulk.SidebarBulkActionsBar />
}

/** In milliseconds. A server that takes longer to list its sessions has its projects all the same. */
const longestFirstListing = 8_000

type SessionListProps = BodyProps & Omit<ComponentProps<typeof SidebarProjectsList>, 'model'> & { selectionRef: RefObject<SelectionSource> }

/** This component runs with every change of a session, and lets only what changed be drawn. */
function SessionList({ isVisible, showOnlyMainWorkspace, scrollElement, selectionRef }: SessionListProps) {
  const { t } = useI18n()
  const { mobileVariant } = useSidebarOptions()
  const isFirstListing = useGlobalSessions((state) => state.isFirstListing)
  // A sheet is open only while somebody chooses. What the last visit has left is no order to choose from.
  const hasLoaded = useGlobalSessions((state) => state.hasLoaded)
  // The hook comes first in the expression, so it runs in every render. A mobile sheet counts as
  // in use only once the sessions have loaded; until then the order may still settle.
  const isInUse = useListInUse(scrollElement) || (mobileVariant && hasLoaded)
  const projects = useSidebarProjects(isInUse)
  const gitBranches = useCurrentBranchByDirectory()
  const sections = useProjectSections(projects, gitBranches, isInUse)
  // Ends the busy placeholder after 8,000 ms at the latest. If the flag falls after 3,000 ms, the
  // cleanup stops the timer; if it is still set at 8,000 ms, the list is shown with what has come
  // so far.
  useEffect(() => {
    if (!isFirstListing) return
    const timer = setTimeout(() => useGlobalSessions.setState({ isFirstListing: false }), longestFirstListing)
    return () => clearTimeout(timer)
  }, [isFirstListing])
  // The call inside the object is a hook like the others, so it must not become conditional. While
  // the list is in use its set only grows, which keeps rows from vanishing under the pointer.
  const model = useRowModel({ ...sections, projects, gitBranches, showOnlyMainWorkspace, idsInSight: useSessionsInSight(isInUse) })
  useArchivedSessionFolders(sections.projectSections)
  useLayoutEffect(() => setSearchMatchCount(model.searchMatchCount), [model.searchMatchCount])
  // The new entries are put in place first, since dropUnlisted is given that same object to
  // compare the selection with. As a layout effect it is done before the new rows are painted.
  useLayoutEffect(() => {
    selectionRef.current = { entries: model.selectionEntries, descendantIds: model.selectionDescendantIds }
    dropUnlisted(selectionRef.current)
  }, [model, selectionRef])
  return (
    <>
      <ProjectChecks {...{ projects, isVisible }} />
      {isFirstListing ? (
        // Each list that comes would push down all projects below it.
        <Placeholder isBusy>{t('sessions.sidebar.group.empty.loadingSessions')}</Placeholder>
      ) : (
        <SidebarProjectsList {...{ model, scrollElement }} />
      )}
      <ProjectSessionMemory {...sections} />
      {isVisible && <NeighbourPrefetch rows={model.rows} />}
    </>
  )
}

/** What git and the disk say about the projects. */
const ProjectChecks = memo(function ProjectChecks({ projects, isVisible }: { projects: readonly SidebarProject[]; isVisible: boolean }) {
  // Both checks sit in a memoised component that draws nothing, so a change of a session that
  // leaves the projects array and visibility as they were does not run them again.
  useProjectRepoStatus(projects, isVisible)
  useMissingFolderChecks(projects, isVisible)
  return null
})

/** The session on screen has the network to itself for this long. */
const neighbourDelay = 800

/**
 * Looks past headers and other rows on both sides. In the rows header, A, status, B, C, session B
 * has index 3: the last session in rows 0 to 2 is A, and the first from row 4 on is C.
 */
function findNeighbours(rows: readonly SidebarRow[], sessionId: string): { id: string; directory: string }[] {
  const index = rows.findIndex((row) => row.kind === 'session' && row.node.session.id === sessionId)
  // A session without a row has no neighbours. Without this return, slice(0, -1) would go through
  // nearly the whole list and name an unrelated session.
  if (index < 0) return []
  const isSession = (row: SidebarRow) => row.kind === 'session'
  const neighbours = [rows.slice(0, index).findLast(isSession), rows.slice(index + 1).find(isSession)]
  // At either end of the list one side is undefined and drops out, so the answer has two, one or
  // no entries.
  return neighbours.flatMap((row) => (row ? { id: row.node.session.id, directory: row.node.session.directory } : []))
}

/** Whoever goes through the list opens the session above or below next. A window that only starts loads nothing for that. */
function NeighbourPrefetch({ rows }: { rows: readonly SidebarRow[] }) {
  const currentId = useSessionUiStore((state) => state.currentSessionId)
  // A text compares by value. A new rows array with the same neighbours therefore leaves the
  // effect below alone and does not start its delay again.
  const targets = JSON.stringify(currentId ? findNeighbours(rows, currentId) : [])
  // Keeps the session that was current at the first render; later values are not taken over.
  const [firstId] = useState(currentId)
  const hasMoved = currentId !== firstId
  // Has only a cleanup: it resets the prefetch when another session becomes current and when this
  // component goes away.
  useEffect(() => () => sessionPrefetch.reset(), [currentId])
  useEffect(() => {
    if (!hasMoved) return undefined
    // The 800 ms begin anew when the session or its neighbours change. Somebody who steps through
    // three sessions 300 ms apart thus schedules only the neighbours of the last.
    const timer = setTimeout(() => {
      for (const target of JSON.parse(targets) as { id: string; directory: string }[]) sessionPrefetch.schedule(target, 'neighbor')
    }, neighbourDelay)
    return () => clearTimeout(timer)
  }, [currentId, targets, hasMoved])
  return null
}
