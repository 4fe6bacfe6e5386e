import type { MessageRecord } from '../../runtime/opencode/records'
import type { ChildStoreState } from '../directories/child-store'
import { isOpenTool } from './merge-parts'
import { sortedSearch } from './message-order'

type HeldMessages = Pick<ChildStoreState, 'message' | 'part'>

/**
 * Whether the transcript can show what is held of a session. A message of the user or the agent needs its parts for
 * that; a session without messages has nothing more to show.
 */
export function getSessionRenderability(state: HeldMessages, sessionID: string): { hasMessages: boolean; renderable: boolean } {
  const messages = state.message[sessionID]
  const hasMessages = messages !== undefined && messages.length > 0
  return { hasMessages, renderable: messages !== undefined && (!hasMessages || messages.some((message) => canBeShown(state, message))) }
}

function canBeShown(state: HeldMessages, { id, role }: MessageRecord): boolean {
  return (role !== 'user' && role !== 'assistant') || state.part[id] !== undefined
}

function isOpenMessage(message: MessageRecord | undefined): boolean {
  return message?.role === 'assistant' && message.time.completed === undefined
}

/** The sessions of a folder that are at work or on screen, with the sessions they work for. */
export function collectProtectedSessionIds(
  state: ChildStoreState,
  { directory, viewedSession }: { directory: string; viewedSession: { sessionId: string; directory: string } | null },
): string[] {
  const ids = new Set<string>()
  for (const [id, { type }] of Object.entries(state.session_status)) if (type !== 'idle') ids.add(id)
  for (const [id, messages] of Object.entries(state.message)) {
    const last = messages.at(-1)
    const isAtWork = isOpenMessage(last) || (last !== undefined && state.part[last.id]?.some(isOpenTool))
    if (isAtWork || !getSessionRenderability(state, id).renderable) ids.add(id)
  }
  if (viewedSession?.directory === directory && isKnown(state, viewedSession.sessionId)) ids.add(viewedSession.sessionId)
  // Grows while it is walked: ancestors of ancestors follow.
  for (const id of ids) {
    const { found, index } = sortedSearch(state.session, id)
    const parentID = found ? state.session[index]!.parentID : undefined
    if (parentID) ids.add(parentID)
  }
  return [...ids]
}

function isKnown(state: ChildStoreState, sessionID: string): boolean {
  return sessionID in state.session_status || sessionID in state.message || sortedSearch(state.session, sessionID).found
}
