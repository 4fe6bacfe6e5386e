/*
 * Turns a list of questions into one form, waits until the user answers or dismisses it, and gives
 * back one `"question"="answer"` entry for each. Fields and answers meet only through the key made
 * from a question's position, so both sides have to number the questions alike.
 */
import type { FormRequestField } from '../kernel'
import { ToolFailure, type Tool } from './tool'

export type Question = {
  question: string
  /** A few words above the question. */
  header?: string
  options?: { label: string; description?: string }[]
  multiple?: boolean
  /** Whether the user may write an answer of their own; yes unless false. */
  custom?: boolean
}

export const question: Tool<{ questions: Question[] }> = async ({ questions }, call) => {
  const [first, ...others] = questions
  if (!first) throw new ToolFailure('There is no question to ask.', 'question.empty')
  const answer = await call.run.askForm({
    title: others.length > 0 ? 'Questions' : (first.header ?? 'Question'),
    fields: [toField(first, 0), ...others.map((entry, index) => toField(entry, index + 1))],
    metadata: { kind: 'question', callID: call.callID },
  })
  if (!answer) throw new ToolFailure('The user dismissed the question.', 'question.dismissed')
  // An answer may be one value or a list; wrapping and flattening treats both alike, so `['a',
  // 'b']` becomes `a, b`. A key without a value reads Unanswered.
  const lines = questions.map((entry, index) => `"${entry.question}"="${[answer[fieldKey(index)] ?? 'Unanswered'].flat().join(', ')}"`)
  return { text: lines.join('\n') }
}

function toField(entry: Question, index: number): FormRequestField {
  const base = { key: fieldKey(index), title: entry.question, required: true }
  const options = entry.options?.map(({ label, description }) => ({ value: label, label, ...(description ? { description } : {}) }))
  // Without options the field takes free text, and `multiple` and `custom` have no effect.
  if (!options) return { ...base, type: 'string' }
  return { ...base, type: entry.multiple ? 'multiselect' : 'string', options, custom: entry.custom ?? true }
}

function fieldKey(index: number): string {
  return `question${index + 1}`
}
