/*
 * Renders the tablist element and looks after its scroll position and the pressed tab. An effect
 * watches the sizes of the row and its children and brings the active tab into view through
 * showTab, while pointer events record a pressed id that goes to TabIndicator along with the
 * active one. Keys are left to the caller's onKeyDown.
 */
import { useEffect, useState, type KeyboardEvent, type ReactNode, type RefObject } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../class-names'
import { useScrollShadow } from '../scrolling/scroll-shadow'
import { TabIndicator } from './sortable-tab-indicator'
import { showTab, tabIdOfTarget } from './sortable-tab-item'
import { isPillLook, type TabLook } from './sortable-tab-look'

type TabListProps = {
  listRef: RefObject<HTMLDivElement | null>
  ids: string[]
  activeId?: string
  look: TabLook
  animateActivePill?: boolean
  nonCompositedIndicator?: boolean
  intrinsicWidth?: boolean
  activePillInsetClassName?: string
  onKeyDown: (event: KeyboardEvent) => void
  children: ReactNode
}

/** The row that the tabs lie in: it scrolls to the active one and marks it. */
export function TabList(props: TabListProps) {
  const {
    listRef,
    ids,
    activeId,
    look,
    animateActivePill,
    nonCompositedIndicator,
    intrinsicWidth,
    activePillInsetClassName,
    onKeyDown,
    children,
  } = props
  const { t } = useI18n()
  const [pressedId, setPressedId] = useState<string | null>(null)
  const isPill = isPillLook(look)
  const isScrollable = look.layoutMode === 'scrollable'

  useScrollShadow(listRef, { orientation: 'horizontal', offset: 1, isEnabled: isScrollable })
  useEffect(() => {
    const list = listRef.current
    if (!isScrollable || !list) return
    // Where this effect last left the row. If that was 120 and scrollLeft is now 300, the row has
    // been scrolled since, so a growing title alone doesn't pull it back; a resize of the row
    // itself still does.
    let shownAt = 0
    // Tells of the sizes at once, and again when there is less room or a title has grown.
    const resizes = new ResizeObserver((changes) => {
      // Titles change by themselves: whoever has scrolled to other tabs stays there.
      if (list.scrollLeft !== shownAt && changes.every(({ target }) => target !== list)) return
      showTab(list, activeId)
      shownAt = list.scrollLeft
    })
    // Takes the children present when the effect runs; ids.length is a dependency so that an added
    // tab gets observed too.
    for (const element of [list, ...list.children]) resizes.observe(element)
    return () => resizes.disconnect()
  }, [listRef, activeId, isScrollable, ids.length])

  return (
    <div
      ref={listRef}
      role="tablist"
      aria-label={t('sortableTabsStrip.aria.tabs')}
      data-scroll-shadow={isScrollable}
      data-orientation="horizontal"
      className={mergeClassNames(
        'relative flex min-w-0 grow',
        isScrollable && 'overlay-scrollbar-container scroll-px-8 overflow-x-auto overscroll-x-contain',
        isPill ? '[--scroll-shadow-size:2rem]' : '[--scroll-shadow-size:1.5rem]',
        isPill && 'mv-recessed pill-tabs__track gap-0.5 rounded-md bg-foreground/4',
        isPill && (activePillInsetClassName ?? 'p-0.5'),
        isPill && (intrinsicWidth ? 'grow-0' : 'pill-tabs__track--measured'),
      )}
      onKeyDown={onKeyDown}
      onPointerDown={(event) => {
        // Only the primary button counts, and a press beside the tabs gives null.
        if (event.button === 0) setPressedId(tabIdOfTarget(event.target))
      }}
      onPointerUp={() => setPressedId(null)}
      onPointerCancel={() => setPressedId(null)}
      onPointerOut={(event) => {
        // This event also bubbles up when the pointer passes between parts of one tab, say from
        // icon to label. Comparing ids keeps the press then, and drops it once the pointer reaches
        // another tab or leaves them all.
        if (pressedId !== null && tabIdOfTarget(event.relatedTarget) !== pressedId) setPressedId(null)
      }}
    >
      <TabIndicator
        listRef={listRef}
        ids={ids}
        activeId={activeId}
        pressedId={pressedId}
        isPill={isPill}
        isAnimated={animateActivePill ?? isPill}
        isComposited={!nonCompositedIndicator}
      />
      {children}
    </div>
  )
}
