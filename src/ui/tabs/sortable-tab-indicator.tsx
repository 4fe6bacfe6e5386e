import { useCallback, useEffect, useLayoutEffect, useRef, useState, type CSSProperties, type RefObject } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../class-names'
import { findTabElement } from './sortable-tab-item'
import './sortable-tab-strip.css'

type TabIndicatorProps = {
  listRef: RefObject<HTMLElement | null>
  ids: string[]
  activeId?: string
  /** The tab under a pressed pointer: the indicator leans towards it. */
  pressedId: string | null
  isPill: boolean
  isAnimated: boolean
  /** False: place it by offsets instead of a translation. */
  isComposited: boolean
}

const lean = 3
/** Tabs may change their widths with the active one. As long as that lasts, the indicator goes along smoothly. */
const moveTime = 300

type Place = { left: number; top: number; width: number; height: number }

/** Marks the active tab and glides to the next one. When the tabs themselves change it is there at once. */
export function TabIndicator({ listRef, ids, activeId, pressedId, isPill, isAnimated, isComposited }: TabIndicatorProps) {
  const { direction } = useI18n()
  const [place, setPlace] = useState<Place | null>(null)
  const [isMoving, setMoving] = useState(false)
  const seenRef = useRef<{ activeId?: string; ids: string[] } | null>(null)
  const movedAtRef = useRef(0)

  const measure = useCallback(() => {
    const next = placeOfTab(listRef.current, activeId)
    setPlace((current) => (isSamePlace(current, next) ? current : next))
  }, [listRef, activeId])
  // Any change of the strip may have moved its tabs.
  useLayoutEffect(measure)

  useLayoutEffect(() => {
    const seen = seenRef.current
    seenRef.current = { activeId, ids }
    const isSwitch = seen !== null && seen.activeId !== activeId && seen.ids === ids
    if (isSwitch) movedAtRef.current = performance.now()
    setMoving(isSwitch)
  }, [activeId, ids])

  const [seenPressedId, setSeenPressedId] = useState(pressedId)
  if (pressedId !== seenPressedId) {
    setSeenPressedId(pressedId)
    if (pressedId !== null) setMoving(true)
  }

  useEffect(() => {
    const sizes = new ResizeObserver(() => {
      if (performance.now() - movedAtRef.current > moveTime) setMoving(false)
      measure()
    })
    for (const element of [listRef.current, findTabElement(listRef.current, activeId)]) if (element) sizes.observe(element)
    return () => sizes.disconnect()
  }, [listRef, activeId, ids, measure])

  if (!place) return null
  const left = place.left + leanTowards(ids, activeId, pressedId) * (direction === 'rtl' ? -lean : lean)
  if (!isPill) {
    return (
      <div
        className={mergeClassNames(
          'mv-tab-indicator absolute bottom-0 left-0 h-[3px] rounded-t-sm bg-primary',
          isMoving && 'underline-tabs__indicator--is-animated',
        )}
        style={{ width: place.width, transform: `translateX(${left}px)` }}
      />
    )
  }
  const position: CSSProperties = isComposited ? { transform: `translate(${left}px, ${place.top}px)` } : { left, top: place.top }
  const animation = isComposited ? 'pill-tabs__indicator--is-animated' : 'pill-tabs__indicator--is-animated-layout'
  return (
    <div
      className={mergeClassNames(
        'mv-tab-indicator mv-raised absolute top-0 left-0 rounded-sm bg-background shadow-thumb dark:bg-elevated dark:ring-1 dark:ring-border',
        isAnimated && isMoving && animation,
      )}
      style={{ width: place.width, height: place.height, ...position }}
    />
  )
}

/** -1 towards the start of the list, 1 towards its end, 0 without another tab to lean to. */
function leanTowards(ids: string[], activeId: string | undefined, pressedId: string | null): number {
  if (pressedId === null || activeId === undefined || !ids.includes(pressedId) || !ids.includes(activeId)) return 0
  return Math.sign(ids.indexOf(pressedId) - ids.indexOf(activeId))
}

function placeOfTab(list: HTMLElement | null, id: string | undefined): Place | null {
  const tab = findTabElement(list, id)
  if (!tab) return null
  return { left: tab.offsetLeft, top: tab.offsetTop, width: tab.offsetWidth, height: tab.offsetHeight }
}

function isSamePlace(left: Place | null, right: Place | null): boolean {
  if (!left || !right) return left === right
  return left.left === right.left && left.top === right.top && left.width === right.width && left.height === right.height
}
