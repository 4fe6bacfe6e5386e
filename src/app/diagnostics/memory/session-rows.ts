/*
 * Joins several sources into the rows of the memory tab: the message lists of every child store,
 * the known sessions for title and time, and the ids of streaming messages. It is a plain read of
 * the present state and subscribes to nothing, so a caller has to call again for newer figures.
 * Sessions with an empty message list are left out.
 */
import { listKnownSessions } from '../../../sessions/lists/session-queries'
import { sessionActivityTime } from '../../../sync/session-records'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { getChildStoreRegistry } from '../../../sync/directories/child-store-registry'
import { MessageStreamStore } from '../../../sync/messages/message-stream-store'

export type SessionRow = {
  id: string
  title: string
  messageCount: number
  userMessageCount: number
  assistantMessageCount: number
  isStreaming: boolean
  isCurrent: boolean
}

/** The chats whose messages this window holds, those at work last first. */
export function listHeldSessions(): SessionRow[] {
  const known = new Map(listKnownSessions().map((session) => [session.id, session]))
  const { currentSessionId } = useSessionUiStore.getState()
  const { streamingMessageIds } = MessageStreamStore.getState()
  // A held session that isn't among the known ones gets 0 and so sorts last; its title becomes
  // empty.
  const timeOf = (id: string) => {
    const session = known.get(id)
    return session ? sessionActivityTime(session) : 0
  }
  // Without a registry there are no stores, and the result is an empty list.
  const held = [...(getChildStoreRegistry()?.children.values() ?? [])].flatMap((store) => Object.entries(store.getState().message))
  return held
    .filter(([, messages]) => messages.length > 0)
    .sort(([one], [other]) => timeOf(other) - timeOf(one))
    .map(([id, messages]) => ({
      id,
      title: known.get(id)?.title.trim() ?? '',
      messageCount: messages.length,
      userMessageCount: messages.filter(({ role }) => role === 'user').length,
      assistantMessageCount: messages.filter(({ role }) => role === 'assistant').length,
      isStreaming: Boolean(streamingMessageIds[id]),
      isCurrent: id === currentSessionId,
    }))
}
