import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { MessageWithParts } from '../../../runtime/opencode/records'
import { findTranscriptScroller } from '../scroll/hold-position'
import type { RenderMessage } from '../turns/turn-types'
import { fullTurnWindow, useTurnWindowRanges, windowFromEnd, type TurnWindow } from './turn-window-ranges'

const estimatedMessageHeight = 36
const revealBatch = 16

type TurnMessageWindowProps = { turnId: string; messages: readonly MessageWithParts[]; renderMessage: RenderMessage }

/** Draws only some of a long turn's messages, and more of them as the reader comes near. */
export function TurnMessageWindow({ turnId, messages, renderMessage }: TurnMessageWindowProps) {
  const ranges = useTurnWindowRanges()
  const [initial] = useState(() => (ranges ? windowFromEnd(messages.length) : fullTurnWindow))
  const window = useSyncExternalStore(ranges?.subscribe ?? subscribeToNothing, () => ranges?.range(turnId) ?? initial)
  useLayoutEffect(() => {
    if (ranges && !ranges.range(turnId)) ranges.setRange(turnId, initial)
  }, [ranges, turnId, initial])

  const head = Math.min(window.hiddenHead, messages.length)
  const tail = Math.min(window.hiddenTail, messages.length - head)
  const change = (changed: Partial<TurnWindow>) => ranges?.setRange(turnId, { ...(ranges.range(turnId) ?? window), ...changed })
  return (
    <>
      {head > 0 && <Spacer side="head" count={head} onReveal={(hiddenHead) => change({ hiddenHead })} />}
      {messages.slice(head, messages.length - tail).map((message) => renderMessage(message))}
      {tail > 0 && <Spacer side="tail" count={tail} onReveal={(hiddenTail) => change({ hiddenTail })} />}
    </>
  )
}

const subscribeToNothing = () => () => {}

type SpacerProps = { side: 'head' | 'tail'; count: number; onReveal(hiddenCount: number): void }

/** What is revealed above the reader moves nothing: the place keeper never anchors to a spacer. */
function Spacer({ side, count, onReveal }: SpacerProps) {
  const ref = useRef<HTMLDivElement>(null)
  const reveal = useEffectEvent(onReveal)
  useEffect(() => {
    const spacer = ref.current
    const root = spacer && findTranscriptScroller(spacer)
    if (!spacer || !root) return undefined
    const observer = new IntersectionObserver((entries) => {
      if (!entries.at(-1)?.isIntersecting) return
      const [own, view] = [spacer.getBoundingClientRect(), root.getBoundingClientRect()]
      const isInView = own.bottom > view.top && own.top < view.bottom
      reveal(isInView ? 0 : Math.max(0, count - revealBatch))
    }, { root, rootMargin: '100% 0px' })
    observer.observe(spacer)
    return () => observer.disconnect()
  }, [count])
  return <div ref={ref} aria-hidden="true" data-turn-message-spacer={side} style={{ height: count * estimatedMessageHeight }} />
}
