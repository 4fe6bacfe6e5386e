/*
 * Puts the loaded transcript together: the message list, the layers over it and the controls that
 * move it. The scroller, owned by the parent, is the shared state. The pager and the navigation
 * are built on it here and passed to the parts that load earlier messages or jump to one. Parts
 * that follow fast-changing scroll state subscribe to it themselves, so that scrolling does not
 * redraw the whole body. The model supplies the turns, from which the prompts for the rail and the
 * timeline are listed.
 */
import { useImperativeHandle, useMemo, useRef, useState, type Ref, type RefObject } from 'react'
import { useStore } from 'zustand'
import { useI18n } from '../../../i18n/i18n-provider'
import type { SessionRecord } from '../../../runtime/opencode/records'
import { useChatActions } from '../../../sessions/chat-scope'
import { useChatShortcut } from '../../../sessions/use-chat-shortcut'
import { useUIStore } from '../../../shell/ui-store'
import { useSessionRecordSelector } from '../../../sync/sync-hooks'
import { Button } from '../../../ui/button'
import { OverlayScrollbar } from '../../../ui/scrolling/overlay-scrollbar'
import { Spinner } from '../../../ui/spinner'
import { ChatEmptyState } from '../../messages/chat-empty-state'
import { useWaitingMessages, WaitingMessages } from '../../outbox/waiting-messages'
import { ChatCommentMarkLayer } from '../../quotes/comment-mark-layer'
import { useContextMarkPublisher } from '../../quotes/context-marks'
import { ChatSelectionLayer } from '../../quotes/selection-layer'
import { RequestCards } from '../../requests/request-cards'
import { MessageList, type MessageListHandle } from '../list/message-list'
import { PromptNavigator } from '../navigation/prompt-navigator'
import { findActivePrompt, listPrompts, type PromptItem } from '../navigation/prompt-previews'
import { TimelineDialog } from '../navigation/timeline-dialog'
import { useMessageReveal } from '../navigation/use-message-reveal'
import { useTranscriptNavigation, type TranscriptNavigation } from '../navigation/use-transcript-navigation'
import type { HistoryPager } from '../scroll/history-pager'
import type { ReadingPlace } from '../scroll/reading-places'
import type { TranscriptScroller } from '../scroll/transcript-scroller'
import { useHistoryPaging } from '../scroll/use-history-paging'
import { ComposerStatusRow } from '../status/composer-status-row'
import { RunAnnouncement } from '../status/run-announcement'
import { SessionErrorCard } from '../status/session-error-card'
import { useSessionWorkingState } from '../status/working-state'
import type { TranscriptModel } from '../turns/transcript-model'
import { useTimelineReveal } from './use-timeline-reveal'

/**
 * What the column may ask of the transcript from outside. The ref is empty until the body is
 * mounted, so callers must allow for null.
 */
export type TranscriptHandle = { goToBottom(): void }

export type TranscriptProps = {
  ref: Ref<TranscriptHandle>
  sessionId: string
  directory: string
  active: boolean
  readOnly: boolean
  /** Without one, requests are answered in the transcript. */
  hasComposer: boolean
  isTimelineOpen: boolean
  onTimelineOpenChange(open: boolean): void
}

/**
 * What the loading step adds once there is something to show. The body is not mounted before that,
 * so it can take the model and the opening place as settled.
 */
type ChatViewBodyProps = TranscriptProps & {
  scroller: TranscriptScroller
  model: TranscriptModel
  /** Where the reader left off. Null: the end. */
  openingPlace: ReadingPlace | null
  messageCount: number
  streamingMessageId: string | null
  canLoadEarlier: boolean
  revealWaited: boolean
}

/**
 * A title of blanks becomes an empty string, which lets the || below fall back to the general
 * label.
 */
const selectTitle = (session: SessionRecord | undefined) => session?.title.trim()

