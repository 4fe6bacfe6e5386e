import { useEffect, useEffectEvent, useId, useRef, useState, type KeyboardEvent, type MouseEvent, type RefObject } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { useChatActions } from '../../../sessions/chat-scope'
import { useShortcutActions } from '../../../shell/shortcuts/use-shortcut-actions'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { IconButton } from '../../../ui/icon-button'
import { PromptPreviewList } from './prompt-preview-list'
import type { PromptItem } from './prompt-previews'
import { clamp, countPreviewRows, countTicks, drawnIndexes, edgeMask, fullRoom, startShowing, tickHeight, tickWidth } from './rail-geometry'

const openDelay = 120
const closeDelay = 180
const edgeZone = 2 * tickHeight
const edgeStepTime = 70
/** Above and below the rail, in pixels: the button for earlier prompts, and a little air. */
const margin = 32
const barClasses = 'h-0.5 rounded-full bg-foreground/30 group-aria-selected:bg-foreground/80 group-aria-[current]:bg-foreground'
/** Only for a reader who points at the rail: while the transcript scrolls, it would cost a layout in every frame. */
const swellClasses = 'transition-[width,background-color] duration-200'

type PromptNavigatorProps = {
  items: readonly PromptItem[]
  /** -1: none. */
  activeIndex: number
  canLoadEarlier: boolean
  isLoadingOlder: boolean
  /** Also takes the focus: the rail gives it up. */
  onSelectTurn(turnId: string): void
  onLoadEarlier(): void
}

/** By turn ids, so that both stay on their prompts when older ones arrive. */
type Pointing = { selectedId: string; startId: string }

/** A tick for each prompt at the side of the transcript; pointing at them tells what they were. */
export function PromptNavigator({ items, activeIndex, canLoadEarlier, isLoadingOlder, onSelectTurn, onLoadEarlier }: PromptNavigatorProps) {
  const { t } = useI18n()
  const id = useId()
  const navRef = useRef<HTMLElement>(null)
  const room = useRoom(navRef)
  const railRef = useRef<HTMLDivElement>(null)
  const pointerY = useRef(0)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [pointing, setPointing] = useState<Pointing | null>(null)
  const [edge, setEdge] = useState(0)

  const count = items.length
  const ticks = countTicks(count, room)
  const indexOf = (turnId: string | undefined) => items.findIndex((item) => item.turnId === turnId)
  const home = activeIndex < 0 ? count - 1 : activeIndex
  const selection = pointing && indexOf(pointing.selectedId) >= 0 ? indexOf(pointing.selectedId) : null
  const start = clamp(selection === null ? home - Math.floor(ticks / 2) : indexOf(pointing?.startId), 0, count - ticks)

  const select = (wanted: number, from = start) => {
    const index = clamp(wanted, 0, count - 1)
    const next = { selectedId: items[index]!.turnId, startId: items[startShowing(index, from, ticks, count)]!.turnId }
    setPointing((held) => (held?.selectedId === next.selectedId && held.startId === next.startId ? held : next))
  }
  const rowAt = (y: number) => clamp(Math.floor((y - (railRef.current?.getBoundingClientRect().top ?? 0)) / tickHeight), 0, ticks - 1)
  const schedule = (action?: () => void, delay = 0) => {
    clearTimeout(timer.current)
    timer.current =
      action &&
      setTimeout(() => {
        timer.current = undefined
        action()
      }, delay)
  }

  // The keys go back to where they were before the rail took them.
  const focusedBefore = useRef<EventTarget | null>(null)
  const leave = () => {
    if (document.activeElement !== railRef.current) return
    if (focusedBefore.current instanceof HTMLElement) focusedBefore.current.focus({ preventScroll: true })
    railRef.current?.blur()
  }
  const closePanel = usePanel(() => {
    railRef.current?.focus()
    if (selection === null) select(home)
  }, leave)
  const close = () => {
    schedule()
    setEdge(0)
    setPointing(null)
    closePanel()
  }
  const choose = (index: number) => {
    close()
    onSelectTurn(items[index]!.turnId)
  }

  const slide = useEffectEvent(() => {
    const next = clamp(start + edge, 0, count - ticks)
    if (next === start) setEdge(0)
    else select(next + rowAt(pointerY.current), next)
  })
  useEffect(() => {
    const interval = edge === 0 ? undefined : setInterval(slide, edgeStepTime)
    return () => clearInterval(interval)
  }, [edge])
  useEffect(() => () => clearTimeout(timer.current), [])

  const point = ({ clientY, currentTarget }: MouseEvent) => {
    pointerY.current = clientY
    if (selection === null) return void (timer.current ?? schedule(() => select(start + rowAt(pointerY.current)), openDelay))
    select(start + rowAt(clientY))
    const { top, bottom } = currentTarget.getBoundingClientRect()
    setEdge(clientY < top + edgeZone ? -1 : clientY > bottom - edgeZone ? 1 : 0)
  }
  const press = (event: KeyboardEvent) => {
    const current = selection ?? home
    const target = { ArrowUp: current - 1, ArrowDown: current + 1, Home: 0, End: count - 1 }[event.key]
    if (target !== undefined) select(target)
    else if (event.key === 'Enter' || event.key === ' ') choose(current)
    else if (event.key === 'Escape') leave()
    else return
    event.preventDefault()
  }

  useTouches(navRef, railRef, {
    onRail: (y) => select(start + rowAt(y)),
    beside: () => setPointing(null),
  })

  const tickId = (index: number) => `${id}prompt-rail-tick-${items[index]!.turnId}`
  return (
    <nav ref={navRef} aria-label={t('chat.promptNavigator.aria')} className="mv-prompt-navigator">
      {canLoadEarlier && (
        <IconButton
          icon={isLoadingOlder ? 'loader-4' : 'arrow-up-s'}
          iconClassName={mergeClassNames('size-3.5', isLoadingOlder && 'animate-spin')}
          label={t('chat.promptNavigator.loadMore')}
          tooltipSide="left"
          tabIndex={-1}
          disabled={isLoadingOlder}
          // A finger finds the same at the top of the transcript.
          className="pointer-events-auto -me-0.5 size-5 rounded-full pointer-coarse:hidden"
          onClick={onLoadEarlier}
        />
      )}
      <div className="relative" onMouseEnter={() => schedule()} onMouseLeave={() => schedule(() => setPointing(null), closeDelay)}>
        <div
          ref={railRef}
          role="listbox"
          tabIndex={-1}
          aria-label={t('chat.promptNavigator.aria')}
          aria-activedescendant={selection === null ? undefined : tickId(selection)}
          className="pointer-events-auto w-(--rail-width) overflow-clip outline-none pointer-coarse:pointer-events-none"
          style={{ height: ticks * tickHeight, maskImage: edgeMask(start > 0, start + ticks < count, 14) }}
          onMouseMove={point}
          onMouseLeave={() => setEdge(0)}
          onClick={({ clientY, nativeEvent }) => {
            const index = start + rowAt(clientY)
            // A finger has not pointed before, and the ticks are smaller than it is: it chooses in the list.
            if (selection === null && (nativeEvent as PointerEvent).pointerType === 'touch') select(index)
            else choose(index)
          }}
          onKeyDown={press}
          onFocus={({ relatedTarget }) => (focusedBefore.current = relatedTarget)}
          onBlur={close}
        >
          <div
            key={items[0]?.turnId}
            className="relative transition-[translate] duration-300 ease-out"
            style={{ translate: `0 ${-start * tickHeight}px` }}
          >
            {drawnIndexes(start, ticks, count).map((index) => (
              <div
                key={items[index]!.turnId}
                id={tickId(index)}
                role="option"
                aria-selected={index === selection}
                aria-current={index === activeIndex || undefined}
                aria-label={items[index]!.preview || t('chat.timeline.noTextContent')}
                className="group absolute inset-x-0 flex items-center justify-end"
                style={{ top: index * tickHeight, height: tickHeight }}
              >
                <span
                  className={selection === null ? barClasses : `${barClasses} ${swellClasses}`}
                  style={{ width: `calc(${tickWidth(index, selection, index === activeIndex)}px * var(--tick-scale, 1))` }}
                />
              </div>
            ))}
          </div>
        </div>
        {selection !== null && (
          <PromptPreviewList
            {...{ items, selection, activeIndex }}
            rows={countPreviewRows(count, room)}
            onSelect={select}
            onChoose={choose}
          />
        )}
      </div>
    </nav>
  )
}

