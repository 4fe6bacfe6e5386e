/*
 * Shows a question call in one of four ways: its error, the answers paired with their questions,
 * the questions with their options, or a note that a response is awaited. Answers are parsed from
 * the output text and questions are read from the input, and the questions appear only while there
 * are no answers. The input is treated as untyped throughout.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { isRecord } from '../../../lib/is-record'
import type { ToolState } from '../../../runtime/opencode/records'
import { firstText } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { FormMarkdown } from '../../messages/parts/form-markdown'
import { parseQuestionAnswers } from '../outputs/output-parsers'
import { BodyNote, ErrorBox } from './body-notes'
import { ToolOutputSurface } from './output-surface'

/** What the agent asked, and what it was told. */
export function QuestionOutput({ state }: { state: ToolState }) {
  const { t } = useI18n()
  if (state.status === 'error') return <ErrorBox {...state} />
  // Before completion the list is empty, which leaves the questions on show. A completed output
  // from which no answer can be parsed falls back to them in the same way.
  const answers = state.status === 'completed' ? parseQuestionAnswers(state.output) : []
  const questions = recordsOf(state.input.questions)
  // The sum is zero only when both lists are empty, for instance before the input has arrived.
  if (answers.length + questions.length === 0) return <BodyNote>{t('chat.toolPart.awaitingResponse')}</BodyNote>
  return (
    <ToolOutputSurface label={t('chat.toolPart.output')} maxHeightClass="max-h-[40vh]" className="space-y-2 px-3 py-2">
      {answers.map(({ question, answer }, index) => (
        <div key={index} dir="auto">
          <FormMarkdown content={question} size="micro" className="text-muted-foreground" />
          <p dir="auto" className="whitespace-pre-wrap wrap-anywhere">
            {answer}
          </p>
        </div>
      ))}
      {answers.length === 0 &&
        questions.map((entry, index) => (
          <div key={index} dir="auto">
            <p className="text-micro text-muted-foreground">
              <bdi>{firstText(entry, 'header')}</bdi>
            </p>
            <FormMarkdown content={firstText(entry, 'question') ?? ''} size="meta" />
            <div className="mt-1 flex flex-wrap gap-1 empty:hidden">
              {recordsOf(entry.options).map((option, place) => (
                <bdi key={place} className="rounded-sm bg-active px-1.5 py-0.5 text-micro text-muted-foreground">
                  {firstText(option, 'label')}
                </bdi>
              ))}
            </div>
          </div>
        ))}
    </ToolOutputSurface>
  )
}

/**
 * Anything but a list gives an empty list, and entries that are not records are left out, so
 * callers can map over the result and read fields without checks of their own.
 */
function recordsOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}
