/*
 * Draws the scrolling box of a transcript with a window of rows between two spacers, which stand
 * in for the height of the rows left out. A layout effect attaches the scroller and returns to the
 * opening place, useDrawnRows chooses the rows, and each EntryRow gets the shared context. Callers
 * move the view through alignViewportAnchor, which draws the row, unfolds the turn, moves its
 * window and then aligns, one step a call. Turn windows and unfolded turns are kept here, above
 * the rows, because rows unmount as the reader scrolls.
 */
import {
  memo,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type MouseEvent,
  type ReactNode,
  type Ref,
  type RefObject,
} from 'react'
import { flushSync } from 'react-dom'
import { useI18n } from '../../../i18n/i18n-provider'
import { countStreamMetric, markStreamPerf } from '../../../lib/stream-metrics'
import { useUIStore } from '../../../shell/ui-store'
import { hasHeldRows } from '../../messages/activity/use-tail-reader'
import type { Alignment } from '../scroll/anchor-alignment'
import type { ReadingPlace } from '../scroll/reading-places'
import type { TranscriptScroller } from '../scroll/transcript-scroller'
import { firstMessageOfEntry } from '../turns/list-entries'
import type { TranscriptModel } from '../turns/transcript-model'
import { EntryRow } from './entry-row'
import { findMessageElement, uncoverMatch, type ViewportAnchor } from './message-place'
import { createUserAnimations, type RowContext } from './row-context'
import { createTurnWindowRanges, fullTurnWindow, type TurnWindowRanges, TurnWindowRangesContext, windowAround } from './turn-window-ranges'
import { useDrawnRows } from './use-drawn-rows'
import { useHoldOpeningPlace, useKeptPlace } from './use-kept-place'
import { useUnfoldedTurns } from './use-unfolded-turns'

export type MessageListHandle = {
  /** One step towards the anchor: draws and unfolds what hides the message. Call it in a frame, never while React works. */
  alignViewportAnchor(anchor: ViewportAnchor): Alignment
}

type MessageListProps = {
  ref: Ref<MessageListHandle>
  scrollRef: RefObject<HTMLDivElement | null>
  scroller: TranscriptScroller
  sessionId: string
  /**
   * Has to stay the same object while the list is shown: the attaching effect depends on it, and a
   * new one would scroll to the top and attach again.
   */
  openingPlace: ReadingPlace | null
  model: TranscriptModel
  directory: string | null
  sessionIsWorking: boolean
  activeStreamingMessageId: string | null
  listHeader: ReactNode
  listFooter: ReactNode
}

