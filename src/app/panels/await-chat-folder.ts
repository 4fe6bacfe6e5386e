import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { getAuthoritativeSessionDirectory, isSessionUnplaced } from '../../sessions/directories/session-directory'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { type FocusPlace, settleFocus } from '../../shell/awaited-focus'

const readSession = () => useSessionUiStore.getState().currentSessionId

/** Nobody has said yet where the session on screen works. */
export function isChatFolderAwaited(): boolean {
  const session = readSession()
  return session !== null && isSessionUnplaced() && getAuthoritativeSessionDirectory(session) === null
}

let stopWaiting = () => {}

/**
 * The window may have begun with a session whose folder is still asked for. A panel must open in no other one: what is typed into a
 * terminal would run there. Answers whether `open` is called only once the folder is known, and not at all when the user has gone on.
 */
export function awaitChatFolder(place: FocusPlace, open: (directory: string) => void): boolean {
  stopWaiting()
  if (!isChatFolderAwaited()) return false
  const session = readSession()
  const goOn = () => {
    const directory = readSession() === session ? getChatDirectory() : undefined
    if (directory) open(directory)
    else settleFocus(place)
  }
  const look = () => {
    if (readSession() === session && isChatFolderAwaited()) return
    stopWaiting()
    // The window and its views learn of the folder in this moment, too.
    setTimeout(goOn)
  }
  const stops = [useGlobalSessions.subscribe(look), useSessionUiStore.subscribe(look)]
  stopWaiting = () => {
    for (const stop of stops) stop()
  }
  return true
}
