import { hasSameItems } from '../../../lib/collections'
import type { MessageWithParts } from '../../../runtime/opencode/records'
import type { MessageListEntry, TurnProjection } from './turn-types'

type EntryOptions = {
  messages: readonly MessageWithParts[]
  projection: TurnProjection
  /** False where activity is never folded away, so that a later answer means nothing to a turn. */
  groupsActivity: boolean
  /** Entries that say the same as one of these are that very object, and so is the list. */
  previous?: readonly MessageListEntry[]
}

/** One entry for each turn and for each message outside of turns, in the order of the messages. */
export function buildMessageListEntries(options: EntryOptions): readonly MessageListEntry[] {
  const { messages, projection, groupsActivity, previous = [] } = options
  const { turns, turnById, ungroupedMessageIds } = projection
  const lastAnswered = groupsActivity ? turns.findLastIndex((turn) => turn.assistantMessages.length > 0) : -1
  const fresh: MessageListEntry[] = []
  let turnIndex = 0
  for (const message of messages) {
    const { id } = message.info
    const turn = turnById.get(id)
    if (turn) {
      fresh.push({ kind: 'turn', key: `turn:${id}`, turn, isLastTurn: turn === turns.at(-1), hasLaterAssistant: turnIndex < lastAnswered })
      turnIndex += 1
    } else if (ungroupedMessageIds.has(id)) fresh.push({ kind: 'ungrouped', key: `msg:${id}`, message })
  }

  const known = new Map(previous.map((entry) => [entry.key, entry]))
  const entries = fresh.map((entry) => {
    const held = known.get(entry.key)
    return held && isSameEntry(held, entry) ? held : entry
  })
  return hasSameItems(entries, previous) ? previous : entries
}

function isSameEntry(one: MessageListEntry, other: MessageListEntry): boolean {
  if (one.kind === 'ungrouped') return other.kind === 'ungrouped' && one.message === other.message
  return (
    other.kind === 'turn' &&
    one.turn === other.turn &&
    one.isLastTurn === other.isLastTurn &&
    one.hasLaterAssistant === other.hasLaterAssistant
  )
}

/** The messages of an entry that can be scrolled to. */
export function messageIdsOfEntry(entry: MessageListEntry): readonly string[] {
  return (entry.kind === 'turn' ? entry.turn.messages : [entry.message]).map(({ info }) => info.id)
}

export function firstMessageOfEntry(entry: MessageListEntry): MessageWithParts {
  return entry.kind === 'turn' ? entry.turn.userMessage : entry.message
}
