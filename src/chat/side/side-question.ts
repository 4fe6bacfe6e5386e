import { getBtwPanelState, useBtwPanelStore } from '../../sessions/btw-panel-store'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import type { ComposerTarget } from '../composer/composer-types'
import { clearText } from '../composer/content/composer-content'
import { restoreComposerText } from '../composer/content/composer-texts'

/** Turns the composer to the session's side conversation, and takes the question and the attachments along. */
export function openSideConversation({ sessionId, side, identity }: ComposerTarget, question?: string): void {
  if (!sessionId || !side) return
  if (question !== undefined) {
    clearText(identity)
    restoreComposerText(side.place.identity, question)
    useComposerInputStore.getState().moveAttachedFiles(identity, side.place.identity)
  }
  useBtwPanelStore.getState().setPanelState(sessionId, side.sessionId ? { collapsed: false } : { pending: true, collapsed: false })
}

/** What was written for it stays, for the next time. */
export function leaveSideConversation({ sessionId, side }: ComposerTarget): void {
  if (!sessionId) return
  const { setPanelState, clearPanelState } = useBtwPanelStore.getState()
  const { creating, pendingSend } = getBtwPanelState(sessionId)
  if (side?.sessionId || creating || pendingSend) setPanelState(sessionId, { collapsed: true })
  else clearPanelState(sessionId)
}
