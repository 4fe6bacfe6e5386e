import { foldSideConversation, useBtwPanelStore } from '../../sessions/btw-panel-store'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import type { ComposerTarget } from '../composer/composer-types'
import { clearText, readContent } from '../composer/content/composer-content'
import { restoreComposerText } from '../composer/content/composer-texts'
import { hideBehind } from '../composer/content/hidden-parts'

/** Turns the composer to the session's side conversation, and takes the question and the attachments along. */
export function openSideConversation(target: ComposerTarget, question?: string): void {
  const { sessionId, side, identity } = target
  if (!sessionId || !side) return
  if (question !== undefined) {
    const { syntheticParts } = readContent(target)
    clearText(identity)
    restoreComposerText(side.place.identity, question, [], 'normal', hideBehind(question, syntheticParts))
    useComposerInputStore.getState().moveAttachedFiles(identity, side.place.identity)
  }
  useBtwPanelStore.getState().setPanelState(sessionId, side.sessionId ? { collapsed: false } : { pending: true, collapsed: false })
}

/** What was written for it stays, for the next time. */
export function leaveSideConversation({ sessionId }: ComposerTarget): void {
  if (sessionId) foldSideConversation(sessionId)
}
