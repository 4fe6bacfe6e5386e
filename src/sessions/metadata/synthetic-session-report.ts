/*
 * Reads the report of an ended session out of a synthetic message, checking its metadata first and
 * then unwrapping its text.
 */
import type { MessageRecord } from '../../runtime/opencode/records'

/** How a session ended that the agent had started beside its own. */
export type SyntheticSessionReport = {
  sessionID: string
  state: 'completed' | 'error' | 'cancelled'
  title?: string
  output: string
  reportedAt: number
}

/**
 * Typed as unknown so that includes takes the unchecked state as it comes.
 */
const states: readonly unknown[] = ['completed', 'error', 'cancelled'] satisfies SyntheticSessionReport['state'][]
/**
 * The tag must enclose the whole text apart from outer whitespace; otherwise nothing matches and
 * the text is reported unchanged.
 */
const wrapped = /^\s*<morvalen-session\b[^>]*>\n?([\s\S]*?)\n?<\/morvalen-session>\s*$/

/** Null for every other message. */
export function parseSyntheticSessionMessage(message: MessageRecord): SyntheticSessionReport | null {
  if (message.role !== 'synthetic') return null
  const { source, sessionID, state, title } = message.metadata ?? {}
  if (source !== 'morvalen-session' || typeof sessionID !== 'string' || !sessionID || !states.includes(state)) return null
  // A missing title is fine, but one of another type rejects the whole message.
  if (title !== undefined && typeof title !== 'string') return null
  return {
    sessionID,
    state: state as SyntheticSessionReport['state'],
    ...(title !== undefined && { title }),
    output: wrapped.exec(message.text)?.[1] ?? message.text,
    reportedAt: message.time.created,
  }
}