/** The message list with all that lies over it and moves in it. */
export function ChatViewBody(props: ChatViewBodyProps) {
  const { ref, sessionId, directory, active, readOnly, hasComposer, scroller, model, canLoadEarlier } = props
  const { isTimelineOpen, onTimelineOpenChange } = props
  const { t } = useI18n()
  const { pinned } = useChatActions()
  const rootRef = useRef<HTMLDivElement>(null)
  const scrollRef = useRef<HTMLDivElement>(null)
  const listRef = useRef<MessageListHandle>(null)
  // Taken from the store and not from scrollRef, because a ref doesn't cause a render when the
  // element arrives, and the layers below need the element.
  const scrollNode = useStore(scroller.state, ({ node }) => node)
  const pager = useHistoryPaging(sessionId, directory, scroller, props.messageCount)
  const { isLoadingOlder, hasFailed } = useStore(pager.state)
  // Keeps the value of the first render. The place is only for opening, so a later change of the
  // prop must not move a reader who has already begun to scroll.
  const [openingPlace] = useState(props.openingPlace)
  // A pinned column doesn't own the address; only the main one may.
  const navigation = useTranscriptNavigation({ sessionId, model, scroller, listRef, ownsAddress: !pinned, openingPlace })
  const title = useSessionRecordSelector(sessionId, directory, selectTitle) || t('chat.transcript.aria')
  const { isWorking } = useSessionWorkingState(sessionId, directory)
  const isAnyWaiting = useWaitingMessages(sessionId).length > 0
  // Listed anew only for a new model, so renders for other reasons keep the same array.
  const prompts = useMemo(() => listPrompts(model.projection.turns), [model])
  const hasRail = useUIStore((state) => state.promptNavigatorEnabled && !state.isMobile)
  const marks = useContextMarkPublisher()

  // Needs the pager as well as the navigation, so it comes after both. It is ready only while the
  // column is active.
  useMessageReveal({ sessionId, isReady: active, isPinned: pinned, pager, navigation })
  useTimelineReveal(rootRef, scrollRef, props.revealWaited)
  // The object is made again only for another scroller, so the column's ref stays steady through
  // streaming.
  useImperativeHandle(ref, () => ({ goToBottom: () => scroller.goToBottom() }), [scroller])
  // An inactive column returns false and leaves its timeline closed.
  useChatShortcut('open_timeline_dialog', () => active && onTimelineOpenChange(true))

  // The element stays the same while messages stream in, so the list isn't given a new header each
  // time. Loading and failure still show, because the header subscribes to the pager itself.
  const header = useMemo(() => <HistoryHeader pager={pager} canLoadEarlier={canLoadEarlier} />, [pager, canLoadEarlier])
  // Kept steady like the header; each part gets ids and looks up its own data. Requests are listed
  // here only when there is no composer.
  const footer = useMemo(
    () => (
      <>
        <WaitingMessages sessionId={sessionId} />
        <SessionErrorCard sessionId={sessionId} directory={directory} />
        {!hasComposer && <RequestCards sessionId={sessionId} directory={directory} />}
        <div aria-hidden="true" className="mv-transcript-tail" />
      </>
    ),
    [sessionId, directory, hasComposer],
  )

  // The empty state needs four things at once: no entries, nothing earlier to load, no run and no
  // waiting message. Without the last two it would lie over a first prompt that is on its way. The
  // heading is an h2 in a pinned column, so that it adds no second h1 beside the main chat. The
  // rail starts at two prompts, since with one there is nowhere to go.
  return (
    <div ref={rootRef} data-prompt-rail={hasRail ? '' : undefined} className="mv-chat-body">
      {pinned ? <h2 aria-label={title} className="sr-only" /> : <h1 aria-label={title} className="sr-only" />}
      <MessageList
        ref={listRef}
        scrollRef={scrollRef}
        scroller={scroller}
        sessionId={sessionId}
        openingPlace={openingPlace}
        model={model}
        directory={directory}
        sessionIsWorking={isWorking}
        activeStreamingMessageId={props.streamingMessageId}
        listHeader={header}
        listFooter={footer}
      />
      {model.entries.length === 0 && !canLoadEarlier && !isWorking && !isAnyWaiting && (
        <div className="pointer-events-none absolute inset-x-0 top-0 bottom-(--chat-composer-inset)">
          <ChatEmptyState />
        </div>
      )}
      <div aria-hidden="true" className="mv-chat-top-fade" />
      <div aria-hidden="true" className="mv-chat-end-fade" />
      <Scrollbar scrollRef={scrollRef} scroller={scroller} isWorking={isWorking} />
      {hasRail && prompts.length >= 2 && (
        <Navigator {...{ prompts, scroller, pager, navigation, canLoadEarlier, isLoadingOlder }} turnIds={model.turnIds} />
      )}
      <ComposerStatusRow scroller={scroller} active={active} />
      {(active || !pinned) && <RunAnnouncement sessionId={sessionId} directory={directory} />}
      {marks && <ChatCommentMarkLayer store={marks} {...{ scrollNode, model, pager }} scrollToMessage={navigation.scrollToMessage} />}
      {hasComposer && <ChatSelectionLayer scrollNode={scrollNode} />}
      <TimelineDialog
        {...{ sessionId, prompts, navigation, canLoadEarlier, hasFailed }}
        readOnly={readOnly || !hasComposer}
        open={isTimelineOpen}
        onOpenChange={onTimelineOpenChange}
        isLoadingEarlier={isLoadingOlder}
        onLoadEarlier={pager.loadEarlier}
      />
    </div>
  )
}

