import { useOutbox } from '../../chat/outbox/outbox'
import { handOverText } from '../../chat/composer/content/handed-text'
import { isRecord } from '../../lib/is-record'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { getRuntimeKey } from '../../runtime/endpoint'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { findMainChat } from '../../sessions/drafts/content-place'
import { useSessionUiStore } from '../../sessions/session-ui-store'

const longestWait = 15_000

/** What this page has not given to the server yet is lost, or waits, when its window closes. */
function isAtRest(): boolean {
  return (
    useOutbox.getState().messages.length === 0 &&
    ![...useComposerInputStore.getState().attachments.values()].flat().some(({ isConverting }) => isConverting)
  )
}

/** Answers false when something is still on its way to the server after a while. */
export async function waitUntilAtRest(): Promise<boolean> {
  const end = Date.now() + longestWait
  while (!isAtRest() && Date.now() < end) await new Promise((resolve) => setTimeout(resolve, 100))
  return isAtRest()
}

export type HandOver = 'done' | 'sending' | 'failed'

/** The main window goes on with this chat, and this one closes. */
export async function openInMainWindow(): Promise<HandOver> {
  if (!(await waitUntilAtRest())) return 'sending'
  const { currentSessionId: sessionId, newSessionDraft: draft } = useSessionUiStore.getState()
  const directory = getChatDirectory() ?? ''
  const isChat = draft.open && draft.target === 'chat'
  const target = sessionId
    ? { sessionId, directory }
    : { mode: 'draft', directory: isChat ? '' : directory, projectId: isChat ? chatsProjectId : draft.selectedProjectId }
  const takeBack = await handOverText(findMainChat())
  if (!takeBack) return 'failed'
  // The main window may have gone to another server meanwhile.
  const answer = await invokeDesktopCommand('desktop_focus_main_window', { ...target, runtimeKey: getRuntimeKey() }).catch(() => null)
  if (!isRecord(answer) || answer.focused !== true) {
    await takeBack()
    return 'failed'
  }
  await invokeDesktopCommand('desktop_close_current_window').catch(() => {})
  return 'done'
}
