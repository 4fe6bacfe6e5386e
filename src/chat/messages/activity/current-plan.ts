import type { MessageWithParts, PartRecord } from '../../../runtime/opencode/records'
import { readTasks } from '../../../runtime/opencode/tool-calls/tool-call-summary'

const isPlan = (part: PartRecord) => part.type === 'tool' && part.state.status !== 'error' && readTasks(part.state.input) !== null

const listPlans = (messages: readonly MessageWithParts[]) => messages.flatMap(({ parts }) => parts.filter(isPlan))

export const countPlans = (messages: readonly MessageWithParts[]) => listPlans(messages).length

/**
 * An agent writes its whole plan down again at each step. Of one turn only the newest version is worth a row. `count`: how many there were
 * when somebody began to read among the rows; none of them leaves since.
 */
export function withoutOldPlans(messages: readonly MessageWithParts[], count?: number): readonly MessageWithParts[] {
  const old = new Set(listPlans(messages).slice(0, count).slice(0, -1))
  if (old.size === 0) return messages
  return messages.map((message) => {
    return message.parts.some((part) => old.has(part)) ? { ...message, parts: message.parts.filter((part) => !old.has(part)) } : message
  })
}
