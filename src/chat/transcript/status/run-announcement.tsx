import { useState } from 'react'
import { createPortal } from 'react-dom'
import { useI18n } from '../../../i18n/i18n-provider'
import type { MessageRecord, SessionRecord } from '../../../runtime/opencode/records'
import { isSameContent } from '../../../sync/same-content'
import {
  useSessionForms,
  useSessionMessagesSelector,
  useSessionPermissions,
  useSessionRecordSelector,
  useSessionStatus,
} from '../../../sync/sync-hooks'

const selectOutcome = (session: SessionRecord | undefined) => session?.outcome
const selectLastEnd = (session: SessionRecord | undefined) => session?.time.idle

function findLastError(messages: readonly MessageRecord[]) {
  const answer = messages.findLast(({ role }) => role === 'assistant')
  return answer?.role === 'assistant' ? answer.error : undefined
}

/** Tells those who can't see it that the agent has begun and how it ended. What it does meanwhile changes too often for that. */
export function RunAnnouncement({ sessionId, directory }: { sessionId: string; directory: string }) {
  const { t } = useI18n()
  const status = useSessionStatus(sessionId, directory)
  const error = useSessionMessagesSelector(sessionId, directory, findLastError, isSameContent)
  const outcome = useSessionRecordSelector(sessionId, directory, selectOutcome)
  const isAsking = useSessionPermissions(sessionId, directory).length + useSessionForms(sessionId, directory).length > 0
  const isRunning = status !== undefined && status.type !== 'idle'
  // A message that OpenCode never took shows the session at work for a moment, and ends nothing.
  const lastEnd = useSessionRecordSelector(sessionId, directory, selectLastEnd)
  const [run, setRun] = useState({ isRunning, hasBegun: isRunning, endBefore: lastEnd })
  if (isRunning !== run.isRunning) setRun(isRunning ? { isRunning, hasBegun: true, endBefore: lastEnd } : { ...run, isRunning })
  const hasEnded = run.hasBegun && lastEnd !== run.endBefore

  const describe = () => {
    if (isRunning) return t(isAsking ? 'chat.announcement.asking' : 'chat.announcement.working')
    if (outcome === 'interrupted' || error?.type === 'aborted') return t('chat.announcement.stopped')
    if (outcome !== 'failed' && !error) return t('chat.announcement.finished')
    return t('chat.announcement.failed', { reason: error?.message || t('chat.sessionError.noDetails') })
  }
  return createPortal(
    // A panel or page over the chat makes all that is in it silent.
    <p aria-live="polite" className="sr-only">
      {(isRunning || hasEnded) && describe()}
    </p>,
    document.body,
  )
}
