import { isConversationRole } from '../../runtime/opencode/message-roles'
import type { MessageRecord, MessageWithParts, PartRecord } from '../../runtime/opencode/records'
import { isFinishedToolStatus } from '../../runtime/opencode/tool-calls/tool-call-readers'
import { addNullable, type Interval, mergeIntervals, nonNegativeOrNull, sumIntervals, tokensPerSecond } from './figures'

// What OpenCode reports of the last finished turn, added up. A figure that it doesn't report is null, never 0.

type StepTelemetry = {
  toolDurationMs: number | null
  /** Without the time that tools took. */
  llmDurationMs: number | null
  /** Until the model began to answer. */
  ttftMs: number | null
  inputTokens: number | null
  outputTokens: number | null
  reasoningTokens: number | null
  cacheReadTokens: number | null
  cacheWriteTokens: number | null
  cost: number | null
}

export type TurnTelemetry = {
  stepsCount: number
  elapsedDurationMs: number | null
  totalLlmDurationMs: number | null
  totalToolDurationMs: number | null
  avgTtftMs: number | null
  tokensPerSecond: number | null
  /** Of the last answer alone, while it was being written. */
  responseTokensPerSecond: number | null
  inputTokens: number | null
  outputTokens: number | null
  reasoningTokens: number | null
  totalGeneratedTokens: number | null
  cacheHitPercent: number | null
  cost: number | null
}

/** When each of the parts worked; null when one of them has no time within the step. */
function intervalsWithin(parts: readonly PartRecord[], [created, completed]: Interval): Interval[] | null {
  const intervals: Interval[] = []
  for (const part of parts) {
    const time = part.type === 'tool' ? ('time' in part.state ? part.state.time : {}) : 'time' in part ? part.time : {}
    const { start, end } = { start: undefined, end: undefined, ...time }
    if (start === undefined || end === undefined || !(created <= start && start <= end && end <= completed)) return null
    intervals.push([start, end])
  }
  return intervals
}

function spanOf({ info: { time } }: MessageWithParts): Interval | null {
  const [created, completed] = [nonNegativeOrNull(time.created), nonNegativeOrNull(time.completed)]
  return created !== null && completed !== null && completed >= created ? [created, completed] : null
}

/**
 * How fast an answer was written; null for one that called tools, whose tokens are not all text. Messages that were read from OpenCode
 * have no times of their texts: those begin with the message, which would count the model's thoughts and waits as writing.
 */
function computeResponseTokensPerSecond(message: MessageWithParts): number | null {
  const { info, parts } = message
  const span = spanOf(message)
  if (info.role !== 'assistant' || info.error || !span || parts.some(({ type }) => type === 'tool')) return null
  const tokens = nonNegativeOrNull(info.tokens?.output)
  const written = intervalsWithin(
    parts.filter((part) => part.type === 'text' && part.text !== ''),
    span,
  )
  if (tokens === null || !written || written.some(([start, end]) => start === end || start === span[0])) return null
  return tokensPerSecond(tokens, sumIntervals(mergeIntervals(written)))
}

function computeStepTelemetry(message: MessageWithParts): StepTelemetry | null {
  const { info, parts } = message
  if (info.role !== 'assistant' || info.time.completed === undefined) return null
  const span = spanOf(message)
  const tools = parts.filter((part) => part.type === 'tool')
  const areOver = tools.every(({ state }) => isFinishedToolStatus(state.status))
  const toolIntervals = span && areOver ? intervalsWithin(tools, span) : null
  const toolDurationMs = toolIntervals && sumIntervals(mergeIntervals(toolIntervals))
  const starts = parts.flatMap((part) => {
    const start = part.type === 'text' || part.type === 'reasoning' ? part.time.start : undefined
    return span && start !== undefined && span[0] < start && start <= span[1] ? start - span[0] : []
  })
  return {
    toolDurationMs,
    llmDurationMs: span && toolDurationMs !== null ? nonNegativeOrNull(span[1] - span[0] - toolDurationMs) : null,
    ttftMs: starts.length > 0 ? Math.min(...starts) : null,
    inputTokens: nonNegativeOrNull(info.tokens?.input),
    outputTokens: nonNegativeOrNull(info.tokens?.output),
    reasoningTokens: nonNegativeOrNull(info.tokens?.reasoning),
    cacheReadTokens: nonNegativeOrNull(info.tokens?.cache?.read),
    cacheWriteTokens: nonNegativeOrNull(info.tokens?.cache?.write),
    cost: nonNegativeOrNull(info.cost),
  }
}

/** From the user's message on. `isBusy`: the last turn isn't over, so the one before counts. */
export function findLastTurn(messages: readonly MessageRecord[], isBusy: boolean): readonly MessageRecord[] {
  const isPrompt = ({ role }: MessageRecord) => role === 'user'
  const finished = isBusy ? messages.slice(0, Math.max(0, messages.findLastIndex(isPrompt))) : messages
  return finished.slice(finished.findLastIndex(isPrompt))
}

/** Null while the last turn is not over, and when its beginning is not loaded. */
export function computeTurnTelemetry(messages: readonly MessageWithParts[]): TurnTelemetry | null {
  const end = messages.findLastIndex(({ info }) => isConversationRole(info.role))
  const begin = messages.findLastIndex(({ info }) => info.role === 'user')
  const last = messages[end]
  const asked = messages[begin]
  if (last?.info.role !== 'assistant' || !asked) return null
  const answers = messages.slice(begin + 1, end + 1).filter(({ info }) => info.role === 'assistant')
  const steps = answers.flatMap((answer) => computeStepTelemetry(answer) ?? [])
  if (steps.length === 0 || steps.length < answers.length) return null

  const sum = (field: keyof StepTelemetry) => steps.map((step) => step[field]).reduce(addNullable, 0)
  const ttft = sum('ttftMs')
  const totalLlmDurationMs = sum('llmDurationMs')
  const [inputTokens, outputTokens, reasoningTokens] = [sum('inputTokens'), sum('outputTokens'), sum('reasoningTokens')]
  const totalGeneratedTokens = addNullable(outputTokens, reasoningTokens)
  const cacheRead = sum('cacheReadTokens')
  const read = addNullable(addNullable(inputTokens, cacheRead), sum('cacheWriteTokens'))
  return {
    stepsCount: steps.length,
    elapsedDurationMs: nonNegativeOrNull((last.info.time.completed ?? NaN) - asked.info.time.created),
    totalLlmDurationMs,
    totalToolDurationMs: sum('toolDurationMs'),
    avgTtftMs: ttft === null ? null : ttft / steps.length,
    tokensPerSecond:
      totalGeneratedTokens === null || totalLlmDurationMs === null ? null : tokensPerSecond(totalGeneratedTokens, totalLlmDurationMs),
    responseTokensPerSecond: computeResponseTokensPerSecond(last),
    inputTokens,
    outputTokens,
    reasoningTokens,
    totalGeneratedTokens,
    cacheHitPercent: cacheRead !== null && read ? Math.round((cacheRead / read) * 100) : null,
    cost: sum('cost'),
  }
}
