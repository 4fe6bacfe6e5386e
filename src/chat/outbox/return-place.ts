import { translateNow } from '../../i18n/translate-now'
import { getRuntimeKey } from '../../runtime/endpoint'
import { setCurrentSession } from '../../sessions/current-session'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { openNewSessionDraft } from '../../sessions/drafts/session-draft'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { openInChat } from '../../shell/show-chat'
import { findSession } from '../../sync/session-family'
import type { ComposerTarget } from '../composer/composer-types'
import type { ReturnPlace } from '../sending/send-failure'

/** Where a message is that came back into its composer. Undefined where the user sees it, or where the window has gone to another server. */
export function findReturnPlace({ runtimeKey, sessionId, identity, contextTarget, draftId, inputKey }: ComposerTarget): ReturnPlace | undefined {
  const { currentSessionId, newSessionDraft } = useSessionUiStore.getState()
  const isShown = sessionId ? sessionId === currentSessionId : newSessionDraft.open && newSessionDraft.draftId === draftId
  if (isShown || inputKey !== null || runtimeKey !== getRuntimeKey()) return undefined
  if (sessionId) {
    const title = findSession(sessionId)?.title.trim() || translateNow('sessions.sidebar.session.untitled')
    const open = () => void openInChat(() => setCurrentSession(sessionId, identity.directory))
    return { name: translateNow('chat.chatInput.toast.inSession', { title }), open }
  }
  const place = identity.directory === chatsProjectId ? ({ target: 'chat' } as const) : { directoryOverride: contextTarget.directory }
  return { name: translateNow('chat.chatInput.toast.inNewSession'), open: () => void openInChat(() => openNewSessionDraft(place)) }
}
