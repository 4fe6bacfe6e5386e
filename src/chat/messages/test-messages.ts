/*
 * Builds message and part records that are just complete enough for tests. The builders share one
 * module-wide counter: each part takes a number and so does each message, so ids differ within a
 * run, but the number a record gets depends on what was made before it. Fields passed by a test
 * are spread over the defaults.
 */
import type { AssistantMessage, MessageWithParts, PartRecord, ToolPart, ToolState } from '../../runtime/opencode/records'

// Small messages for tests.

let made = 0
const scope = () => ({ id: `prt_${++made}`, sessionID: 'ses_1', messageID: 'msg_1' })

export function text(words: string, metadata?: Record<string, unknown>): Extract<PartRecord, { type: 'text' }> {
  return { ...scope(), type: 'text', text: words, time: {}, metadata }
}

export function thought(words: string): PartRecord {
  return { ...scope(), type: 'reasoning', text: words, time: {} }
}

export function file(url: string): PartRecord {
  return { ...scope(), type: 'file', mime: 'text/plain', url }
}

export function call(tool: string, state: Record<string, unknown> = {}): ToolPart {
  // Kept in a variable because the call id repeats the part's id.
  const base = scope()
  return { ...base, type: 'tool', tool, callID: base.id, state: { status: 'completed', input: {}, output: '', ...state } as ToolState }
}

export function answer(parts: PartRecord[], fields: Partial<AssistantMessage> = {}): MessageWithParts {
  // Made from local parts, so a formatted clock shows 9:07 in whatever zone the tests run.
  const facts = { agent: 'build', providerID: 'p', modelID: 'm', time: { created: new Date(2024, 2, 5, 9, 7).getTime() } }
  return { info: { id: `msg_${++made}`, sessionID: 'ses_1', role: 'assistant', ...facts, ...fields }, parts }
}

export function prompt(...parts: PartRecord[]): MessageWithParts {
  const { id, sessionID, time } = answer([]).info
  return { info: { id, sessionID, time, role: 'user' }, parts }
}
