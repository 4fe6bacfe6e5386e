import { readStreamedPartId, reasoningPartId, textPartId, toolPartId } from '../../runtime/opencode/conversion/part-ids'
import type { ToolTransition } from '../../runtime/opencode/events'
import type { PartRecord, ToolPart } from '../../runtime/opencode/records'

// Which of a message's parts an event is about. OpenCode numbers texts and thoughts, and leaves open whether it counts only
// those of the kind, as the ids here do, or all that the message holds. And a model may give two calls the same id.

/** -1 when the part is not held. `step`: what became of a tool call. */
export function findToldPart(parts: readonly PartRecord[], partID: string, step?: ToolTransition['kind']): number {
  const index = parts.findLastIndex(({ id }) => id === partID)
  const part = parts[index]
  if (part) return part.type === 'tool' ? findCall(parts, part.callID, step) : index
  const { kind, ordinal } = readStreamedPartId(partID) ?? { ordinal: -1 }
  const other = parts[ordinal]
  return other && other.type === kind && other.time.end === undefined ? ordinal : -1
}

/** Of several calls with one id the first that still waits for this step. */
function findCall(parts: readonly PartRecord[], callID: string, step: ToolTransition['kind'] | undefined): number {
  const awaited = step === undefined || step === 'input' || step === 'called' ? 'pending' : 'running'
  const isCall = (part: PartRecord): part is ToolPart => part.type === 'tool' && part.callID === callID
  const index = parts.findIndex((part) => isCall(part) && part.state.status === awaited)
  return index >= 0 ? index : parts.findLastIndex(isCall)
}

/**
 * The place of a part whose beginning or end an event tells, and the part under the id that it has here; -1 for one that is
 * new. `isWhole`: the message's parts are known from the first on. `startedAt`: when a tool call began.
 */
export function placeToldPart(
  parts: readonly PartRecord[],
  part: PartRecord,
  { isWhole, startedAt }: { isWhole: boolean; startedAt?: number },
): { index: number; part: PartRecord } {
  const under = (id: string) => (id === part.id ? part : { ...part, id })
  if (part.type === 'tool') {
    const calls = parts.filter((one): one is ToolPart => one.type === 'tool' && one.callID === part.callID)
    const last = calls.at(-1)
    const isAnother = last && last.state.status !== 'pending' && startedAt !== undefined && startedAt > last.state.time.start
    if (last && !isAnother) return { index: parts.indexOf(last), part: under(last.id) }
    return { index: -1, part: under(toolPartId(part.callID, calls.length)) }
  }
  const isEnd = (part.type === 'text' || part.type === 'reasoning') && part.time.end !== undefined
  const index = isEnd ? findToldPart(parts, part.id) : parts.findIndex(({ id }) => id === part.id)
  if (index >= 0) return { index, part: under(parts[index]!.id) }
  const told = readStreamedPartId(part.id)
  const earlier = parts.filter(({ type }) => type === part.type).length
  const countsAll = isWhole && told !== null && told.ordinal === parts.length && told.ordinal > earlier
  return { index, part: countsAll ? under(streamedPartId(told.kind, part.messageID, earlier)) : part }
}

/** What events call a part that was read, where OpenCode counts all that a message holds. */
export function toldIdOf(part: PartRecord, index: number): string {
  return part.type === 'text' || part.type === 'reasoning' ? streamedPartId(part.type, part.messageID, index) : part.id
}

function streamedPartId(kind: 'text' | 'reasoning', messageID: string, index: number): string {
  return kind === 'text' ? textPartId(messageID, index) : reasoningPartId(messageID, index)
}
