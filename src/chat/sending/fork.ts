import { rememberSessionChoice, type SendChoice } from '../../config/choices/send-choice'
import { markChoiceFollowed } from '../../config/choices/sent-choices'
import { translateNow } from '../../i18n/translate-now'
import type { SessionRecord } from '../../runtime/opencode/records'
import { noteAttention, openSessionFor } from '../../sessions/attention'
import { readRevertMarker } from '../../sessions/sending/revert-marker'
import { forkSessionAfterMessage, forkSessionAtMessage } from '../../sessions/sending/revert-and-fork'
import { listKnownSessions } from '../../sessions/lists/session-queries'
import { readSessionMessages } from '../../sync/sync-reads'
import '../context/prompt-returns'
import { applyNewSessionPermissionMode, resolveCopyPermissionMode } from '../../kit/pickers/permission-modes'
import { readChatChoice } from '../../kit/pickers/use-session-selection'
import { showActionFailure } from './action-failure'
import { readChoiceFor } from './prompt-agent'

/** Opens a session that ends before this prompt, which waits in its composer. Answers whether it has; never rejects. */
export function forkFromMessage(sessionId: string, messageId: string): Promise<boolean> {
  return forkAndOpen(sessionId, messageId, forkSessionAtMessage, readChoiceFor(sessionId, messageId))
}

/** Opens a session that ends with this message's turn. Never rejects. */
export function forkAfterMessage(sessionId: string, messageId: string): Promise<boolean> {
  return forkAndOpen(sessionId, messageId, forkSessionAfterMessage, readChatChoice(sessionId))
}

/** A second click would make a second copy. */
const running = new Map<string, Promise<boolean>>()

function forkAndOpen(
  sessionId: string,
  messageId: string,
  makeFork: typeof forkSessionAtMessage,
  choice: SendChoice | null,
): Promise<boolean> {
  const key = `${sessionId} ${messageId}`
  const fork =
    running.get(key) ?? tryFork(noteSource(sessionId, choice), () => makeFork(sessionId, messageId)).finally(() => running.delete(key))
  running.set(key, fork)
  return fork
}

async function tryFork(source: ReturnType<typeof noteSource>, makeFork: () => Promise<SessionRecord | null>): Promise<boolean> {
  try {
    const fork = await makeFork()
    if (fork) void showFork(source, fork)
    return fork !== null
  } catch (error) {
    console.error('Failed to fork session:', error)
    showActionFailure('chat.chatInput.toast.forkFailed', error)
    return false
  }
}

/** As it is at the press: the user may have gone on, and chosen anew, by the time that there is a copy. */
function noteSource(sessionId: string, choice: SendChoice | null) {
  return { sessionId, choice, mode: resolveCopyPermissionMode(sessionId), attention: noteAttention() }
}

/** Settles when the copy may be written to. */
function showFork({ sessionId, choice, mode, attention }: ReturnType<typeof noteSource>, fork: SessionRecord): Promise<void> {
  // Without a mode of its own a session asks.
  const permission = mode === 'ask' ? Promise.resolve() : applyNewSessionPermissionMode(fork.id, mode)
  if (choice) {
    // What the source ran with last is no news in its copy.
    markChoiceFollowed(fork)
    rememberSessionChoice(fork.id, choice)
  }
  const title =
    listKnownSessions()
      .find(({ id }) => id === sessionId)
      ?.title.trim() || translateNow('sessions.sidebar.session.untitled')
  openSessionFor(attention, fork, translateNow('chat.chatInput.toast.forked', { title }))
  return permission
}

export class NothingToForkError extends Error {
  override name = 'NothingToForkError'
}

/** Opens a copy of the session as it shows: without what was taken back. Null when the window has changed its server. */
export async function forkSessionCommand(sessionId: string, choice: SendChoice | null): Promise<SessionRecord | null> {
  const messages = readSessionMessages(sessionId)
  const marker = readRevertMarker(sessionId)
  const last = marker ? messages[messages.findIndex(({ id }) => id === marker) - 1] : messages.at(-1)
  if (!last) throw new NothingToForkError('The session has no messages')
  const source = noteSource(sessionId, choice)
  const fork = await forkSessionAfterMessage(sessionId, last.id)
  if (fork) await showFork(source, fork)
  return fork
}
