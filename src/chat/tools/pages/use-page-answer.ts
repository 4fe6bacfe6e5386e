import { useMemo, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { ToolPart } from '../../../runtime/opencode/records'
import type { HtmlQuestionAsk } from '../../../runtime/opencode/tool-calls/html-question-card'
import { toast } from '../../../ui/toast'
import { submitHtmlRenderAnswer } from './page-answer'
import type { HtmlRenderSubmission } from './page-messages'

/** What the user has answered through a page of the agent, and how a page takes the answer. */
export function usePageAnswer({ sessionID: sessionId, callID: callId }: ToolPart, ask: HtmlQuestionAsk) {
  const { t } = useI18n()
  // Known here before the agent's call says so.
  const [ownAnswer, setOwnAnswer] = useState<HtmlRenderSubmission | null>(null)
  const answered = ask.kind === 'answered' ? ask : ownAnswer
  const waiting = !answered && ask.kind === 'waiting'
  const answer = answered?.data ?? null
  const answerState = useMemo(() => ({ waiting, answer }), [waiting, answer])

  async function onSubmit(submission: HtmlRenderSubmission): Promise<void> {
    try {
      await submitHtmlRenderAnswer({ sessionId, callId, ...submission })
      setOwnAnswer(submission)
    } catch (error) {
      toast.failure(t('chat.htmlRender.answerFailed'), error)
      throw error
    }
  }
  return { answered, answerState, onSubmit }
}