/** The scrolling transcript of one session. Only the rows near the view are drawn. */
export const MessageList = memo(function MessageList(props: MessageListProps) {
  const { ref, scrollRef, scroller, sessionId, openingPlace, model, directory, sessionIsWorking, activeStreamingMessageId } = props
  markStreamPerf('message-list.render')
  countStreamMetric('ui.message_list.render')
  const { t } = useI18n()
  const contentRef = useRef<HTMLDivElement>(null)
  const rowsRef = useRef<HTMLDivElement>(null)
  const strutRef = useRef<HTMLDivElement>(null)
  useKeptPlace(sessionId, scroller)
  // React runs the layout effects of a component in the order they are declared, so the scroller
  // is attached before those of the hooks called further down.
  useLayoutEffect(() => {
    const node = scrollRef.current!
    // After a reload Firefox has scrolled it already, as far as it was before, whatever stands there now.
    node.scrollTop = 0
    const detach = scroller.attach({ node, content: contentRef.current!, rows: rowsRef.current!, strut: strutRef.current! })
    // Before the rows around it are chosen, or those at the end would be drawn for nothing.
    if (openingPlace && scroller.returnTo(openingPlace) === null) {
      // What was read there is folded away by now. So far its turn is the only row.
      scroller.align(rowsRef.current!.querySelector('[data-row-key]')!, 0)
    }
    return detach
  }, [scroller, scrollRef, openingPlace])
  const { rows, heightAbove, heightBelow, drawer } = useDrawnRows(model, scroller, rowsRef, openingPlace?.messageId)
  useHoldOpeningPlace(openingPlace, scroller, drawer)

  // Filled during the first render, before any row reads it. TurnMessageWindow sets its own first
  // window, the end of the turn, only where none is stored, so the one around the opening place
  // wins.
  const [windows] = useState(() => {
    const ranges = createTurnWindowRanges()
    if (openingPlace) drawTurnAround(ranges, model, openingPlace.messageId)
    return ranges
  })
  const { isUnfolded, setUnfolded, toggleTurn } = useUnfoldedTurns()
  // Fixed when the list mounts. If the last entry then begins at time 1000, a prompt created at
  // 1000 stays still and one created at 1200 makes its entrance. An empty list starts from 0.
  const [animations] = useState(() => {
    const last = model.entries.at(-1)
    return createUserAnimations(last ? firstMessageOfEntry(last).info.time.created : 0)
  })
  const groupsActivity = useUIStore((state) => state.activityRenderMode !== 'summary')
  const showTurnChangedFiles = useUIStore((state) => state.showTurnChangedFiles)
  const context = useMemo((): RowContext => {
    return { scroller, directory, groupsActivity, showTurnChangedFiles, onToggleTurnActivity: toggleTurn, ...animations }
  }, [scroller, directory, groupsActivity, showTurnChangedFiles, toggleTurn, animations])

  useImperativeHandle(
    ref,
    () => ({
      // Answers 'missing' when the model does not know the message or the box is not mounted,
      // 'moved' while the place may still change, and 'aligned' once nothing had to move.
      alignViewportAnchor(anchor) {
        const { messageId, match } = anchor
        const index = model.entryIndexByMessageId.get(messageId)
        const node = scrollRef.current
        if (index === undefined || !node) return 'missing'
        const entry = model.entries[index]!
        const findRow = () => node.querySelector(`[data-row-key="${CSS.escape(entry.key)}"]`)
        if (!findRow()) drawer.scrollToIndex(index)
        // The turn's prompt is drawn outside the fold and the window, so this is just for the
        // messages that answer it.
        if (entry.kind === 'turn' && entry.turn.assistantMessages.some(({ info }) => info.id === messageId)) {
          const { turnId, assistantMessages } = entry.turn
          const isLast = assistantMessages.at(-1)?.info.id === messageId
          // Where a turn was cut off before its answer, its last message is folded away too.
          const isDrawn = findMessageElement(node, messageId) !== null
          // A last message that is drawn already can be aligned in a folded turn, unless the match
          // lies in its reasoning.
          const isFolded = !isUnfolded(turnId) && (!isLast || !isDrawn || match?.isInReasoning)
          // Both changes have to be in the DOM before the element is looked up below, and an
          // ordinary state update would come too late for that.
          flushSync(() => {
            if (isFolded) setUnfolded(turnId, true)
            if (!isDrawn) drawTurnAround(windows, model, messageId)
          })
        }
        // A message with nothing to show has no element.
        const element = findMessageElement(node, messageId, match) ?? findRow()
        // In a view 1000 high with offsetTop 100, a match 300 below the message's top lands at
        // 400, within the limit of 600, so the message itself is aligned. At a depth of 800 it
        // would land at 900, so its text is aligned to bring the match to 350.
        const hasMoved = !element || scroller.align(...uncoverMatch(element, anchor, node.clientHeight))
        drawer.update('now')
        return hasMoved ? 'moved' : 'aligned'
      },
    }),
    [model, scrollRef, scroller, drawer, windows, isUnfolded, setUnfolded],
  )

  // An unknown id leads to index -1 and so to no entry. Since the other rows get null, their props
  // stay equal while text streams in and memo can skip them.
  const liveEntry = model.entries[model.entryIndexByMessageId.get(activeStreamingMessageId ?? '') ?? -1]
  return (
    <div
      ref={scrollRef}
      role="region"
      aria-label={t('chat.transcript.aria')}
      tabIndex={0}
      data-scrollbar="chat"
      data-orientation="vertical"
      className="mv-transcript overlay-scrollbar-container"
      onClick={focusForKeys}
    >
      <div ref={contentRef} className="flow-root">
        <div>{props.listHeader}</div>
        <div ref={rowsRef} className="mv-transcript-rows">
          <div aria-hidden="true" data-turn-message-spacer="rows" style={{ height: heightAbove }} />
          <TurnWindowRangesContext value={windows}>
            {rows.map((entry) => (
              <EntryRow
                key={entry.key}
                entry={entry}
                context={context}
                isExpanded={entry.kind === 'turn' && isUnfolded(entry.turn.turnId)}
                sessionIsWorking={sessionIsWorking && entry.kind === 'turn' && entry.isLastTurn}
                activeStreamingMessageId={entry === liveEntry ? activeStreamingMessageId : null}
              />
            ))}
          </TurnWindowRangesContext>
          <div aria-hidden="true" data-turn-message-spacer="rows" style={{ height: heightBelow }} />
        </div>
        <div className="flow-root">{props.listFooter}</div>
      </div>
      <div ref={strutRef} aria-hidden="true" className="pointer-events-none absolute top-0 size-px" />
    </div>
  )
})

/** Has that message drawn once its turn is unfolded, however long the turn is. */
function drawTurnAround(windows: TurnWindowRanges, { entries, entryIndexByMessageId }: TranscriptModel, messageId: string): void {
  const entry = entries[entryIndexByMessageId.get(messageId) ?? -1]
  if (entry?.kind !== 'turn') return
  const { turnId, assistantMessages } = entry.turn
  const index = assistantMessages.findIndex(({ info }) => info.id === messageId)
  // With 100 messages and the wanted one at index 50, windowAround hides 38 at either end and
  // draws 38 to 61. A prompt has index -1 here and leaves the window as it is.
  if (index >= 0) windows.setRange(turnId, hasHeldRows(turnId) ? fullTurnWindow : windowAround(index, assistantMessages.length))
}

const interactive = 'a, button, input, textarea, select, summary, label, [role="button"], [contenteditable="true"], [tabindex]'

/** After a click the keys that scroll do so here. */
function focusForKeys({ defaultPrevented, target, currentTarget }: MouseEvent<HTMLElement>): void {
  // The box has a tabindex and matches the selector too, so a click on plain text finds the box
  // itself, while a control inside it is found first.
  const isOnControl = !(target instanceof Element) || target.closest(interactive) !== currentTarget
  // Selected text is left alone, as the reader may be about to copy it.
  if (!defaultPrevented && !isOnControl && document.getSelection()?.type !== 'Range') currentTarget.focus({ preventScroll: true })
}
