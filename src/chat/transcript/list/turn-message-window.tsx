import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { MessageWithParts } from '../../../runtime/opencode/records'
import { findTranscriptScroller } from '../scroll/hold-position'
import type { RenderMessage } from '../turns/turn-types'
import { fullTurnWindow, useTurnWindowRanges, windowAround } from './turn-window-ranges'

const estimatedMessageHeight = 36
const revealBatch = 16
/** To draw more than this at once takes longer than anybody waits for a scroll. */
const farthestReveal = 48

type TurnMessageWindowProps = { turnId: string; messages: readonly MessageWithParts[]; renderMessage: RenderMessage }

/** Draws only some of a long turn's messages, and more of them as the reader comes near; others instead after a long leap. */
export function TurnMessageWindow({ turnId, messages, renderMessage }: TurnMessageWindowProps) {
  const ranges = useTurnWindowRanges()
  const count = messages.length
  const [initial] = useState(() => (ranges ? windowAround(count, count) : fullTurnWindow))
  const window = useSyncExternalStore(ranges?.subscribe ?? subscribeToNothing, () => ranges?.range(turnId) ?? initial)
  useLayoutEffect(() => {
    if (ranges && !ranges.range(turnId)) ranges.setRange(turnId, initial)
  }, [ranges, turnId, initial])

  const hiddenHead = Math.min(window.hiddenHead, count)
  const hiddenTail = Math.min(window.hiddenTail, count - hiddenHead)
  const reveal = (side: 'head' | 'tail', { near, far }: Reach) => {
    const more = Math.max(far, revealBatch)
    const middle = Math.round((near + far) / 2)
    const next =
      far > farthestReveal
        ? windowAround(side === 'head' ? hiddenHead - middle : count - hiddenTail + middle, count)
        : side === 'head'
          ? { hiddenHead: Math.max(0, hiddenHead - more), hiddenTail }
          : { hiddenHead, hiddenTail: Math.max(0, hiddenTail - more) }
    ranges?.setRange(turnId, next)
  }
  return (
    <>
      {hiddenHead > 0 && <Spacer side="head" count={hiddenHead} onReach={(reach) => reveal('head', reach)} />}
      {messages.slice(hiddenHead, count - hiddenTail).map((message) => renderMessage(message))}
      {hiddenTail > 0 && <Spacer side="tail" count={hiddenTail} onReach={(reach) => reveal('tail', reach)} />}
    </>
  )
}

const subscribeToNothing = () => () => {}

/** Which of the messages that a spacer stands for are in view or near it, counted from those that are drawn. */
type Reach = { near: number; far: number }

type SpacerProps = { side: 'head' | 'tail'; count: number; onReach(reach: Reach): void }

/** What is revealed above the reader moves nothing: the place keeper never anchors to a spacer. */
function Spacer({ side, count, onReach }: SpacerProps) {
  const ref = useRef<HTMLDivElement>(null)
  const tell = useEffectEvent(onReach)
  useEffect(() => {
    const spacer = ref.current
    const root = spacer && findTranscriptScroller(spacer)
    if (!spacer || !root) return undefined
    const observer = new IntersectionObserver(
      (entries) => {
        const entry = entries.at(-1)
        if (!entry?.isIntersecting) return
        const { boundingClientRect: own, intersectionRect: seen } = entry
        const near = side === 'tail' ? seen.top - own.top : own.bottom - seen.bottom
        tell({ near: near / estimatedMessageHeight, far: Math.ceil((near + seen.height) / estimatedMessageHeight) })
      },
      { root, rootMargin: '100% 0px' },
    )
    observer.observe(spacer)
    return () => observer.disconnect()
  }, [side, count])
  return <div ref={ref} aria-hidden="true" data-turn-message-spacer={side} style={{ height: count * estimatedMessageHeight }} />
}
