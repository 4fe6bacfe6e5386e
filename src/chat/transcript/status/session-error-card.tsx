/*
 * Shows a card under an idle session whose last run failed, was interrupted or got no reply. The
 * recorded error, a summary of the last message and the facts of the outcome go into
 * `findSessionTrouble`, which picks one kind of trouble or none. Failures and interruptions show
 * at once. A missing reply must first outlast a delay and then a fresh read of the messages.
 */
import { useCallback, useEffect, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { MessageRecord } from '../../../runtime/opencode/records'
import { refreshSessionMessages } from '../../../sessions/sending/revert-and-fork'
import { useRevertMarker } from '../../../sessions/sending/revert-marker'
import { useSessionIdle } from '../../../sessions/metadata/session-assist'
import type { ChildStoreState } from '../../../sync/directories/child-store'
import { isSameContent } from '../../../sync/same-content'
import { useRecordedSessionError } from '../../../sync/activity/session-errors'
import { getMessageLoader } from '../../../sync/messages/message-loader'
import { useSessionMessagesSelector, useSessionRecord } from '../../../sync/sync-hooks'
import { Icon } from '../../../ui/icons/icon'
import { MessageErrorNotice } from '../../messages/assistant/message-error-notice'
import { ErrorDetails } from '../../messages/parts/error-details'
import { LongErrorText } from '../../messages/parts/long-error-text'
import { findSessionTrouble, readOutcomeFacts, summarizeLastMessage } from './session-trouble'

/**
 * In milliseconds, counted from when the unanswered prompt was created and not from when the card
 * mounts.
 */
const noReplyDelay = 10_000
const titleKeys = {
  failed: 'chat.sessionError.title',
  interrupted: 'chat.sessionError.interrupted',
  unanswered: 'chat.sessionError.noReply',
} as const

type SessionErrorCardProps = { sessionId: string | null | undefined; directory: string | null | undefined }

/** Says why an idle session has nothing more to say, where its last message doesn't. */
export function SessionErrorCard({ sessionId, directory }: SessionErrorCardProps) {
  const isIdle = useSessionIdle(sessionId, directory)
  // What was taken back may be all that had failed.
  const isReverted = useRevertMarker(sessionId ?? null, directory) !== undefined
  // The key gives each session its own card, so a silence confirmed for one is not carried over to
  // the next.
  return sessionId && isIdle && !isReverted ? <IdleSessionCard key={sessionId} sessionId={sessionId} directory={directory} /> : null
}

function IdleSessionCard({ sessionId, directory }: SessionErrorCardProps & { sessionId: string }) {
  const { t } = useI18n()
  const recorded = useRecordedSessionError(sessionId)
  const last = useSessionMessagesSelector(sessionId, directory, summarizeLastMessage, isSameContent)
  const trouble = findSessionTrouble({ recorded, last, outcome: useSessionOutcomeFacts(sessionId, directory) })
  // Null for the other kinds, which keeps the timer from starting.
  const isConfirmed = useConfirmedSilence(sessionId, directory ?? '', trouble?.kind === 'unanswered' ? trouble.since : null)
  if (!trouble || (trouble.kind === 'unanswered' && !isConfirmed)) return null

  // Nobody has to be told why: somebody pressed Stop, or OpenCode was ended.
  if (trouble.kind === 'interrupted' && !trouble.error && !trouble.text) {
    return (
      <div role="status" className="chat-message-column pt-2">
        <MessageErrorNotice error={{ kind: 'stopped', text: t('chat.message.error.aborted') }} />
      </div>
    )
  }

  const { error, text: told } = trouble.kind === 'unanswered' ? { error: null, text: null } : trouble
  // `||` also passes over an empty message, so the box always has some text.
  const reason = error?.message || told || t('chat.sessionError.noDetails')
  return (
    <div className="chat-message-column pt-2">
      <div role="status" className="flex flex-col gap-1 rounded-lg border border-error-border bg-error-background px-3 py-2.5">
        <p className="flex items-center gap-2 font-medium">
          <Icon name="error-warning" className="text-error" />
          {t(titleKeys[trouble.kind])}
        </p>
        <LongErrorText text={error?.name ? `${error.name}: ${reason}` : reason}>
          {(text) => (
            <p className="whitespace-pre-wrap wrap-anywhere text-muted-foreground">
              <bdi>{text}</bdi>
            </p>
          )}
        </LongErrorText>
        {error?.responseBody && <ErrorDetails body={error.responseBody} />}
      </div>
    </div>
  )
}

function useSessionOutcomeFacts(sessionId: string, directory: string | null | undefined) {
  const session = useSessionRecord(sessionId, directory)
  // The selector changes only with the session record, since the outcome and the parent's id are
  // read from it.
  const select = useCallback(
    (messages: readonly MessageRecord[], state: ChildStoreState | undefined) => {
      // A function, so the parent's parts are gathered only if `readOutcomeFacts` gets as far as
      // needing them. Without a parent, or with its messages not at hand, the list is empty.
      const parentParts = () => (state?.message[session?.parentID ?? ''] ?? []).flatMap(({ id }) => state?.part[id] ?? [])
      return readOutcomeFacts(session, messages, parentParts)
    },
    [session],
  )
  return useSessionMessagesSelector(sessionId, directory, select, isSameContent, session?.parentID !== undefined)
}

/** The answer may only have been missed: the newest messages are read again before anybody is told that none came. */
function useConfirmedSilence(sessionId: string, directory: string, since: number | null): boolean {
  // Holds the time of the prompt that was confirmed, not a flag. A newer prompt has another time
  // and so starts out unconfirmed without a reset.
  const [confirmed, setConfirmed] = useState<number | null>(null)
  useEffect(() => {
    if (since === null) return undefined
    // Clearing the timer can't stop a read already under way. This makes its late result count for
    // nothing.
    let isWanted = true
    const confirm = () => {
      // Without an answer of the server nobody knows whether one of the agent came.
      refreshSessionMessages(sessionId).then(
        () => {
          const isSending = getMessageLoader()?.isSending({ directory, sessionID: sessionId })
          // A message still being sent has no reply to miss yet. A failed read likewise leaves the
          // silence unconfirmed.
          if (isWanted && !isSending) setConfirmed(since)
        },
        () => {},
      )
    }
    // A prompt 4 seconds old waits 6,050 ms, and one from an hour ago 50 ms. The upper bound
    // matters when `since` lies ahead of the local clock: the wait still ends after 10,050 ms.
    const timer = setTimeout(confirm, Math.min(noReplyDelay, Math.max(0, since + noReplyDelay - Date.now())) + 50)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [sessionId, directory, since])
  // The null check is needed because `confirmed` starts as null too, and the two would otherwise
  // match.
  return since !== null && confirmed === since
}
