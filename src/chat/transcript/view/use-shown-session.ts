import { useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { MessageRecord } from '../../../runtime/opencode/records'
import { useSessionIdle } from '../../../sessions/metadata/session-assist'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { useSyncContext } from '../../../sync/sync-context'
import { useSessionMessageList } from '../../../sync/message-hooks'
import { useSessionHistorySnapshot, useSessionMessagesSelector, useSessionStatus } from '../../../sync/sync-hooks'
import { useSessionSync } from '../../../sync/messages/use-session-sync'
import { MessageAnimationTracker } from '../../messages/message-animation'
import type { RetryOverlay } from '../turns/retry-notice'

function findOpenAnswerId(messages: readonly MessageRecord[]): string | null {
  const answer = messages.findLast(({ role }) => role === 'assistant')
  return answer && answer.time.completed === undefined ? answer.id : null
}

/** Loads a session and keeps it in memory while it is shown. Text that streams does not wake the caller. */
export function useShownSession(sessionId: string, directory: string) {
  const { t } = useI18n()
  const { messageLoader } = useSyncContext()
  const { ensureSessionRenderable } = useSessionSync()
  const history = useSessionHistorySnapshot(sessionId, directory)
  useLayoutEffect(() => MessageAnimationTracker.getInstance().recordSessionStart(sessionId), [sessionId])
  useLayoutEffect(() => {
    return messageLoader.retainSessionHistory({ directory, sessionID: sessionId }, 'rendered')
  }, [messageLoader, sessionId, directory])
  // Also when what was known of the history has been given up.
  const isUnread = history.status === 'idle'
  useLayoutEffect(() => {
    void ensureSessionRenderable(sessionId, false, directory)
  }, [ensureSessionRenderable, sessionId, directory, isUnread])

  const status = useSessionStatus(sessionId, directory)
  const openAnswerId = useSessionMessagesSelector(sessionId, directory, findOpenAnswerId)
  const streamingMessageId = useSessionIdle(sessionId, directory) ? null : openAnswerId
  const messages = useSessionMessageList(sessionId, directory, {
    suspendPartUpdates: streamingMessageId !== null,
    suspendPartUpdatesForMessageId: streamingMessageId ?? undefined,
  })

  const retryMessage = status?.type === 'retry' ? status.message || t('chat.statusRow.retryReason') : null
  const newestAt = messages.at(-1)?.info.time.created ?? 0
  const retryOverlay = useMemo((): RetryOverlay | null => {
    return retryMessage === null ? null : { sessionId, message: retryMessage, fallbackTimestamp: newestAt }
  }, [sessionId, retryMessage, newestAt])

  // A stop counts until the run has ended, or the next one has begun.
  const abortedAt = useSessionUiStore(({ sessionAbortFlags }) => {
    const flag = sessionAbortFlags.get(sessionId)
    return flag && !flag.acknowledged ? flag.timestamp : null
  })
  // Only a prompt begins a run: the one that is being stopped may still take another step. By time it can't be told, clocks differ.
  const newestPromptId = messages.findLast(({ info }) => info.role === 'user')?.info.id
  const [stopped, setStopped] = useState({ abortedAt, newestPromptId })
  if (stopped.abortedAt !== abortedAt) setStopped({ abortedAt, newestPromptId })
  const hasNextBegun = stopped.abortedAt === abortedAt && stopped.newestPromptId !== undefined && stopped.newestPromptId !== newestPromptId
  const isAbortOver = abortedAt !== null && (!status || status.type === 'idle' || hasNextBegun)
  useEffect(() => {
    if (isAbortOver) useSessionUiStore.getState().acknowledgeSessionAbort(sessionId)
  }, [isAbortOver, sessionId])

  return { messages, history, streamingMessageId, retryOverlay, reload: () => void ensureSessionRenderable(sessionId, true, directory) }
}
