import { useEffect, useLayoutEffect, useRef, useState, type MouseEvent, type TouchEvent, type TransitionEvent } from 'react'
import { create } from 'zustand'
import { useI18n } from '../../../i18n/i18n-provider'
import { isSessionInWork } from '../../../sessions/metadata/session-work'
import { isUnpinnableSession } from '../../../sessions/lists/pinned-sessions-store'
import { useSidebarSelectionStore } from '../../../sessions/lists/sidebar-selection-store'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { requestSessionRemoval } from '../../dialogs/ask-first'
import type { SessionRow } from '../../model/sidebar-row'
import type { SessionRowFrameProps } from '../../sidebar-options'
import { directoryOfRow, useWorkTracking } from '../row-facts'
import { togglePin, toggleWorkState } from '../session-actions'
import './swiped-row.css'

/** The row whose buttons show. */
const useOpenRow = create<{ key: string | null }>()(() => ({ key: null }))

const buttonWidth = 52
/** In pixels. Until then it may still become a scroll. */
const lockDistance = 8

/** A row that a finger pushes aside: below it lie buttons for what is done with sessions most. */
export function SwipedRow({ row, onRename, findFocus, children }: SessionRowFrameProps) {
  const { direction } = useI18n()
  const isOpen = useOpenRow(({ key }) => key === row.key)
  const isSelecting = useSidebarSelectionStore((state) => state.enabled)
  const [isTouched, setTouched] = useState(false)
  const actions = useRowActions(row, { onRename, findFocus })
  const width = actions.length * buttonWidth
  const contentRef = useRef<HTMLDivElement>(null)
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
  useEffect(() => () => close(row.key), [row.key])

  const start = ({ touches, target }: TouchEvent) => {
    const finger = touches[0]
    // There it moves the cursor.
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
    if (opens) useOpenRow.setState({ key: row.key })
    else close(row.key)
  }
  /** Colours within the row change slowly, too, and say so here. */
  const endTransition = ({ target, currentTarget }: TransitionEvent) => {
    if (target === currentTarget && !isOpen && !drag.current) setTouched(false)
  }
  /** Whoever taps beside the buttons wants the row back, and not the session. */
  const closeInstead = (event: MouseEvent) => {
    if (!isOpen) return
    event.stopPropagation()
    event.preventDefault()
    close(row.key)
  }
  return (
    // The sheet around it moves up and down only, and leaves it what goes sideways.
    <div data-base-ui-swipe-ignore="x" className="mv-swiped-row" onTouchStart={start} onTouchMove={move} onTouchEnd={end} onTouchCancel={end}>
      {(isOpen || isTouched) && (
        <div className="mv-swiped-row-actions" inert={!isOpen} style={{ width }}>
          {actions.map((action) => <RowAction key={action.icon} {...action} onDone={() => close(row.key)} />)}
        </div>
      )}
      <div ref={contentRef} className="mv-swiped-row-content" onClickCapture={closeInstead} onTransitionEnd={endTransition}>
        {children}
      </div>
    </div>
  )
}

function close(rowKey: string): void {
  if (useOpenRow.getState().key === rowKey) useOpenRow.setState({ key: null })
}

type Action = { icon: IconName; label: string; isDestructive?: boolean; run(): void }

function RowAction({ icon, label, isDestructive = false, run, onDone }: Action & { onDone(): void }) {
  return (
    <button
      type="button"
      aria-label={label}
      className={mergeClassNames('grid place-items-center active:bg-active', isDestructive ? 'text-error' : 'text-muted-foreground')}
      onClick={() => {
        onDone()
        run()
      }}
    >
      <Icon name={icon} className="size-4.5" />
    </button>
  )
}

function useRowActions(row: SessionRow, { onRename, findFocus }: Omit<SessionRowFrameProps, 'row' | 'children'>): Action[] {
  const { t } = useI18n()
  const { session } = row.node
  const directory = directoryOfRow(row)
  const canTrack = useWorkTracking(row)
  const isInWork = isSessionInWork(session)
  const rename: Action = { icon: 'pencil', label: t('sessions.sidebar.session.menu.rename'), run: onRename }
  const remove = (mode: 'archive' | 'delete') => () => requestSessionRemoval(mode, session, { findFocus })
  const deletion: Action = { icon: 'delete-bin', label: t('sessions.sidebar.bulkActions.delete'), isDestructive: true, run: remove('delete') }
  if (row.archived) return [rename, deletion]
  const pin: Action = {
    icon: row.pinned ? 'unpin' : 'pushpin',
    label: t(`sessions.sidebar.session.menu.${row.pinned ? 'unpin' : 'pin'}`),
    run: () => void togglePin(session.id, directory),
  }
  const work: Action = {
    icon: isInWork ? 'check' : 'eye',
    label: t(`sessions.sidebar.session.work.${isInWork ? 'markDone' : 'track'}`),
    run: () => void toggleWorkState(session, directory),
  }
  return [
    { icon: 'inbox-archive', label: t('sessions.sidebar.bulkActions.archive'), run: remove('archive') },
    ...(isUnpinnableSession(session) ? [] : [pin]),
    ...(canTrack ? [work] : []),
    rename,
    deletion,
  ]
}
