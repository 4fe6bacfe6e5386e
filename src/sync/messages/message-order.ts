import type { MessageRecord } from '../../runtime/opencode/records'

// Messages of a session are kept in OpenCode's order, oldest first: a page that is read says it, and what events bring is
// news and comes last. Times and ids say nothing about it: several clocks make them.

/** In plain code-unit order, the same everywhere. */
export function compareIds(one: string, other: string): number {
  return one < other ? -1 : one > other ? 1 : 0
}

/**
 * The messages of a page and those that are held. What the page lacks stays behind the message it followed. `idsBefore`:
 * what was held when the page was asked for. Anything else is newer than the page, also if nothing tells what it followed.
 */
export function joinInOrder(
  held: readonly MessageRecord[],
  page: readonly MessageRecord[],
  idsBefore?: ReadonlySet<string>,
): MessageRecord[] {
  const ids = new Set(page.map(({ id }) => id))
  const end = held.findLastIndex(({ id }) => ids.has(id)) + 1
  const followers = new Map<string, MessageRecord[]>()
  const news: MessageRecord[] = []
  let leader = ''
  for (const message of held.slice(0, end)) {
    if (ids.has(message.id)) leader = message.id
    else if (!leader && idsBefore?.has(message.id) === false) news.push(message)
    else followers.set(leader, [...(followers.get(leader) ?? []), message])
  }
  const behind = (id: string) => followers.get(id) ?? []
  return [...behind(''), ...page.flatMap((message) => [message, ...behind(message.id)]), ...news, ...held.slice(end)]
}

/** Looked for from the end: what changes is almost always among the newest. */
export function findMessageIndex(messages: readonly MessageRecord[], messageID: string): number {
  for (let index = messages.length - 1; index >= 0; index--) {
    if (messages[index]!.id === messageID) return index
  }
  return -1
}

type Histories = { message: Record<string, MessageRecord[]>; wholeHistories: Record<string, true> }

/**
 * The place of the first message that a revert sets aside. One that is not held is older than all that are; where those
 * are the whole session there is no such message, and nothing is set aside.
 */
export function findRevertPoint({ message, wholeHistories }: Histories, sessionID: string, messageID: string): number {
  const messages = message[sessionID] ?? []
  const index = findMessageIndex(messages, messageID)
  if (index >= 0) return index
  return wholeHistories[sessionID] ? messages.length : 0
}

/** The session's messages before a revert point. */
export function visibleMessages(state: Histories, sessionID: string, revertMessageID: string | undefined): MessageRecord[] {
  const messages = state.message[sessionID] ?? noMessages
  return revertMessageID ? messages.slice(0, findRevertPoint(state, sessionID, revertMessageID)) : messages
}

/** Always the same one, so that views don't draw anew. */
const noMessages: MessageRecord[] = []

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