/** Half of what a finger needs. */
const fingerReach = 22

/**
 * On a touch screen the rail takes no touches itself, or the chat could not be scrolled at its edge. They come from what lies below and
 * around it, where that is no link or button.
 */
function useTouches(
  navRef: RefObject<HTMLElement | null>,
  railRef: RefObject<HTMLElement | null>,
  handlers: { onRail(y: number): void; beside(): void },
): void {
  const take = useEffectEvent(({ pointerType, target, clientX, clientY }: PointerEvent) => {
    const nav = navRef.current!
    if (pointerType !== 'touch' || !(target instanceof Element) || nav.contains(target)) return
    const { left, top, width, height } = railRef.current!.getBoundingClientRect()
    const isNear = (distance: number, size: number) => Math.abs(distance - size / 2) <= Math.max(size / 2, fingerReach)
    const isFree = nav.parentElement!.contains(target) && !target.closest('a, button')
    if (isFree && isNear(clientX - left, width) && isNear(clientY - top, height)) handlers.onRail(clientY)
    else handlers.beside()
  })
  useEffect(() => {
    const listening = new AbortController()
    document.addEventListener('click', (event) => take(event), listening)
    return () => listening.abort()
  }, [])
}

/** How high the rail and its list may be: there is less room above a terminal, or a long message. */
function useRoom(navRef: RefObject<HTMLElement | null>): number {
  const [room, setRoom] = useState(fullRoom)
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => setRoom(clamp(entry!.contentRect.height - 2 * margin, 0, fullRoom)))
    observer.observe(navRef.current!)
    return () => observer.disconnect()
  }, [navRef])
  return room
}

/** The shortcut hands the keys to the rail of the main chat. Answers how to say that it has given them back. */
function usePanel(onOpen: () => void, onClose: () => void): () => void {
  const { pinned } = useChatActions()
  const isOpen = useUIStore((state) => !pinned && state.isPromptNavigatorPanelOpen)
  const close = () => {
    if (!pinned) useUIStore.getState().setPromptNavigatorPanelOpen(false)
  }
  useShortcutActions(pinned ? {} : { toggle_prompt_navigator: () => useUIStore.getState().togglePromptNavigatorPanel() })
  const follow = useEffectEvent(() => (isOpen ? onOpen() : onClose()))
  useEffect(() => follow(), [isOpen])
  const leave = useEffectEvent(close)
  useEffect(() => () => leave(), [])
  return close
}
