import { opencodeClient } from '../runtime/opencode/client'
import { captureRuntime } from '../runtime/runtime-guard'
import { setCurrentSession } from './current-session'
import { findSessionDirectory } from './session-directory'
import { resolveSessionDirectory } from './session-records'
import { useSessionUiStore } from './session-ui-store'

type RevealMessage = (sessionId: string, messageId: string) => void

let revealMessage: RevealMessage | null = null

/** The transcript enters here how it brings a message into view, also of a session that is still opening. */
export function enterMessageReveal(reveal: RevealMessage): void {
  revealMessage = reveal
}

/**
 * Opens a session from outside the chat: from a link, a notification or another window. It shows at once; where it works is
 * asked of OpenCode when this window doesn't know. Never fails: a session that nobody knows stays open and says so itself.
 */
export async function openSessionTarget(sessionId: string, messageId: string | null = null): Promise<void> {
  const runtime = captureRuntime()
  setCurrentSession(sessionId)
  if (messageId) revealMessage?.(sessionId, messageId)
  if (findSessionDirectory(sessionId)) return
  const session = await opencodeClient.getSession(sessionId).catch(() => null)
  const directory = session && resolveSessionDirectory(session)
  // Whoever opened another session meanwhile keeps it.
  if (!directory || !runtime.isCurrent() || useSessionUiStore.getState().currentSessionId !== sessionId) return
  setCurrentSession(sessionId, directory)
}
