import type { MessageRecord, PartRecord, SessionRecord } from '../../../runtime/opencode/records'
import { getSubagentChildSessionId } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { summarizeSessionError, type RecordedSessionError } from '../../../sync/activity/session-errors'
import type { TurnError } from '../../../sync/activity/turn-notices'

export type LastMessageSummary = { role: MessageRecord['role']; timestamp: number; hasError: boolean }

export type OutcomeFacts = { outcome: 'failed' | 'interrupted'; recordedError: TurnError | null; parentToolError: string | null }

/** Why a session that rests has nothing more to say. */
export type SessionTrouble =
  | { kind: 'failed' | 'interrupted'; error: TurnError | null; text?: string | null }
  /** Only worth telling when it stays so for a while. */
  | { kind: 'unanswered'; since: number }

/** Notes and records of switches come after a prompt or an answer without changing who spoke last. */
export function summarizeLastMessage(messages: readonly MessageRecord[]): LastMessageSummary | null {
  const last = messages.findLast(({ role }) => role === 'user' || role === 'assistant' || role === 'shell' || role === 'compaction')
  if (!last) return null
  return { role: last.role, timestamp: last.time.created, hasError: 'error' in last && last.error !== undefined }
}

/** `parentParts`: those of the session that started this one. */
export function readOutcomeFacts(
  session: SessionRecord | undefined,
  messages: readonly MessageRecord[],
  parentParts: () => readonly PartRecord[],
): OutcomeFacts | null {
  const outcome = session?.outcome
  if (!session || (outcome !== 'failed' && outcome !== 'interrupted')) return null
  // The outcome is that of the last run: a prompt sent since has not had its own yet.
  const promptIndex = messages.findLastIndex(({ role }) => role === 'user')
  if ((messages[promptIndex]?.time.created ?? 0) > (session.time.idle ?? Infinity)) return null
  const failed = messages.slice(promptIndex + 1).findLast((message) => message.role === 'assistant' && message.error)
  const call = parentParts().findLast((part) => {
    return part.type === 'tool' && part.state.status === 'error' && getSubagentChildSessionId(part.state.metadata) === session.id
  })
  return {
    outcome,
    recordedError: failed?.role === 'assistant' ? summarizeSessionError(failed.error) : null,
    parentToolError: call?.type === 'tool' && call.state.status === 'error' ? call.state.error : null,
  }
}

type Facts = { recorded: RecordedSessionError | undefined; last: LastMessageSummary | null; outcome: OutcomeFacts | null }

/** For a session that is idle. A message that carries an error shows that itself. */
export function findSessionTrouble({ recorded, last, outcome }: Facts): SessionTrouble | null {
  if (recorded && recorded.time >= (last?.timestamp ?? 0) && !last?.hasError) return { kind: 'failed', error: recorded.error }
  if (outcome && (last?.role === 'user' || (last?.role === 'assistant' && !last.hasError && outcome.recordedError))) {
    if (outcome.recordedError) return { kind: 'failed', error: outcome.recordedError }
    return { kind: outcome.outcome, error: null, text: outcome.parentToolError }
  }
  return last?.role === 'user' && last.timestamp > 0 ? { kind: 'unanswered', since: last.timestamp } : null
}
