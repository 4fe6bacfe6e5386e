/*
 * Works out where a message lies that came back into a composer out of the user's view, as a name
 * to show and a way to go there. The place is either a session that still exists or the
 * new-session draft of a chat or folder. The decision rests on one snapshot of the store, while
 * the returned `open` and `whenSeen` run later, on whatever state holds then.
 */
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { setCurrentSession } from '../../sessions/current-session'
import { chatsProjectId, isInChatDirectory } from '../../sessions/directories/chat-directories'
import { type NewSessionDraft, useSessionUiStore } from '../../sessions/session-ui-store'
import { openInChat } from '../../shell/show-chat'
import { isForgottenSession } from '../../sync/forget-session'
import { findSession } from '../../sync/session-family'
import type { ComposerTarget } from '../composer/composer-types'
import type { ReturnPlace } from '../sending/action-failure'
import { openFormerDraft } from './return-to-draft'

function isInFolder({ target, directoryOverride }: NewSessionDraft, directory: string): boolean {
  return target === 'chat' ? isInChatDirectory(directory) : normalizePath(directoryOverride) === normalizePath(directory)
}

/** Where a message is that came back into its composer. Undefined where the user sees it, or where the window has gone to another server. */
export function findReturnPlace({
  runtimeKey,
  sessionId,
  identity,
  contextTarget,
  draftId,
  isPinned,
}: ComposerTarget): ReturnPlace | undefined {
  const { currentSessionId, newSessionDraft } = useSessionUiStore.getState()
  // What was written for a session that is gone waits in the new one of its folder.
  const isGone = sessionId !== null && isForgottenSession(sessionId)
  // A session that is gone has no draft id to compare, so an open draft for its folder counts.
  // Otherwise only the very same draft does.
  const isNewOneShown =
    newSessionDraft.open && (isGone ? isInFolder(newSessionDraft, identity.directory) : newSessionDraft.draftId === draftId)
  const isShown = sessionId && !isGone ? sessionId === currentSessionId : isNewOneShown
  if (isShown || isPinned || runtimeKey !== getRuntimeKey()) return undefined
  if (sessionId && !isGone) {
    // `||` also replaces a title of mere blanks, which `??` would let through as an empty name.
    const title = findSession(sessionId)?.title.trim() || translateNow('sessions.sidebar.session.untitled')
    const open = () => openInChat(() => setCurrentSession(sessionId, identity.directory))
    return { name: translateNow('chat.chatInput.toast.inSession', { title }), open }
  }
  const isChat = identity.directory === chatsProjectId || (isGone && isInChatDirectory(identity.directory))
  const place = isChat ? ({ target: 'chat' } as const) : { directoryOverride: contextTarget.directory }
  const open = () => openInChat(() => openFormerDraft(place))
  // Looser than `isNewOneShown`: the draft id plays no part, any open draft for the same place
  // will do.
  const isSeen = (draft: NewSessionDraft) => {
    return draft.open && (isChat ? draft.target === 'chat' : isInFolder(draft, contextTarget.directory))
  }
  // Reacts to later store changes only, not to the present state. It unsubscribes before calling
  // `then`, so a store change made in there cannot trigger it twice.
  const whenSeen = (then: () => void) => {
    const stop = useSessionUiStore.subscribe((state) => {
      if (!isSeen(state.newSessionDraft)) return
      stop()
      then()
    })
    return stop
  }
  return { name: translateNow('chat.chatInput.toast.inNewSession'), open, ...(!isSeen(newSessionDraft) && { whenSeen }) }
}
