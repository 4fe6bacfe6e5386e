/*
 * Builds the rail: a chat button, a sortable button for each visible surface, and one that opens
 * the choice of panels. A press goes through one handler that weighs whether the panel is closed,
 * covered by another or in sight, and then opens, uncovers or closes it. Dragging along the rail
 * saves a new order, while dragging off it hands over to the surface drag, which docks the panel
 * elsewhere. The rail also closes the pull request list once source control is gone.
 */
import { useEffect, useLayoutEffect, useRef, type ReactNode } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { askForFocusAfterPress } from '../../../shell/awaited-focus'
import { contextPanelDirectoryKey } from '../../../shell/context-panel/context-panel'
import type { ContextRailSurface } from '../../../shell/context-panel/context-rail'
import { type ContextZone, contextZones, zoneOfSurface } from '../../../shell/context-panel/context-surfaces'
import { setSurfaceNotices, useRailFacts } from '../../../shell/context-panel/rail-facts-store'
import { moveItem } from '../../../shell/move-item'
import { showChat } from '../../../shell/show-chat'
import { getOpenMainSurface } from '../../../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../../../shell/ui-store'
import { useIsAwaited } from '../../../sidebar/list/sessions-in-sight'
import { mergeClassNames } from '../../../ui/class-names'
import { IconButton } from '../../../ui/icon-button'
import { Icon } from '../../../ui/icons/icon'
import { SortableList } from '../../../ui/sorting/sortable-list'
import { awaitChatFolder } from '../await-chat-folder'
import type { Point } from '../dragging/drop-targets'
import { startSurfaceDrag } from '../dragging/surface-drag'
import { uncoverSurface, useCoveringZone, useZoneViews } from '../zones/zone-view'
import { ContextRailButton, railButtonLook } from './context-rail-button'
import { railBadge } from './rail-badge'
import { railSurfaceLabel, useOrderedRailSurfaces, useVisibleRailSurfaces } from './rail-surfaces'
import { useOrderHints } from './use-order-hints'

/** As in panels.css: a phone held upright. */
const barBelow = '(pointer: coarse) and (width < 500px)'

/** A button for each panel there is. */
export function RailButtons({ directory }: { directory: string }) {
  const { t, direction } = useI18n()
  const surfaces = useVisibleRailSurfaces(directory)
  const views = useZoneViews(directory)
  const { changedFiles, notices } = useRailFacts()
  // While hints are on, the first ten buttons show 1 to 9 and then 0; later ones get none.
  const hasHints = useOrderHints()
  const isPageOpen = useUIStore((state) => getOpenMainSurface(state) !== null)
  useClosedPullRequests(directory)

  const coveringZone = useCoveringZone(directory)
  const directoryKey = contextPanelDirectoryKey(directory)
  const isPhone = useUIStore((state) => state.isMobile)
  // Closed zones add nothing, and an open one adds the mode of its active tab.
  const listModes = (zones: readonly ContextZone[]) => zones.flatMap((zone) => (views[zone].isOpen ? views[zone].activeTab!.mode : []))
  const activeModes = listModes(contextZones)
  // Used for the highlight alone: on a phone one panel can cover the others, so just the covering
  // zone counts. The press handler goes by activeModes instead, where a covered panel still counts
  // as open.
  const modesInSight = isPhone && coveringZone ? listModes([coveringZone]) : activeModes
  const hasJustMoved = useRecentMove(surfaces.map(({ id }) => id).join())
  const select = ({ mode }: ContextRailSurface) => {
    // Asked at the moment of the press, so turning the phone takes effect without a render.
    const isInBar = matchMedia(barBelow).matches
    if (isInBar && hasJustMoved()) return
    const { toggleContextSurface, showContextSurface, setContextEditorVisible } = useUIStore.getState()
    // A press clears the notices of this panel, even if it goes on to close it.
    setSurfaceNotices(mode, 0)
    const isOpening = !activeModes.includes(mode)
    // If the chat's folder is still awaited, the callback opens the panel once it is found, and
    // nothing may be toggled for the present folder.
    if (isOpening && awaitChatFolder(mode, (found) => showContextSurface(found, mode))) return askForFocusAfterPress(mode)
    // Must come before the choice below: a press that uncovered a panel is used up by that, and
    // toggling as well would close what was just brought to sight.
    const wasCovered = uncoverSurface(directory, mode)
    // In the bar below, the chat has a button, too. A second tap leads from a file back to the list, and from nowhere else away.
    if (isOpening || !(wasCovered || isInBar)) toggleContextSurface(directory, mode)
    else if (isInBar && mode === 'file') setContextEditorVisible(false)
    // A press that closes a panel asks for no focus.
    if (isOpening || wasCovered) askForFocusAfterPress(mode)
  }
  return (
    <nav aria-label={t('contextRail.aria.rail')} className="mv-rail-buttons">
      <ChatButton directory={directory} isInSight={!isPageOpen && coveringZone === null} hasPanelBelow={views.bottom.isOpen} />
      <SortingArea surfaces={surfaces} directory={directory}>
        {surfaces.map((surface, index) => {
          const label = railSurfaceLabel(surface, t)
          const isActive = modesInSight.includes(surface.mode)
          return (
            <ContextRailButton
              key={surface.id}
              surface={surface}
              label={label}
              description={surface.descriptionKey && t(surface.descriptionKey)}
              isActive={isActive}
              badge={railBadge(surface, { changedFiles, notices, directoryKey, label, isActive, t })}
              digit={hasHints && index < 10 ? String((index + 1) % 10) : null}
              onSelect={select}
            />
          )
        })}
      </SortingArea>
      <IconButton
        icon="equalizer-2"
        label={t('contextRail.configure.open')}
        className="pointer-coarse:size-touch"
        tooltipSide={direction === 'rtl' ? 'right' : 'left'}
        onClick={() => useUIStore.getState().setPanelChoiceOpen(true)}
      />
    </nav>
  )
}

