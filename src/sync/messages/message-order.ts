import type { MessageRecord } from '../../runtime/opencode/records'

// Messages of a session are kept oldest first: by the time at which they entered the conversation, then by id.

export function compareMessages(one: MessageRecord, other: MessageRecord): number {
  const byTime = one.time.created - other.time.created
  return byTime !== 0 ? byTime : compareIds(one.id, other.id)
}

/** In plain code-unit order, the same everywhere. */
export function compareIds(one: string, other: string): number {
  return one < other ? -1 : one > other ? 1 : 0
}

/** Changes the list. What streams belongs at the end, so the place is looked for from there. */
export function insertMessage(messages: MessageRecord[], message: MessageRecord): void {
  let index = messages.length
  while (index > 0 && compareMessages(messages[index - 1]!, message) > 0) index -= 1
  messages.splice(index, 0, message)
}

/** Changes the list. */
export function replaceMessage(messages: MessageRecord[], index: number, message: MessageRecord): void {
  const held = messages[index]
  if (held && held.id === message.id && held.time.created === message.time.created) {
    messages[index] = message
    return
  }
  messages.splice(index, 1)
  insertMessage(messages, message)
}

/** Looked for from the end: what changes is almost always among the newest. */
export function findMessageIndex(messages: readonly MessageRecord[], messageID: string): number {
  for (let index = messages.length - 1; index >= 0; index--) {
    if (messages[index]!.id === messageID) return index
  }
  return -1
}

type Identified = { id: string }

/** Binary search in a list sorted by id. `index` is the place where the id is or belongs. */
export function sortedSearch(list: readonly Identified[], id: string): { found: boolean; index: number } {
  let low = 0
  let high = list.length
  while (low < high) {
    const middle = (low + high) >>> 1
    if (list[middle]!.id < id) low = middle + 1
    else high = middle
  }
  return { found: list[low]?.id === id, index: low }
}
