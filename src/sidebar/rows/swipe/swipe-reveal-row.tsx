import { useEffect, useLayoutEffect, useRef, useState, type MouseEvent, type ReactNode, type TouchEvent, type TransitionEvent } from 'react'
import { create } from 'zustand'
import { useI18n } from '../../../i18n/i18n-provider'
import { useSidebarSelectionStore } from '../../../sessions/lists/sidebar-selection-store'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { type FindFocus, useRowFocus } from '../../../ui/row-focus'
import './swipe-reveal-row.css'

/** The row whose buttons show. */
const useOpenRow = create<{ key: string | null }>()(() => ({ key: null }))

const buttonWidth = 46
/** In pixels. Until then it may still become a scroll. */
const lockDistance = 8

export type RowAction = { icon: IconName; label: string; isDestructive?: boolean; run(findFocus: FindFocus): void }

type SwipeRevealRowProps = {
  rowKey: string
  /** What the row stands for: its buttons lie beside no text. */
  name: string
  /** With none of them the row stays where it is. */
  actions: readonly RowAction[]
  /** While buttons show anywhere, a tap on the row only puts them away. */
  isHeader?: boolean
  children: ReactNode
}

/** A row that a finger pushes aside: below it lie buttons for what is done with it most. */
export function SwipeRevealRow({ rowKey, name, actions, isHeader = false, children }: SwipeRevealRowProps) {
  const { t, direction } = useI18n()
  const isOpen = useOpenRow(({ key }) => key === rowKey)
  const isSelecting = useSidebarSelectionStore((state) => state.enabled)
  const [isTouched, setTouched] = useState(false)
  const width = actions.length * buttonWidth
  const contentRef = useRef<HTMLDivElement>(null)
  const { findFocus, ...focus } = useRowFocus(contentRef)
  const drag = useRef<{ x: number; y: number; offset: number | null } | null>(null)
  const sign = direction === 'rtl' ? -1 : 1

  // Straight to the element: nothing is drawn anew while the finger moves.
  const moveTo = (offset: number, isAnimated: boolean) => {
    const { style } = contentRef.current!
    style.transition = isAnimated ? '' : 'none'
    style.transform = offset === 0 ? '' : `translateX(${offset * sign}px)`
  }
  useLayoutEffect(() => {
    // Sessions at work are drawn anew at any time, and the finger keeps the row.
    if (typeof drag.current?.offset !== 'number') moveTo(isOpen ? width : 0, true)
  })
  useEffect(() => () => close(rowKey), [rowKey])

  const start = ({ touches, target }: TouchEvent) => {
    const finger = touches[0]
    // In a text field a finger moves the cursor.
    const isInField = target instanceof HTMLInputElement
    const mayDrag = touches.length === 1 && !isSelecting && !isInField && width > 0
    drag.current = mayDrag && finger ? { x: finger.clientX, y: finger.clientY, offset: null } : null
  }
  const move = ({ touches }: TouchEvent) => {
    const { current } = drag
    const finger = touches[0]
    if (!current || !finger) return
    const way = (finger.clientX - current.x) * sign
    const isSideways = Math.abs(way) >= lockDistance && Math.abs(way) > Math.abs(finger.clientY - current.y)
    if (current.offset === null && !isSideways) return
    if (current.offset === null) setTouched(true)
    current.offset = Math.min(width, Math.max(0, (isOpen ? width : 0) + way))
    moveTo(current.offset, false)
  }
  const end = () => {
    const offset = drag.current?.offset ?? null
    drag.current = null
    if (offset === null) return
    const opens = offset > width / 2
    moveTo(opens ? width : 0, true)
    if (opens) useOpenRow.setState({ key: rowKey })
    else close(rowKey)
  }
  /** Colours within the row change slowly, too, and say so here. */
  const endTransition = ({ target, currentTarget }: TransitionEvent) => {
    if (target === currentTarget && !isOpen && !drag.current) setTouched(false)
  }
  /** Whoever taps beside the buttons wants the row back, and not what it does else. */
  const closeInstead = (event: MouseEvent) => {
    const { key } = useOpenRow.getState()
    if (key === null || (key !== rowKey && !isHeader)) return
    event.stopPropagation()
    event.preventDefault()
    close(key)
  }
  const press = ({ run }: RowAction) => {
    close(rowKey)
    run(findFocus)
  }
  return (
    // The sheet around it moves up and down only, and leaves it what goes sideways.
    <div
      data-base-ui-swipe-ignore="x"
      className="mv-reveal-row"
      onTouchStart={start}
      onTouchMove={move}
      onTouchEnd={end}
      onTouchCancel={end}
      {...focus}
    >
      {(isOpen || isTouched) && (
        <div className="mv-reveal-row-actions" inert={!isOpen} style={{ width }}>
          {actions.map((action) => (
            <ActionButton
              key={action.icon}
              {...action}
              label={t('sessions.sidebar.swipedRow.action', { action: action.label, name })}
              onPress={() => press(action)}
            />
          ))}
        </div>
      )}
      <div ref={contentRef} className="mv-reveal-row-content" onClickCapture={closeInstead} onTransitionEnd={endTransition}>
        {children}
      </div>
    </div>
  )
}

function close(rowKey: string): void {
  if (useOpenRow.getState().key === rowKey) useOpenRow.setState({ key: null })
}

function ActionButton({ icon, label, isDestructive = false, onPress }: RowAction & { onPress(): void }) {
  return (
    <button
      type="button"
      aria-label={label}
      className={mergeClassNames('grid place-items-center active:bg-active', isDestructive ? 'text-error' : 'text-muted-foreground')}
      onClick={onPress}
    >
      <Icon name={icon} className="size-4.5" />
    </button>
  )
}
