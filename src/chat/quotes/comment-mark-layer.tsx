/*
 * Draws the popover for quoted passages in the transcript. Marks come from the publisher, get the
 * message ids of this transcript and are painted as ranges, against which pointer events are then
 * tested. One state holds the open mark and the text being written: null text means reading, a
 * string means editing, and editing stops the hover timers from changing what is shown. A changed
 * text is saved when its view goes, unless it was saved or cancelled before.
 */
import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { registerCommentField } from '../../sessions/drafts/save-open-comments'
import type { TranscriptModel } from '../transcript/turns/transcript-model'
import { rectOfRange } from '../../kit/quotes/anchored-layer'
import type { ContextMarkPublisher } from './context-marks'
import { useIsCovered } from '../../kit/quotes/use-in-sight'
import { isPointInRange } from '../../kit/quotes/quote-ranges'
import { findQuoteSource } from './quote-source'
import { SelectionCommentPopover } from './selection-comment-popover'
import { usePaintedMarks } from './use-painted-marks'
import { type QuotedTranscript, useQuoteReveal } from './use-quote-reveal'

const openDelay = 200
const hideDelay = 300
/** The way from a mark to its popover counts as the popover. */
const hoverMargin = 10

type ChatCommentMarkLayerProps = QuotedTranscript & { store: ContextMarkPublisher; scrollNode: HTMLElement | null }

