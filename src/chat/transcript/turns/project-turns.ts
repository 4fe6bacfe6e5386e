import { hasSameItems } from '../../../lib/collections'
import type { MessageWithParts, PartRecord } from '../../../runtime/opencode/records'
import { summarizeTurnActivity } from '../../messages/activity/activity-summary'
import { createHiddenParentTracker, isHiddenUserMessage } from './message-kinds'
import type { ChatTurn, MessageListEntry, TurnChangedFile, TurnMembers, TurnProjection } from './turn-types'

export type TurnProjectionOptions = {
  showTurnChangedFiles: boolean
  /** The session's oldest message is among them. */
  hasStart?: boolean
  /** Made with the same options. Its turns are taken over where their messages are the same. */
  previousProjection?: TurnProjection
}

/**
 * Groups messages into turns. Answers that come before the first one are left out while their prompt may still be loaded. Where
 * there is none, the first of them opens the turn.
 */
export function projectTurns(messages: readonly MessageWithParts[], options: TurnProjectionOptions): TurnProjection {
  const groups: TurnMembers[] = []
  const ungroupedMessageIds = new Set<string>()
  const trackParent = createHiddenParentTracker()
  const openTurn = (message: MessageWithParts) => {
    ungroupedMessageIds.delete(message.info.id)
    groups.push({ turnId: message.info.id, userMessage: message, messages: [message], assistantMessages: [] })
  }

  for (const [index, message] of messages.entries()) {
    const { id, role } = message.info
    const parent = messages[trackParent(message, index)]
    if (parent) openTurn(parent)
    const turn = groups.at(-1)
    if (role === 'assistant') {
      if (!turn && options.hasStart) openTurn(message)
      else turn?.messages.push(message)
      groups.at(-1)?.assistantMessages.push(message)
    } else if (role !== 'user') ungroupedMessageIds.add(id)
    // Joining a turn across a row that stands between would put the answer above that row.
    else if (turn && isHiddenUserMessage(message) && turn.messages.at(-1) === messages[index - 1]) turn.messages.push(message)
    else openTurn(message)
  }

  const turns = groups.map((members) => {
    const previous = options.previousProjection?.turnById.get(members.turnId)
    return previous && hasSameItems(previous.messages, members.messages) ? previous : decorateTurn(members, options.showTurnChangedFiles)
  })
  return { turns, turnById: new Map(turns.map((turn) => [turn.turnId, turn])), ungroupedMessageIds }
}

/** Most turns of a long session are never drawn, so what takes a walk through their parts waits until it is read. */
function decorateTurn(members: TurnMembers, showTurnChangedFiles: boolean): ChatTurn {
  const last = members.assistantMessages.at(-1)?.info
  const hasFiles = showTurnChangedFiles && last?.role === 'assistant' && last.finish === 'stop'
  const listFiles = () => {
    return summarizeTurnActivity(members.assistantMessages).changedFiles.map(({ path, ...counts }) => ({ file: path, ...counts }))
  }
  let files: TurnChangedFile[] | undefined
  return {
    ...members,
    get changedFiles() {
      return hasFiles ? (files ??= listFiles()) : undefined
    },
  }
}

type LiveOptions = { livePartsByMessageId: Readonly<Record<string, readonly PartRecord[]>>; showTurnChangedFiles: boolean }

/** The entry with the parts that its answers have now; the same entry while they are those it has. */
export function projectLiveEntry(entry: MessageListEntry, { livePartsByMessageId, showTurnChangedFiles }: LiveOptions): MessageListEntry {
  const refresh = (message: MessageWithParts): MessageWithParts => {
    const parts = livePartsByMessageId[message.info.id]
    // No parts: the store does not hold the message, or not yet.
    return !parts?.length || hasSameItems(parts, message.parts) ? message : { info: message.info, parts: parts as PartRecord[] }
  }
  if (entry.kind === 'ungrouped') return entry
  const { turnId, userMessage } = entry.turn
  const messages = entry.turn.messages.map(refresh)
  if (hasSameItems(messages, entry.turn.messages)) return entry
  const assistantMessages = messages.filter(({ info }) => info.role === 'assistant')
  return { ...entry, turn: decorateTurn({ turnId, userMessage, messages, assistantMessages }, showTurnChangedFiles) }
}