/** Whether a press now may have been aimed at the button that stood there before. `order` tells which buttons there are. */
function useRecentMove(order: string): () => boolean {
  // Starting at -Infinity makes the first set of buttons count as long settled, so presses right
  // after mounting are accepted.
  const moved = useRef({ order, at: -Infinity })
  // A layout effect notes the time before the new order is painted, so no press on the moved
  // buttons can come before it.
  useLayoutEffect(() => {
    if (moved.current.order !== order) moved.current = { order, at: performance.now() }
  }, [order])
  // Reads the ref when called, so handlers need no render to learn that time has passed: 320 ms
  // after a move it says true, at 500 ms false.
  return () => performance.now() - moved.current.at < 500
}

type ChatButtonProps = { directory: string; isInSight: boolean; hasPanelBelow: boolean }

/** Only phones show it: there a panel hides the chat, and with it what the agent asks. Gives the chat all of the screen. */
function ChatButton({ directory, isInSight, hasPanelBelow }: ChatButtonProps) {
  const { t } = useI18n()
  // The dot is for a chat that waits out of sight; one on screen needs no mark.
  const isAwaited = useIsAwaited('here') && !isInSight
  const show = () => {
    showChat()
    // A bottom panel would still take part of the screen after the chat is shown.
    if (hasPanelBelow) useUIStore.getState().closeContextZone(directory, 'bottom')
  }
  return (
    <button
      type="button"
      aria-label={isAwaited ? t('contextRail.chatAwaited') : undefined}
      aria-pressed={isInSight && !hasPanelBelow}
      className={mergeClassNames(railButtonLook, 'mv-rail-chat')}
      onClick={show}
    >
      <span
        className={mergeClassNames(
          'relative grid',
          isAwaited && 'after:absolute after:-end-1 after:-top-1 after:size-2 after:rounded-full after:bg-warning',
        )}
      >
        <Icon name="chat-4" className="size-4.5" />
      </span>
      <span className="mv-rail-name">{t('contextRail.chat')}</span>
    </button>
  )
}

type SortingAreaProps = { surfaces: ContextRailSurface[]; directory: string; children: ReactNode }

/** How far a button must leave the rail before it takes its panel with it. */
const leavingDistance = 16

/** Lets the buttons be sorted along the rail, and be dragged off it to dock their panel elsewhere. */
function SortingArea({ surfaces, directory, children }: SortingAreaProps) {
  const { t, direction } = useI18n()
  const ordered = useOrderedRailSurfaces()
  // An id without a visible button gives an empty label.
  const labelOf = (id: string) =>
    surfaces
      .filter((surface) => surface.id === id)
      .map((surface) => railSurfaceLabel(surface, t))
      .join()

  // Called when a button is taken. Null, when the button or the rail is gone, means there is
  // nothing to drag out.
  const dragOut = (id: string) => {
    const surface = surfaces.find((candidate) => candidate.id === id)
    const rail = document.querySelector('.mv-rail')?.getBoundingClientRect()
    if (!surface || !rail) return null
    const from = zoneOfSurface(useUIStore.getState().contextSurfaceZones, surface.mode)
    // The rail is at the right edge, or at the left where text runs from right to left, so leaving
    // means moving towards the middle. With its left edge at 1396, x must fall below 1380. Height
    // does not matter, and going back ends the drag to a zone.
    const hasLeft = ({ x }: Point) => (direction === 'rtl' ? x > rail.right + leavingDistance : x < rail.left - leavingDistance)
    return startSurfaceDrag({ mode: surface.mode, label: labelOf(id), from }, directory, hasLeft)
  }
  const sort = (id: string, overId: string) => {
    // Positions come from the full order rather than from the buttons drawn, so surfaces without a
    // button now are saved along with the rest.
    const ids = ordered.map((surface) => surface.id)
    useUIStore.getState().setContextRailOrder(moveItem(ids, ids.indexOf(id), ids.indexOf(overId)))
  }

  return (
    <SortableList ids={surfaces.map(({ id }) => id)} labelOf={labelOf} onSort={sort} dragOut={dragOut} className="mv-rail-sorted">
      {children}
    </SortableList>
  )
}

/** When the last account of a source host is gone, so is the list of pull requests. Single ones that are open stay. */
function useClosedPullRequests(directory: string) {
  // Compared with false itself, so a value that is not known yet closes nothing.
  const isGone = useRailFacts((state) => state.hasSourceControl === false)
  const views = useZoneViews(directory)
  // Stays undefined unless a pull request tab is the active one of an open zone; a list behind
  // another tab is left alone.
  const zone = contextZones.find((candidate) => views[candidate].isOpen && views[candidate].activeTab?.mode === 'pr')
  // A tab with a target path is a single pull request, and one of them is enough to keep the zone
  // open.
  const hasItem = zone !== undefined && views[zone].tabs.some((tab) => tab.mode === 'pr' && tab.targetPath !== null)
  const closeContextZone = useUIStore((state) => state.closeContextZone)
  // Closing the zone makes the lookup above come out undefined, so the effect does not repeat
  // itself.
  useEffect(() => {
    if (isGone && zone && !hasItem) closeContextZone(directory, zone)
  }, [isGone, zone, hasItem, directory, closeContextZone])
}
