/*
 * Shows what was said in a side conversation after its boundary message, as a log that grows while
 * the agent works. The hook at the end supplies the messages and the working state, keeps the
 * history retained and loads it when it can't be rendered yet. The component fits its height to
 * the room available and follows the end as long as the reader stays near it. The resize observer
 * and the scroll handler share two refs for this, so following causes no extra renders.
 */
import { useIsPresent } from 'motion/react'
import { useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { AppSurfaceContext, PinnedChatScopeContext, useIsChatCovered } from '../../sessions/chat-scope'
import { useSessionIdle } from '../../sessions/metadata/session-assist'
import { useMessageStreamStore } from '../../sync/messages/message-stream-store'
import { useSyncContext } from '../../sync/sync-context'
import { useSessionMessageList, useSessionRenderable } from '../../sync/message-hooks'
import { useSessionClickLoader } from '../../sync/sync-hooks'
import { useViewedSession } from '../../sync/activity/use-viewed-session'
import { mergeClassNames } from '../../ui/class-names'
import { useAvailablePopoverHeight } from '../../ui/popups/popover-sizing'
import { ScrollShadow } from '../../ui/scrolling/scroll-shadow'
import { Spinner } from '../../ui/spinner'
import { ChatMessage } from '../messages/chat-message'
import { usePanelFloats } from '../../kit/panels/floating-panel'
import { RequestCards } from '../requests/request-cards'
import { useHasRequests } from '../requests/waiting-requests'
import { SessionErrorCard } from '../transcript/status/session-error-card'
import type { BtwSessionRef } from './side-conversation'

/**
 * Includes the header: with all 568 available, 568 - 48 = 520 remain for the messages, the same
 * bound as in the fallback style. With 150 available, 102 would remain, and the minimum of 120
 * applies.
 */
const wantedHeight = 568
const headerHeight = 48
/** In pixels: a reader who scrolls up by this much is no longer taken along. */
const stickDistance = 80

/** What was said in the side session itself. */
export function BtwMessageBody({ sessionRef, boundaryMessageID }: { sessionRef: BtwSessionRef; boundaryMessageID: string | null }) {
  const { t } = useI18n()
  const { btwSessionId: sessionId, directory } = sessionRef
  // Stays the same object while the session does. As a context value, a new one in each render
  // would make every reader of the context render again with it.
  const scope = useMemo(() => ({ sessionId, directory }), [sessionId, directory])
  const { records, isWorking, streamingId } = useBtwSessionView(sessionId, directory, boundaryMessageID)
  useViewedSession(directory, sessionId, useIsChatCovered())
  const body = useRef<HTMLDivElement>(null)
  const available = useAvailablePopoverHeight(body, usePanelFloats(), wantedHeight)
  // True from the start, so the first messages to arrive are shown from their end.
  const sticks = useRef(true)
  // How far one could scroll at the last resize. Suppose it is 400 and new text moves the end to
  // 600 before the event of scrolling to 400 arrives: 600 - 400 = 200 would look like a reader who
  // went up, but the smaller end gives 400 - 400 = 0, and following goes on.
  const lastEnd = useRef(0)

  // Both elements are observed because either can change alone: the outer one with the room
  // available, the inner one with its content. Once the outer one has reached its maximum height,
  // growing text resizes only the inner one.
  useLayoutEffect(() => {
    const scroller = body.current!
    const observer = new ResizeObserver(() => {
      if (sticks.current) scroller.scrollTop = scroller.scrollHeight
      lastEnd.current = scroller.scrollHeight - scroller.clientHeight
    })
    observer.observe(scroller)
    observer.observe(scroller.firstElementChild!)
    return () => observer.disconnect()
  }, [])

  // The last line turns invisible rather than being removed when work ends, so it keeps its height
  // and the messages don't jump. With no messages it stays visible and says that they are loading,
  // even if the session is idle.
  return (
    <ScrollShadow
      ref={body}
      role="log"
      aria-label={t('chat.btw.title')}
      aria-busy={isWorking}
      tabIndex={0}
      size={24}
      data-selection-menu-boundary="true"
      style={{ maxHeight: available === undefined ? 'min(55vh, 520px)' : Math.max(120, available - headerHeight) }}
      className="overflow-y-auto overscroll-contain bg-background -outline-offset-2"
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        // An event of following comes when there may be more below already.
        sticks.current = Math.min(lastEnd.current, scrollHeight - clientHeight) - scrollTop < stickDistance
      }}
    >
      <div className="pt-2">
        <PinnedChatScopeContext value={scope}>
          <AppSurfaceContext value="peek">
            {records.map((message, index) => (
              <ChatMessage
                key={message.info.id}
                message={message}
                nextMessage={records[index + 1]}
                isInActiveTurn={index === records.length - 1}
                activeStreamingPhase={message.info.id === streamingId ? 'streaming' : null}
              />
            ))}
            <div className="px-3">
              <RequestCards sessionId={sessionId} directory={directory} />
            </div>
            <SessionErrorCard sessionId={sessionId} directory={directory} />
          </AppSurfaceContext>
        </PinnedChatScopeContext>
        <p
          className={mergeClassNames(
            'flex h-8 items-center gap-2 px-3 text-muted-foreground',
            !isWorking && records.length > 0 && 'invisible',
          )}
        >
          {(isWorking || records.length === 0) && <Spinner className="size-3.5" />}
          {t(records.length === 0 ? 'chat.btw.loading' : 'chat.btw.working')}
        </p>
      </div>
    </ScrollShadow>
  )
}

function useBtwSessionView(sessionId: string, directory: string, boundaryMessageID: string | null) {
  const { messageLoader } = useSyncContext()
  useLayoutEffect(() => {
    // The returned function is the effect's cleanup and ends the retention when the session
    // changes or the panel goes. As a layout effect this runs before the loading effect below, so
    // the history is retained before it is asked for.
    return messageLoader.retainSessionHistory({ directory, sessionID: sessionId }, 'rendered')
  }, [messageLoader, sessionId, directory])
  const load = useSessionClickLoader()
  const isRenderable = useSessionRenderable(sessionId, directory)
  // While the panel fades out, its session may have been deleted already.
  const isStaying = useIsPresent()
  useEffect(() => {
    // A failed load is dropped here; the loading line stays as long as there are no messages.
    if (!isRenderable && isStaying) load({ sessionID: sessionId, directory }).catch(() => {})
  }, [load, isRenderable, isStaying, sessionId, directory])

  // If the boundary is at index 3, the list starts at 4. If it is null or not found, -1 + 1 = 0
  // keeps the whole list.
  const list = useSessionMessageList(sessionId, directory)
  // A boundary that is not loaded lies before all that is.
  const own = list.slice(list.findIndex(({ info }) => info.id === boundaryMessageID) + 1)
  const records = own.filter(({ info }) => info.role === 'user' || info.role === 'assistant')
  const streamingId = useMessageStreamStore(({ streamingMessageIds }) => streamingMessageIds[sessionId])
  const isIdle = useSessionIdle(sessionId, directory)
  const last = records.at(-1)?.info
  // An open request counts as not working, since the agent is waiting for the user. Otherwise an
  // idle session still counts as working while its last assistant message has no completion time.
  // The hook has to stay the first operand: behind `&&` it would be called in some renders only,
  // which React forbids.
  const isWorking = !useHasRequests(sessionId, directory) && (!isIdle || (last?.role === 'assistant' && last.time.completed === undefined))
  return { records, streamingId, isWorking }
}