type ScrollbarProps = { scrollRef: RefObject<HTMLElement | null>; scroller: TranscriptScroller; isWorking: boolean }

/** Out of sight while the view moves by itself. */
function Scrollbar({ scrollRef, scroller, isWorking }: ScrollbarProps) {
  // This isPinned is the scroller's and has nothing to do with a pinned column. The selector gives
  // one boolean, so the scrollbar is drawn again only when the combination flips, not at every
  // scroll step.
  const isFollowing = useStore(scroller.state, ({ isPinned }) => isPinned && isWorking)
  return (
    <OverlayScrollbar containerRef={scrollRef} disableHorizontal userIntentOnly observeMutations={false} suppressVisibility={isFollowing} />
  )
}

function HistoryHeader({ pager, canLoadEarlier }: { pager: HistoryPager; canLoadEarlier: boolean }) {
  const { t } = useI18n()
  // Read before the early return, because hooks must run in the same order on every render. With
  // nothing earlier to load, a small spacer takes the button's place.
  const { isLoadingOlder, hasFailed } = useStore(pager.state)
  if (!canLoadEarlier) return <div className="h-3" />
  return (
    <div className="flex h-12 items-center justify-center gap-3">
      {hasFailed && (
        <span role="alert" className="text-meta text-error">
          {t('chat.history.loadFailed')}
        </span>
      )}
      {/* Not disabled, which would take the focus away. */}
      <Button variant="secondary" size="xs" aria-disabled={isLoadingOlder} onClick={pager.loadEarlier}>
        {isLoadingOlder && <Spinner className="size-3.5" />}
        {t('chat.history.loadOlder')}
      </Button>
    </div>
  )
}

type NavigatorProps = {
  prompts: readonly PromptItem[]
  turnIds: readonly string[]
  scroller: TranscriptScroller
  pager: HistoryPager
  navigation: TranscriptNavigation
  canLoadEarlier: boolean
  isLoadingOlder: boolean
}

/** Scrolling from turn to turn draws this alone. */
function Navigator({ prompts, turnIds, scroller, pager, navigation, ...loading }: NavigatorProps) {
  // Subscribed to here and not in the body, which would otherwise redraw the list at each change
  // of turn.
  const activeTurnId = useStore(scroller.state, (state) => state.activeTurnId)
  const activeIndex = findActivePrompt(prompts, turnIds, activeTurnId)
  // The focus moves at once, without waiting for the scroll. preventScroll keeps the browser from
  // jumping to the focused element and disturbing the scroll under way. If there is no target, the
  // focus stays where it is.
  const goToTurn = (turnId: string) => {
    void navigation.scrollToTurnId(turnId)
    navigation.getFocusTarget()?.focus({ preventScroll: true })
  }
  // The rest object carries canLoadEarlier and isLoadingOlder through under the same names.
  return (
    <PromptNavigator items={prompts} activeIndex={activeIndex} onSelectTurn={goToTurn} onLoadEarlier={pager.loadEarlier} {...loading} />
  )
}
