/*
 * Turns a tool call that renders a page into what its card shows: the page, its title and the
 * state of its question. Input decides whether an answer is awaited, the call's status and result
 * metadata decide what came of it.
 */
import { isRecord } from '../../../lib/is-record'
import { isRenderedPageTool } from '../../../lib/tool-names'
import type { ToolState } from '../records'

/** Whether a page that the agent shows asks the user something, and what became of it. */
export type HtmlQuestionAsk =
  | { kind: 'waiting' | 'unanswered' | 'answered-in-chat' | 'show' }
  | { kind: 'answered'; summary: string; data: unknown }

export type HtmlQuestionCardState = { html: string; title: string; ask: HtmlQuestionAsk }

/** Null when the call shows no page. */
export function getHtmlQuestionCardState(tool: string, state: ToolState): HtmlQuestionCardState | null {
  if (!isRenderedPageTool(tool)) return null
  const input: Record<string, unknown> = state.input
  const parameters = isRecord(input.parameters) ? input.parameters : {}
  // Nested parameters go before top-level fields. Only null or undefined falls through: an empty
  // nested html isn't replaced by the outer one and gives no card.
  const html = parameters.html ?? input.html
  const title = parameters.title ?? input.title
  if (typeof html !== 'string' || !html.trim() || typeof title !== 'string' || !title) return null
  const ask = readAsk(state, (parameters.awaitAnswer ?? input.awaitAnswer) === true)
  return ask && { html, title, ask }
}

function readAsk(state: ToolState, awaitsAnswer: boolean): HtmlQuestionAsk | null {
  if (awaitsAnswer && state.status === 'running') return { kind: 'waiting' }
  if (awaitsAnswer && state.status === 'error') return { kind: 'unanswered' }
  // A page that asks nothing gets its card only once the call has completed.
  if (state.status !== 'completed') return null
  const result = state.metadata?.morvalen
  if (!isRecord(result) || result.ok !== true) return null
  const answer = isRecord(result.answer) ? result.answer : {}
  if (answer.answered === true) return { kind: 'answered', summary: String(answer.summary ?? ''), data: answer.data }
  // Only an explicit false means that the user replied in the chat; a result without an answer
  // just shows the page.
  return { kind: answer.answered === false ? 'answered-in-chat' : 'show' }
}
