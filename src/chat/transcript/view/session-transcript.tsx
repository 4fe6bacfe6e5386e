/*
 * Takes a session from loading to its message list. The outer component creates the scroller and
 * shares it between the transcript and the search, so the search can be there before the messages
 * are. The inner one holds a stage that starts as waiting and leaves it once, when the opening
 * place is ready. Until then it shows placeholders or a failure, with the waiting messages in both
 * cases.
 */
import { memo, useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useI18n } from '../../../i18n/i18n-provider'
import { describeFailure } from '../../../sessions/describe-failure'
import { traceFirstMessageVisible } from '../../../sync/messages/session-load-trace'
import { LoadFailure } from '../../../ui/load-failure'
import { Skeleton } from '../../../ui/skeleton'
import { WaitingMessages } from '../../outbox/waiting-messages'
import { SessionSearch } from '../../search/session-search'
import { TranscriptScroller } from '../scroll/transcript-scroller'
import { useTranscriptModel } from '../turns/transcript-model'
import { ChatViewBody, type TranscriptProps } from './chat-view-body'
import { useOpeningPlace } from './use-opening-place'
import { useShownSession } from './use-shown-session'

/** One session's transcript with its search. Give it the session as its key. */
export const SessionTranscript = memo(function SessionTranscript(props: TranscriptProps) {
  // The initializer makes one scroller per mount. With the session as the key, another session
  // gets a fresh one and no scroll state is carried over.
  const [scroller] = useState(() => new TranscriptScroller())
  const scrollNode = useStore(scroller.state, ({ node }) => node)
  return (
    <>
      <LoadedTranscript {...props} scroller={scroller} />
      {/* Also while the messages load: what is typed behind its key would go into the message. */}
      {props.active && <SessionSearch sessionId={props.sessionId} scrollNode={scrollNode} />}
    </>
  )
})

/** What stands for the messages while they load, and then they. */
function LoadedTranscript(props: TranscriptProps & { scroller: TranscriptScroller }) {
  const { t } = useI18n()
  const { messages, history, streamingMessageId, retryOverlay, reload } = useShownSession(props.sessionId, props.directory)
  // A history that isn't complete but has no cursor offers nothing to load, since there is no
  // point to continue from.
  const canLoadEarlier = !history.complete && history.cursor !== undefined
  // The last argument is true only when the history has resolved and nothing precedes the first
  // message. While it loads, the start is not yet known.
  const model = useTranscriptModel(messages, retryOverlay, history.resolved && !canLoadEarlier)
  const { place, isReady } = useOpeningPlace(props.sessionId, props.directory, model, history)
  // Events bring messages without what came before them, so the transcript waits for its history. Once shown it stays.
  const [openedAt] = useState(Date.now)
  // A session that is ready at the first render skips the waiting stage, so no placeholder flashes
  // up.
  const [stage, setStage] = useState<'waiting' | 'shown' | 'shown-late'>(isReady ? 'shown' : 'waiting')
  // Setting state while rendering makes React render again before it shows anything, and the check
  // for 'waiting' ends the repetition. Opened at 1000 and updated at 1150, the difference of 150
  // gives 'shown'; updated at 1300, 300 gives 'shown-late'. Without updatedAt the difference is
  // negative, which gives 'shown'.
  if (stage === 'waiting' && isReady) setStage((history.updatedAt ?? 0) - openedAt > skeletonDelay ? 'shown-late' : 'shown')

  // Messages that events bring during the wait are not on screen, so they count as 0 and the trace
  // doesn't start early.
  const shownCount = stage === 'waiting' ? 0 : messages.length
  useEffect(() => (shownCount > 0 ? traceFirstMessageVisible(props.sessionId, shownCount) : undefined), [props.sessionId, shownCount])

  // Whoever does not see them writes them again.
  const waitingMessages = (
    <div className="absolute inset-x-0 bottom-(--chat-composer-inset)">
      <WaitingMessages sessionId={props.sessionId} />
    </div>
  )
  // Only a transcript that was never shown gives way to the failure. An error after that leaves
  // the messages standing.
  if (stage === 'waiting' && history.status === 'error' && !isReady) {
    return (
      <>
        <LoadFailure className="pb-(--chat-composer-inset)" title={t('chat.transcript.loadFailed')} onTryAgain={reload}>
          {history.error && describeFailure(history.error)}
        </LoadFailure>
        {waitingMessages}
      </>
    )
  }
  if (stage === 'waiting')
    return (
      <>
        <MessageSkeletons />
        {waitingMessages}
      </>
    )
  return (
    <ChatViewBody
      {...props}
      model={model}
      openingPlace={place}
      messageCount={messages.length}
      streamingMessageId={streamingMessageId}
      canLoadEarlier={canLoadEarlier}
      revealWaited={stage === 'shown-late'}
    />
  )
}

/** Most sessions are there sooner, and show no placeholders at all. */
const skeletonDelay = 200
/**
 * Each tool row is a title width and a detail width in pixels. The detail and text widths also
 * serve as React keys, so they must differ within their group.
 */
const skeletons = [
  {
    toolRows: [
      [64, 180],
      [48, 240],
    ],
    textWidths: ['96%', '88%', '52%'],
  },
  { toolRows: [[56, 140]], textWidths: ['92%', '70%'] },
]

/**
 * The animation is delayed by the same constant that decides 'shown-late', so a change to it moves
 * both together.
 */
function MessageSkeletons() {
  const { t } = useI18n()
  return (
    <div
      role="status"
      aria-label={t('chat.transcript.loading')}
      className="mv-chat-skeletons chat-message-column"
      style={{ animationDelay: `${skeletonDelay}ms` }}
    >
      {skeletons.map(({ toolRows, textWidths }, index) => (
        <div key={index} className="flex flex-col gap-3 pt-12">
          <Skeleton className="mb-2 h-10 w-2/5 self-end rounded-xl" />
          {toolRows.map(([titleWidth, detailWidth]) => (
            <div key={detailWidth} className="flex items-center gap-2">
              <Skeleton className="size-3.5 rounded-full" />
              <Skeleton style={{ width: titleWidth }} />
              <Skeleton style={{ width: detailWidth }} />
            </div>
          ))}
          {textWidths.map((width) => (
            <Skeleton key={width} style={{ width }} />
          ))}
        </div>
      ))}
    </div>
  )
}
