/*
 * Lays out one chat column: a transcript when the scope has a session, a title and starters when a
 * draft shows, and between or below them a dock for the composer or the notice that replaces it.
 * Whether there is a composer is settled once here and handed to the transcript, which then takes
 * over what the composer would have done. One command goes the other way, through a ref: the jump
 * to the end after sending.
 */
import { useCallback, useEffect, useLayoutEffect, useRef, type RefObject } from 'react'
import type { SessionRecord } from '../../../runtime/opencode/records'
import { useChatActions, useChatScope, useExpandedInput } from '../../../sessions/chat-scope'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { openDraftWhereNothingIs } from '../../../sessions/drafts/session-draft'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { useDeletedSpace } from '../../../sessions/spaces/deleted-spaces'
import { useUIStore } from '../../../shell/ui-store'
import { useFolder } from '../../../sync/store-slice'
import { useSessionRecordSelector } from '../../../sync/sync-hooks'
import { lateView, LateView } from '../../../ui/late-view'
import { ChatInput } from '../../composer/chat-input'
import { CanRevertContext } from '../../messages/actions/can-revert'
import { SentWords } from '../../outbox/sent-words'
import { loadTranscript } from '../../session-views'
import { ChatNoticeBanner } from './chat-notice-banner'
import type { TranscriptHandle } from './chat-view-body'
import './chat-view.css'
import { DraftBeginnings, DraftTitle } from './draft-center'
import { useComposerDock } from './use-composer-dock'

const DeletedSpaceNotice = lateView(() => import('./deleted-space-notice').then((module) => module.DeletedSpaceNotice))

export type ChatColumnProps = {
  rootRef?: RefObject<HTMLDivElement | null>
  active: boolean
  readOnly: boolean
  autoOpenDraft: boolean
  isTimelineOpen: boolean
  onTimelineOpenChange(open: boolean): void
}

/**
 * Undefined for a record that isn't there as well as for a session without a parent, so both are
 * treated as sessions of their own.
 */
const selectParentId = (session: SessionRecord | undefined) => session?.parentID

/** The transcript or the screen of a new session, and one composer that stays through both. */
export function ChatColumn({ rootRef, active, readOnly, autoOpenDraft, isTimelineOpen, onTimelineOpenChange }: ChatColumnProps) {
  const { pinned } = useChatActions()
  const scope = useChatScope()
  const { sessionId } = scope
  const directory = useFolder(scope.directory)
  const parentId = useSessionRecordSelector(sessionId, directory, selectParentId)
  // The setting counts only for a session with a parent. Any other takes prompts whatever it says.
  const takesPrompts = useUIStore((state) => !parentId || state.allowPromptingSubagentSessions)
  // Without a session the empty id is passed on instead of the folder, so the folder of a draft is
  // not looked up.
  const deletedSpace = useDeletedSpace(sessionId && directory)
  const hasComposer = !readOnly && takesPrompts && !deletedSpace
  const isWide = useUIStore((state) => state.wideChatLayoutEnabled)
  const isMobile = useUIStore((state) => state.isMobile)
  // A stored expansion is masked here, not cleared. If it counted without a composer, the
  // transcript would be inert with nothing laid over it.
  const isExpanded = useExpandedInput().expanded && hasComposer && !isMobile
  // A session in the scope wins over an open draft. A pinned column doesn't open a draft by
  // itself.
  const isDraft = useDraft(autoOpenDraft && !pinned) && !sessionId

  const dockRef = useRef<HTMLDivElement>(null)
  // Expansion comes first: an expanded composer is 'expanded' with or without a session. Otherwise
  // a session gives 'floating' and a draft 'centred'.
  const place = isExpanded ? 'expanded' : sessionId ? 'floating' : 'centred'
  const wasDraftSent = useSessionUiStore((state) => !pinned && state.materializedDraftSessionId !== null)
  useComposerDock(dockRef, place, wasDraftSent)
  const transcriptRef = useRef<TranscriptHandle>(null)
  // The ref is read at the time of the call, so the callback stays the same and does nothing while
  // the transcript is still loading.
  const goToBottom = useCallback(() => transcriptRef.current?.goToBottom(), [])
  // The timeline is about one session.
  useEffect(() => () => onTimelineOpenChange(false), [sessionId, onTimelineOpenChange])

  return (
    <div
      ref={rootRef}
      data-chat-column={pinned ? 'pinned' : 'main'}
      data-chat-session-id={sessionId ?? undefined}
      data-composer-bound=""
      data-composer-place={place}
      data-wide={isWide || undefined}
      data-mobile={isMobile || undefined}
      className="mv-chat-column"
    >
      {sessionId && (
        <div inert={isExpanded} className="mv-chat-transcript-area">
          <CanRevertContext value={hasComposer}>
            <LateView
              key={sessionId}
              load={loadTranscript}
              props={{ ref: transcriptRef, sessionId, directory, active, readOnly, hasComposer, isTimelineOpen, onTimelineOpenChange }}
              standIn={<SentWords sessionId={sessionId} />}
            />
          </CanRevertContext>
        </div>
      )}
      {isDraft && !isExpanded && <DraftTitle />}
      <div ref={dockRef} className="mv-chat-dock">
        {hasComposer && (sessionId || isDraft) && <ChatInput active={active} onMessageSent={goToBottom} />}
        {deletedSpace && <DeletedSpaceNotice name={deletedSpace.name} />}
        {!hasComposer && !deletedSpace && sessionId && <ChatNoticeBanner sessionId={sessionId} directory={directory} parentId={parentId} />}
      </div>
      {isDraft && !isExpanded && <DraftBeginnings />}
    </div>
  )
}

/** Whether the draft of a new session shows, or is about to. */
function useDraft(opensByItself: boolean): boolean {
  const isOpen = useSessionUiStore((state) => state.newSessionDraft.open)
  // Turns false as soon as the store has a current session or an open draft, which also keeps the
  // effect below from opening a second one.
  const isEmpty = useSessionUiStore((state) => opensByItself && !state.currentSessionId && !state.newSessionDraft.open)
  const knowsProjects = useProjectsStore((state) => state.hasServerSnapshot || state.projects.length > 0)
  // Opening waits until the projects are known, from the server or from a list already there. As a
  // layout effect it runs before the browser paints.
  useLayoutEffect(() => {
    if (isEmpty && knowsProjects) openDraftWhereNothingIs()
  }, [isEmpty, knowsProjects])
  // The empty state counts as a draft too, so the column shows the draft's layout while the
  // projects are still on their way.
  return isOpen || isEmpty
}
