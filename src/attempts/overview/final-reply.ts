import { type Interval, mergeIntervals, sumIntervals } from '../../chat/work-status/figures'
import { isQuestionTool } from '../../lib/tool-names'
import { opencodeClient } from '../../runtime/opencode/client'
import type { MessageWithParts, PartRecord, SessionRecord } from '../../runtime/opencode/records'
import { readMultiRunMembership } from '../../sessions/attempts/membership'
import { readAllMessages } from '../actions/first-prompt'

export type FinalReply = {
  text: string
  error?: string
  /** The chat had other prompts after the one that it answers. */
  hasGoneOn?: true
}

/** What the session has come to, and for how long an agent has worked on that. What was taken back doesn't count. */
export async function readFinalReply(session: SessionRecord): Promise<FinalReply & { workTime: number }> {
  // The lists, where it comes from, follow a moment later when something is taken back.
  const [messages, { revert }] = await Promise.all([readAllMessages(session), opencodeClient.getSession(session.id, session.directory)])
  const standing = takeStanding(messages, revert?.messageID)
  // Of a chat that others were asked beside only the answer to their prompt can be compared with theirs.
  const turns = takeTurn(standing, readMultiRunMembership(session)?.promptId)
  return { ...findFinalReply(turns), ...(turns.length < standing.length && { hasGoneOn: true }), workTime: measureTurns(turns) }
}

function takeStanding(messages: readonly MessageWithParts[], revertedFrom: string | undefined): readonly MessageWithParts[] {
  const end = revertedFrom === undefined ? -1 : messages.findIndex(({ info }) => info.id === revertedFrom)
  return end < 0 ? messages : messages.slice(0, end)
}

/** Up to the prompt that follows this one; all of them without it. */
export function takeTurn(messages: readonly MessageWithParts[], promptId: string | undefined): readonly MessageWithParts[] {
  const start = messages.findIndex(({ info }) => info.id === promptId)
  const next = start < 0 ? -1 : messages.findIndex(({ info }, index) => index > start && info.role === 'user')
  return next < 0 ? messages : messages.slice(0, next)
}

export function findFinalReply(messages: readonly MessageWithParts[]): FinalReply {
  const prompt = messages.findLastIndex(({ info }) => info.role === 'user')
  const answers = messages.slice(prompt + 1).flatMap(({ info, parts }) => {
    return info.role === 'assistant' ? { text: textOf(parts), error: info.error?.message } : []
  })
  const error = answers.at(-1)?.error
  return { text: answers.findLast(({ text }) => text)?.text ?? '', ...(error && { error }) }
}

/**
 * In milliseconds, from each prompt to the end of its answer: how long its user reads in between, or thinks about a question, says nothing
 * about the model. Of a permission nobody knows how long it was waited for: that is a part of the call that needed it.
 */
export function measureTurns(messages: readonly MessageWithParts[]): number {
  let [total, start, end] = [0, 0, 0]
  for (const { info } of messages) {
    if (info.role === 'user') {
      total += end - start
      start = end = info.time.created
    } else if (info.role === 'assistant') end = Math.max(end, info.time.completed ?? info.time.created)
  }
  const waits = mergeIntervals(messages.flatMap(({ parts }) => parts.flatMap(findWait)))
  return Math.max(0, total + end - start - sumIntervals(waits))
}

/** When it waited for the user to answer its question. */
function findWait(part: PartRecord): Interval[] {
  if (part.type !== 'tool' || !isQuestionTool(part.tool)) return []
  const { state } = part
  return state.status === 'completed' || state.status === 'error' ? [[state.time.start, state.time.end]] : []
}

function textOf(parts: readonly PartRecord[]): string {
  return parts
    .flatMap((part) => (part.type === 'text' ? part.text : []))
    .join('\n')
    .trim()
}
