import type { MessageWithParts } from '../../../runtime/opencode/records'

/** The type of the error that stands for an attempt which will be repeated. */
export const retryNoticeType = 'SessionRetry'

export type RetryOverlay = { sessionId: string | null; message: string; confirmedAt?: number; fallbackTimestamp: number }

/** Puts the reason for an automatic retry on the answer to the last prompt, and makes up an answer where there is none. */
export function applyRetryNotice(messages: readonly MessageWithParts[], overlay: RetryOverlay | null): readonly MessageWithParts[] {
  const promptIndex = overlay?.sessionId ? messages.findLastIndex(({ info }) => info.role === 'user') : -1
  if (!overlay?.sessionId || promptIndex < 0) return messages
  const error = { type: retryNoticeType, message: overlay.message }

  const answerIndex = messages.findLastIndex(({ info }) => info.role === 'assistant')
  const answer = answerIndex > promptIndex ? messages[answerIndex] : undefined
  if (answer?.info.role === 'assistant') {
    return answer.info.error ? messages : messages.with(answerIndex, { ...answer, info: { ...answer.info, error } })
  }
  const time = overlay.confirmedAt ?? overlay.fallbackTimestamp
  return messages.toSpliced(promptIndex + 1, 0, {
    info: {
      id: `synthetic_retry_notice_${overlay.sessionId}`,
      sessionID: overlay.sessionId,
      role: 'assistant',
      agent: '',
      providerID: '',
      modelID: '',
      time: { created: time, completed: time },
      finish: 'stop',
      error,
    },
    parts: [],
  })
}
