import { memo, type MouseEvent, type ReactNode, type SyntheticEvent } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../class-names'
import { findFirstHalf } from '../double-click'
import { Icon } from '../icons/icon'
import { keepFocus } from '../keep-focus'
import { tabText, type SortableTabItem } from './sortable-tab-item'
import { isPillLook, tabButtonClasses, type TabLook } from './sortable-tab-look'

/** In milliseconds. A close control shows as the pointer arrives: a press that comes sooner was meant for the tab. */
const aimingTime = 300
/** When the pointer came to the tab that it is on. */
let arrivedAt = 0
/** Whether the last press of a close control closed something. */
let hasClosed = false

type TabButtonProps = {
  item: SortableTabItem
  isActive: boolean
  isIconOnly: boolean
  /** The one tab that the Tab key reaches; arrow keys lead to the others. */
  isTabStop: boolean
  isTouch: boolean
  look: TabLook
  className?: string
  hintId?: string
  onSelect: (id: string) => void
  onDoubleClick: (id: string) => void
  /** Only for tabs that can be closed. */
  onClose?: (id: string) => void
}

export const TabButton = memo(function TabButton(props: TabButtonProps) {
  const { item, isActive, isIconOnly, isTabStop, isTouch, look, className, hintId, onSelect, onDoubleClick, onClose } = props
  const title = item.title ?? item.label
  const close = onClose && <CloseControl item={item} onClose={onClose} />
  return (
    <button
      type="button"
      role="tab"
      aria-selected={isActive}
      // Without a name of its own it would also be called by what its close control does.
      aria-label={isIconOnly ? title : tabText(item)}
      aria-describedby={hintId}
      tabIndex={isTabStop ? 0 : -1}
      title={title}
      className={mergeClassNames(
        'group/tab flex w-full min-w-0 items-center gap-1.5 text-ui whitespace-nowrap text-muted-foreground outline-offset-[-2px] select-none',
        'hover:text-foreground aria-selected:text-foreground',
        tabButtonClasses(look),
        className,
      )}
      onPointerEnter={({ timeStamp }) => {
        // Where the control shows all the time, it can be aimed at from afar.
        arrivedAt = isActive || isTouch ? 0 : timeStamp
      }}
      onClick={(event) => isForTab(event) && onSelect(item.id)}
      onDoubleClick={(event) => isForTab(event) && onDoubleClick(item.id)}
      {...(onClose && middleClick(() => onClose(item.id)))}
    >
      {item.icon && (
        <TabIcon isActive={isActive && !isPillLook(look)} close={!isTouch && close}>
          {item.icon}
        </TabIcon>
      )}
      {!isIconOnly && (
        <span
          dir="auto"
          className={mergeClassNames('truncate', isPillLook(look) && 'animated-tabs__label', item.preview && 'px-0.5 italic')}
        >
          <TabPathLabel item={item} />
        </span>
      )}
      {close && (isTouch || !item.icon) && (
        <span
          className={mergeClassNames('-me-1 flex', !isTouch && 'opacity-0 group-hover/tab:opacity-100 group-aria-selected/tab:opacity-100')}
        >
          {close}
        </span>
      )}
    </button>
  )
})

/** What the first half of a double click has opened may bring a tab under the pointer. */
function isForTab(event: MouseEvent): boolean {
  const firstHalf = findFirstHalf(event)
  return !firstHalf || event.currentTarget.contains(firstHalf)
}

type TabIconProps = { isActive: boolean; close: ReactNode; children: ReactNode }

/** A tab that can be closed shows how in the place of its icon, so that it keeps its width. */
function TabIcon({ isActive, close, children }: TabIconProps) {
  return (
    <span className={mergeClassNames('relative grid size-4 shrink-0 place-items-center', isActive && 'text-primary')}>
      <span className={mergeClassNames('grid', close && 'group-hover/tab:opacity-0')}>{children}</span>
      {close && <span className="absolute -inset-0.5 text-foreground opacity-0 group-hover/tab:opacity-100">{close}</span>}
    </span>
  )
}

/** Lies inside the tab's button, so it is none itself: the keyboard closes a tab with Delete. */
function CloseControl({ item, onClose }: { item: SortableTabItem; onClose: (id: string) => void }) {
  const { t } = useI18n()
  const label = item.closeLabel ?? t('sortableTabsStrip.aria.close', { label: item.label })
  return (
    <span
      role="button"
      aria-label={label}
      title={label}
      // A finger reaches it beside itself, too.
      className="relative grid size-5 place-items-center rounded-sm hover:bg-hover active:bg-active pointer-coarse:after:absolute pointer-coarse:after:-inset-3"
      onClick={(event) => {
        // A screen reader presses without a pointer.
        const isAimed = event.detail === 0 || event.timeStamp - arrivedAt >= aimingTime
        // The second press of a double click means what the first one did, however slow it is. Whoever closes several in a row rests in
        // one place, and the next tab comes to them.
        if (event.detail < 2) hasClosed = isAimed
        // Then the press goes on to the tab.
        if (!hasClosed) return
        event.stopPropagation()
        onClose(item.id)
      }}
      onDoubleClick={stop}
      onPointerDown={stop}
      // Whoever clears up beside what they write goes on with that.
      onMouseDown={keepFocus}
      data-no-drag
    >
      <Icon name="close" className="size-3.5" />
    </span>
  )
}

function stop(event: SyntheticEvent): void {
  event.stopPropagation()
}

function middleClick(act: () => void) {
  const isMiddle = (event: MouseEvent) => event.button === 1
  return {
    // Otherwise the browser begins to scroll with the mouse, and whoever writes elsewhere leaves that for the tab's menu.
    onMouseDown: (event: MouseEvent) => {
      if (event.button > 0) event.preventDefault()
    },
    onAuxClick: (event: MouseEvent) => {
      if (!isMiddle(event)) return
      event.preventDefault()
      event.stopPropagation()
      act()
    },
  }
}

/** A tab's label. A folder before it makes a path, which runs from left to right in every language. */
function TabPathLabel({ item: { label, labelFolder } }: { item: SortableTabItem }) {
  if (!labelFolder) return label
  return (
    <span dir="ltr">
      <span className="text-faint-foreground">{labelFolder}/</span>
      {label}
    </span>
  )
}
