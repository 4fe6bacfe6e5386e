import type { MessageWithParts, PartRecord } from '../../../runtime/opencode/records'
import { readTasks } from '../../../runtime/opencode/tool-calls/tool-call-summary'

const isPlan = (part: PartRecord) => part.type === 'tool' && part.state.status !== 'error' && readTasks(part.state.input) !== null

/** An agent writes its whole plan down again at each step. Of one turn only the newest version is worth a row. */
export function withoutOldPlans(messages: MessageWithParts[]): MessageWithParts[] {
  const plans = messages.flatMap(({ parts }) => parts.filter(isPlan))
  const old = new Set(plans.slice(0, -1))
  if (old.size === 0) return messages
  return messages.map((message) => {
    return message.parts.some((part) => old.has(part)) ? { ...message, parts: message.parts.filter((part) => !old.has(part)) } : message
  })
}
