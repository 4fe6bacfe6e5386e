import { useCallback, useId, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../class-names'
import { TabButton } from './sortable-tab'
import { TabSorting, type TabDragHandlers } from './sortable-tab-drag'
import { tabText, type SortableTabItem } from './sortable-tab-item'
import { handleTabKeys } from './sortable-tab-keys'
import { TabList } from './sortable-tab-list'
import { isPillLook, tabFrameClasses, type TabLook } from './sortable-tab-look'
import { TabMenuArea } from './sortable-tab-menu'

export type TabMenuInfo = { id: string; index: number; isActive: boolean; allIds: string[]; close: () => void }

export type SortableTabsStripProps = TabDragHandlers &
  Partial<Pick<TabLook, 'variant' | 'layoutMode' | 'pillSize'>> & {
    items: readonly SortableTabItem[]
    activeId?: string | null
    onSelect: (id: string) => void
    /** Makes tabs closable. */
    onClose?: (id: string) => void
    onDoubleClickTab?: (id: string) => void
    /** The items of a tab's context menu; nothing for none. */
    tabContextMenu?: (info: TabMenuInfo) => ReactNode
    className?: string

    // Only for pills
    animateActivePill?: boolean
    /** Moves the pill without a layer of its own. */
    nonCompositedIndicator?: boolean
    inactiveTabsIconOnly?: boolean
    iconOnly?: boolean
    /** The track is as wide as its tabs. */
    intrinsicWidth?: boolean
    activePillInsetClassName?: string
    activePillButtonClassName?: string
  }

/**
 * A strip of tabs: a switch between a few views, or a set of open documents. It changes nothing by itself, it tells what the
 * user did. With `onReorder` its tabs can be moved.
 */
export function SortableTabsStrip(props: SortableTabsStripProps) {
  const {
    items,
    onClose,
    onReorder,
    tabContextMenu,
    layoutMode = 'scrollable',
    variant = 'default',
    pillSize = 'toolbar',
    className,
  } = props
  const activeId = props.activeId ?? undefined
  const { t, direction } = useI18n()
  const isPhone = useUIStore((state) => state.isMobile)
  const isTouch = useDeviceInfo().isTablet || isPhone
  const look = useMemo<TabLook>(() => ({ variant, layoutMode, pillSize, isPhone }), [variant, layoutMode, pillSize, isPhone])
  const isPill = isPillLook(look)
  const listRef = useRef<HTMLDivElement>(null)
  const ids = useStableIds(items)
  const [announcement, setAnnouncement] = useState('')
  const hintId = useId()

  // Tabs are drawn anew only when something of theirs changes, so their handlers stay the same and look up the owner's.
  const ownerRef = useRef(props)
  useLayoutEffect(() => {
    ownerRef.current = props
  })
  const select = useCallback((id: string) => ownerRef.current.onSelect(id), [])
  const doubleClick = useCallback((id: string) => ownerRef.current.onDoubleClickTab?.(id), [])
  const close = useCallback((id: string) => ownerRef.current.onClose?.(id), [])

  const isClosable = ({ closable }: SortableTabItem) => onClose !== undefined && closable !== false
  const tabStop = activeId !== undefined && ids.includes(activeId) ? activeId : ids[0]

  const tabs = items.map((item) => {
    const isActive = item.id === activeId
    const isWide = isPill && Boolean(props.inactiveTabsIconOnly) && isActive
    const isIconOnly = isPill && Boolean(item.icon) && Boolean(props.iconOnly || (props.inactiveTabsIconOnly && !isActive))
    const frameClasses = tabFrameClasses(look, { hasFolder: Boolean(item.labelFolder), isIconOnly, isWide })
    return (
      <div key={item.id} data-sortable-tab-id={item.id} className={frameClasses}>
        <TabButton
          item={item}
          isActive={isActive}
          isIconOnly={isIconOnly}
          isTabStop={item.id === tabStop}
          isTouch={isTouch}
          look={look}
          className={isPill ? props.activePillButtonClassName : undefined}
          hintId={onReorder && hintId}
          onSelect={select}
          onDoubleClick={doubleClick}
          onClose={isClosable(item) ? close : undefined}
        />
      </div>
    )
  })

  const handleKeys = (event: KeyboardEvent) => {
    const moveAndTell = (id: string, overId: string) => {
      onReorder?.(id, overId)
      const label = items
        .filter((item) => item.id === id)
        .map(tabText)
        .join()
      setAnnouncement(t('sortableTabsStrip.aria.moved', { label, position: ids.indexOf(overId) + 1, count: ids.length }))
    }
    const canClose = (id: string) => items.some((item) => item.id === id && isClosable(item))
    handleTabKeys(event, { ids, direction, listRef, move: onReorder && moveAndTell, canClose, close })
  }

  const menuOf = (id: string) => {
    const index = ids.indexOf(id)
    return index >= 0 && tabContextMenu?.({ id, index, isActive: id === activeId, allIds: ids, close: () => close(id) })
  }

  return (
    <TabMenuArea menuOf={tabContextMenu && !isPhone ? menuOf : undefined}>
      <div className={mergeClassNames('relative flex min-w-0', className)}>
        <TabList {...props} listRef={listRef} ids={ids} activeId={activeId} look={look} onKeyDown={handleKeys}>
          {tabs}
        </TabList>
        {onReorder && (
          <>
            <TabSorting ids={ids} listRef={listRef} handlersRef={ownerRef} />
            <span id={hintId} hidden>
              {t('sortableTabsStrip.aria.moveHint')}
            </span>
            <span role="status" className="sr-only">
              {announcement}
            </span>
          </>
        )}
      </div>
    </TabMenuArea>
  )
}

/** The ids of the tabs: the same list as before as long as they are the same in the same order. */
function useStableIds(items: readonly SortableTabItem[]): string[] {
  const text = JSON.stringify(items.map(({ id }) => id))
  return useMemo(() => JSON.parse(text) as string[], [text])
}
