import type { Composer, ComposerTarget } from '../chat/composer/composer-types'
import { getRuntimeKey } from '../runtime/endpoint'
import { setCurrentSession } from '../sessions/current-session'
import { chatsProjectId, isInChatDirectory } from '../sessions/directories/chat-directories'
import { type DraftIdentity, draftKey } from '../sessions/drafts/composer-drafts'
import { openNewSessionDraft } from '../sessions/drafts/session-draft'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { openInChat } from '../shell/show-chat'
import { isForgottenSession } from '../sync/forget-session'
import { isCovered, shownComposers } from './shown-composers'

/** Finds the composer in which somebody began to speak, whatever the window shows by then. */
export function followHome(first: Composer) {
  /** As it last showed: a draft can move to another project, and become a session. */
  let last = first

  function isAt(shown: ComposerTarget): boolean {
    const { identity, draftId, runtimeKey } = last.target
    if (draftKey(shown.identity) === draftKey(identity)) return true
    if (draftId === null || shown.runtimeKey !== runtimeKey) return false
    const { newSessionDraft, materializedDraftSessionId: made } = useSessionUiStore.getState()
    return shown.draftId === draftId || (made !== null && shown.sessionId === made && newSessionDraft.draftId === draftId)
  }

  function findShown(): Composer | undefined {
    const shown = [...shownComposers].filter((other) => isAt(other.target))
    const found = shown.find(({ editor }) => editor === first.editor) ?? shown[0]
    last = found ?? last
    return found
  }

  return {
    isAt,
    findShown,
    /** The composer that is on screen, or was when one was last seen. */
    get composer() {
      return findShown() ?? last
    },
    get target() {
      return this.composer.target
    },
    /** Of what is written there: new sessions of two projects have one each. */
    get key() {
      return draftKey(this.target.identity)
    },
    isShown() {
      const shown = findShown()
      return shown !== undefined && !isCovered(shown)
    },
    isAtThisServer: () => last.target.runtimeKey === getRuntimeKey(),
    /** The session of the composer was deleted. */
    isGone: () => last.target.sessionId !== null && isForgottenSession(last.target.sessionId),
    /** What was written for a deleted session is in the next draft of its folder. */
    show() {
      const { identity, sessionId } = last.target
      if (!this.isGone()) return showDraft({ ...identity, sessionId })
      const directory = isInChatDirectory(identity.directory) ? chatsProjectId : identity.directory
      return showDraft({ ...identity, directory, sessionId: null })
    },
  }
}

export function showDraft({ sessionId, directory }: DraftIdentity): Promise<boolean> {
  return openInChat(() => {
    if (sessionId) setCurrentSession(sessionId, directory)
    else openNewSessionDraft(directory === chatsProjectId ? { target: 'chat' } : { directoryOverride: directory })
  })
}
