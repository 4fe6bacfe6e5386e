import { setCurrentSession } from './current-session'
import { findSessionDirectory } from './directories/session-directory'
import { resolveSessionDirectory } from '../sync/session-records'
import { useSessionUiStore } from './session-ui-store'
import { lookUpUnlistedSession } from './vanished-session'

type RevealMessage = (sessionId: string, messageId: string) => void

let revealMessage: RevealMessage | null = null

/** The transcript enters here how it brings a message into view, also of a session that is still opening. */
export function enterMessageReveal(reveal: RevealMessage): void {
  revealMessage = reveal
}

/**
 * Opens a session from outside the chat: from a link, a notification or another window. It shows at once; where it works is
 * asked of OpenCode when this window doesn't know. Never fails: from one that is gone the window returns to where it was.
 */
export async function openSessionTarget(sessionId: string, messageId: string | null = null): Promise<void> {
  const { currentSessionId: previous } = useSessionUiStore.getState()
  setCurrentSession(sessionId)
  if (messageId) revealMessage?.(sessionId, messageId)
  if (findSessionDirectory(sessionId)) return
  const found = await lookUpUnlistedSession(sessionId)
  // Whoever opened another session meanwhile keeps it.
  const { currentSessionId: shown } = useSessionUiStore.getState()
  if (found === 'gone') {
    if (shown === null && previous !== null && previous !== sessionId) setCurrentSession(previous)
  } else if (found && shown === sessionId) setCurrentSession(sessionId, resolveSessionDirectory(found))
}
