import { translateNow } from '../../i18n/translate-now'
import type { SessionRecord } from '../../runtime/opencode/records'
import { setCurrentSession } from '../../sessions/current-session'
import { forkSessionAfterMessage, forkSessionAtMessage } from '../../sessions/sending/revert-and-fork'
import { listKnownSessions } from '../../sessions/lists/session-queries'
import { readSessionMessages } from '../../sync/sync-reads'
import { toast } from '../../ui/toast'
import '../context/prompt-comments'
import { showActionFailure } from './send-failure'
import { readRevertMarker } from './undo-redo'

/** Opens a session that ends before this prompt, which waits in its composer. Answers whether it has; never rejects. */
export function forkFromMessage(sessionId: string, messageId: string): Promise<boolean> {
  return forkAndOpen(sessionId, () => forkSessionAtMessage(sessionId, messageId))
}

/** Opens a session that ends with this message's turn. Never rejects. */
export function forkAfterMessage(sessionId: string, messageId: string): Promise<boolean> {
  return forkAndOpen(sessionId, () => forkSessionAfterMessage(sessionId, messageId))
}

async function forkAndOpen(sessionId: string, makeFork: () => Promise<SessionRecord | null>): Promise<boolean> {
  const source = listKnownSessions().find(({ id }) => id === sessionId)
  if (!source) return false
  try {
    const fork = await makeFork()
    if (!fork) return false
    setCurrentSession(fork.id, fork.directory)
    toast.success(translateNow('chat.chatInput.toast.forked', { title: source.title }))
    return true
  } catch (error) {
    console.error('Failed to fork session:', error)
    showActionFailure('chat.chatInput.toast.forkFailed', error)
    return false
  }
}

export class NothingToForkError extends Error {
  override name = 'NothingToForkError'
}

/** Opens a copy of the session as it shows: without what was taken back. Null when the window has changed its server. */
export async function forkSessionCommand(sessionId: string): Promise<SessionRecord | null> {
  const messages = readSessionMessages(sessionId)
  const marker = readRevertMarker(sessionId)
  const last = marker ? messages[messages.findIndex(({ id }) => id === marker) - 1] : messages.at(-1)
  if (!last) throw new NothingToForkError('The session has no messages')
  const fork = await forkSessionAfterMessage(sessionId, last.id)
  if (fork) setCurrentSession(fork.id, fork.directory)
  return fork
}