/** Marks the passages that are quoted in the composer, and shows the comment of the one that is pointed at or tapped. */
export function ChatCommentMarkLayer({ store, scrollNode, ...transcript }: ChatCommentMarkLayerProps) {
  const marks = usePlacedMarks(store, transcript.model)
  const chipFocus = useSyncExternalStore(store.subscribe, store.getChipFocus)
  const [open, setOpen] = useState<{ markId: string; text: string | null } | null>(null)
  const popoverRef = useRef<HTMLDivElement>(null)
  const mark = marks.find(({ id }) => id === open?.markId)
  // Set while rendering, so that a popover whose mark is gone closes at once. It can't loop, as
  // open is null the next time.
  if (open && !mark) setOpen(null)
  // A chip that is pointed at wins over the mark whose popover is open.
  const ranges = usePaintedMarks(scrollNode, marks, chipFocus ?? mark?.id ?? null)
  useQuoteReveal(store, scrollNode, transcript)

  const close = useCallback(() => setOpen(null), [])
  const markId = mark?.id
  const getAnchorRect = useCallback(() => rectOfRange(ranges.get(markId ?? '')), [ranges, markId])
  // Event functions read the latest state, so the listeners below needn't be attached anew at each
  // letter.
  const readOpen = useEffectEvent(() => open)
  // Spaces at the ends are no change: with the comment "Why?", the text "Why? " leaves this false.
  const isChanged = mark !== undefined && typeof open?.text === 'string' && open.text.trim() !== mark.comment
  const hasChanged = useEffectEvent(() => isChanged)
  /** Saves what was changed. The mark goes with its composer, and this view with its chat. */
  const unsaved = useRef<(() => void) | null>(null)
  // Runs after each render, so that the ref holds the latest text when the cleanup below needs it.
  useLayoutEffect(() => {
    if (isChanged) unsaved.current = () => mark.updateComment(open?.text?.trim() ?? '')
  })
  // Depends on isChanged alone: the field is registered once for a run of changes, not for each
  // letter. The cleanup also saves when the view is unmounted.
  useEffect(() => {
    if (!isChanged) return undefined
    const save = () => unsaved.current?.()
    const stop = registerCommentField(save)
    return () => {
      stop()
      save()
    }
  }, [isChanged])
  const hasMarks = marks.length > 0

  useEffect(() => {
    if (!scrollNode || !hasMarks) return undefined
    const markAt = (event: MouseEvent) =>
      scrollNode.contains(event.target as Node) ? [...ranges].find(([, range]) => isPointInRange(range, event))?.[0] : undefined
    let timer = 0
    /** What the running timer will show: a mark, or nothing. */
    let pending: string | null | undefined
    let pointerType = 'mouse'
    // Moving on within the same mark must not restart its timer. Coming back to the shown mark
    // within the 300 ms cancels the hiding: wanted equals what is open, so pending becomes
    // undefined and no new timer starts.
    const settleOn = (wanted: string | null) => {
      if (wanted === pending) return
      clearTimeout(timer)
      pending = wanted === (readOpen()?.markId ?? null) ? undefined : wanted
      if (pending === undefined) return
      timer = window.setTimeout(
        () => {
          pending = undefined
          // Editing may have begun while the timer ran.
          if (typeof readOpen()?.text !== 'string') setOpen(wanted === null ? null : { markId: wanted, text: null })
        },
        wanted === null ? hideDelay : openDelay,
      )
    }

    const listeners = new AbortController()
    const options = { capture: true, passive: true, signal: listeners.signal }
    document.addEventListener(
      'pointermove',
      (event) => {
        const shown = readOpen()
        // A pressed button means dragging, as when text is selected.
        if (event.pointerType !== 'mouse' || event.buttons !== 0 || typeof shown?.text === 'string') return
        settleOn((shown && isNear(popoverRef.current, event) ? shown.markId : markAt(event)) ?? null)
      },
      options,
    )
    document.addEventListener(
      'pointerdown',
      (event) => {
        pointerType = event.pointerType
        // A press on the shown mark is left to the click handler. Closed here, the popover would
        // be opened again by the click of the same tap.
        if (hasChanged() || popoverRef.current?.contains(event.target as Node) || markAt(event) === readOpen()?.markId) return
        // Settling on what is shown already only drops the running timer.
        settleOn(readOpen()?.markId ?? null)
        setOpen(null)
      },
      options,
    )
    scrollNode.addEventListener(
      'click',
      (event) => {
        // For touch and pen only, as the mouse has hovering. A tap that leaves text selected
        // doesn't count.
        const tapped = pointerType !== 'mouse' && getSelection()?.isCollapsed !== false && markAt(event)
        if (tapped && !hasChanged()) setOpen(tapped === readOpen()?.markId ? null : { markId: tapped, text: null })
      },
      options,
    )
    return () => {
      listeners.abort()
      clearTimeout(timer)
    }
  }, [scrollNode, hasMarks, ranges])

  const isCovered = useIsCovered(ranges.get(markId ?? ''))

  if (!open || !mark) return null
  return (
    <SelectionCommentPopover
      key={mark.id}
      ref={popoverRef}
      hidden={isCovered}
      getAnchorRect={getAnchorRect}
      onAnchorLost={isChanged ? undefined : close}
      comment={mark.comment}
      text={open.text}
      onTextChange={(text) => {
        if (text === null) unsaved.current = null
        setOpen({ markId: mark.id, text })
      }}
      onSave={(text) => mark.updateComment(text)}
      onRemove={() => mark.remove()}
    />
  )
}

/** The marks, each with the id that its message has in this transcript. */
function usePlacedMarks(store: ContextMarkPublisher, model: TranscriptModel) {
  const marks = useSyncExternalStore(store.subscribe, store.getMarks)
  return useMemo(() => {
    const placed = marks.map((mark) => ({ ...mark, messageId: findQuoteSource(model, mark.messageId, mark.anchor) ?? mark.messageId }))
    // Where no id differs, the publisher's own array is returned, so a new model alone doesn't
    // pass for new marks.
    return placed.every(({ messageId }, index) => messageId === marks[index]!.messageId) ? marks : placed
  }, [marks, model])
}

function isNear(element: Element | null, { clientX: x, clientY: y }: MouseEvent): boolean {
  const box = element?.getBoundingClientRect()
  // With a left edge at 100, a pointer at 92 is still near, one at 88 is not.
  return !!box && x >= box.left - hoverMargin && x <= box.right + hoverMargin && y >= box.top - hoverMargin && y <= box.bottom + hoverMargin
}
