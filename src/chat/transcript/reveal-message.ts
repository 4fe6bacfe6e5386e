import { create } from 'zustand'
import { registerRuntimeReset } from '../../runtime/switch-reset'

/** Words that a search found in a message, in lower case. */
export type MessageMatch = { terms: readonly string[]; isInReasoning: boolean }

export type RevealRequest = { sessionId: string; messageId: string; match?: MessageMatch }

/** The message that a transcript is asked to bring into view, until it has done so or given up. */
export const revealingMessageStore = create<{ request: RevealRequest | null }>()(() => ({ request: null }))

registerRuntimeReset('caches', () => revealingMessageStore.setState({ request: null }))

/** Loads older history where that is needed. The session may also be opened afterwards. */
export function revealSessionMessage(sessionId: string, messageId: string, match?: MessageMatch): void {
  revealingMessageStore.setState({ request: { sessionId, messageId, match } })
}

/** The ids of OpenCode's own messages. Those that the application makes up for its rows mean nothing to anybody else. */
export function isMessageLinkId(id: string): boolean {
  return /^msg_[\w-]+$/.test(id)
}

export function endRevealRequest(request: RevealRequest): void {
  if (revealingMessageStore.getState().request === request) revealingMessageStore.setState({ request: null })
}
