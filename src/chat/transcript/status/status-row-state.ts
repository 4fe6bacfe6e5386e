/*
 * Puts together what a status row says about one chat. The working state decides whether there is
 * anything to say; a selector over the messages turns the parts of an open answer into an activity
 * and picks the model and a retry note. The hook then joins these with the session's status and
 * the provider's settings into one record.
 */
import { useCallback } from 'react'
import { useConfigStore } from '../../../config/config-store'
import { getModelDisplayName } from '../../../config/models/model-labels'
import { useAwayStore } from '../../../config/opencode/away-store'
import { useI18n } from '../../../i18n/i18n-provider'
import type { MessageRecord, SessionRecord } from '../../../runtime/opencode/records'
import { useChatScope } from '../../../sessions/chat-scope'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import type { ChildStoreState } from '../../../sync/directories/child-store'
import { isSameContent } from '../../../sync/same-content'
import { useSessionMessagesSelector, useSessionRecordSelector, useSessionStatus } from '../../../sync/sync-hooks'
import { describeMessageActivity, findStatusAssistant, type MessageActivity } from './message-activity'
import { useSessionWorkingState } from './working-state'

export type RetryInfo = { attempt: number; next: number }

export type SessionWorkingRecord = MessageActivity & {
  retryInfo: RetryInfo | null
  sendingSince?: number
  providerId?: string
  modelName?: string
}

const selectModel = (session: SessionRecord | undefined) => session?.model

/** What the agent is doing in this chat. Null while it does nothing, waits for the user, or has just been stopped. */
export function useStatusRowState(): SessionWorkingRecord | null {
  const { t } = useI18n()
  const { sessionId, directory } = useChatScope()
  const { isWorking } = useSessionWorkingState(sessionId, directory)
  const status = useSessionStatus(sessionId, directory)
  // No flag gives undefined, which is not false, so only a stop that is not yet acknowledged hides
  // the row.
  const isAborted = useSessionUiStore((state) => state.sessionAbortFlags.get(sessionId ?? '')?.acknowledged === false)
  const sessionModel = useSessionRecordSelector(sessionId, directory, selectModel, isSameContent)
  // Asked at every piece of text, and the same as before for nearly all of them.
  const select = useCallback(
    (messages: readonly MessageRecord[], state: ChildStoreState | undefined) => {
      const { assistant, model } = findStatusAssistant(messages, sessionModel)
      // A completed answer counts as none, so its old parts are not read and the activity is
      // described from an empty list.
      const open = assistant?.time.completed === undefined ? assistant : null
      return { activity: describeMessageActivity((open && state?.part[open.id]) || [], t), model, retry: open?.retry ?? null }
    },
    [sessionModel, t],
  )
  // The selector makes a new object on every run, so results have to be compared by content, not
  // by identity.
  const { activity, model, retry } = useSessionMessagesSelector(sessionId, directory, select, isSameContent, isWorking)
  const provider = useConfigStore((state) => state.providers.find(({ id }) => id === model?.providerId))

  const isAway = useAwayStore((state) => state.isAway)

  // Stands below every hook, since React needs the same hooks in the same order on each render.
  if (!isWorking || isAborted || isAway) return null
  // The note on the message stays when the next attempt has begun to bring something.
  const noted = retry && activity.isGenericStatus ? { attempt: retry.attempt, next: retry.at } : null
  // The session's own retry status goes before the note on the message. A sending time comes only
  // with a busy status, and a blank model name becomes undefined.
  return {
    ...activity,
    retryInfo: status?.type === 'retry' ? { attempt: status.attempt, next: status.next } : noted,
    sendingSince: status?.type === 'busy' ? status.sendingSince : undefined,
    providerId: model?.providerId,
    modelName: getModelDisplayName(provider, model?.modelId).trim() || undefined,
  }
}
