/*
 * Opens, closes and starts the side conversation of a session. Opening moves the question to the
 * side's own place in the composer and marks the panel as pending while no side session exists.
 * The first question then creates that session, after which the content moves to the place of its
 * id and the pending marks are cleared.
 */
import { getRuntimeKey } from '../../../runtime/endpoint'
import { getBtwPanelState, useBtwPanelStore } from '../../../sessions/btw-panel-store'
import { useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { skillInstructionText } from '../../sending/agent-notes'
import type { OutboxEntry } from '../../outbox/outbox'
import type { SendChoice } from '../../sending/send-types'
import { claimBtwSend, createBtwSession } from '../../side/side-conversation'
import type { ComposerTarget } from '../composer-types'
import { clearText, moveContent, sessionContentPlace } from '../content/composer-content'
import { restoreComposerText } from '../content/composer-texts'
import { mergeQueuedSend } from './merge-queued'
import { prepareMessage } from './prepare-message'

/** Turns the composer to the session's side conversation, and takes the question and the attachments along. */
export function openSideConversation({ sessionId, side, identity }: ComposerTarget, question?: string): void {
  if (!sessionId || !side) return
  // Only undefined leaves the composer alone; an empty question still clears the text and moves
  // the files.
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
  // The panel is only collapsed while there is a session, or one is being made, or a send is
  // pending. Otherwise its state can go.
  if (side?.sessionId || creating || pendingSend) setPanelState(sessionId, { collapsed: true })
  else clearPanelState(sessionId)
}

/** The first question makes the side conversation. */
export async function askFirstSideQuestion({ message: { target, content } }: OutboxEntry, choice: SendChoice): Promise<void> {
  const { runtimeKey, directory } = target
  // The caller must pass an entry whose target has a session; the assertion does not check it.
  const parentSessionId = target.sessionId!
  const { setPanelState, clearPanelState } = useBtwPanelStore.getState()
  // One promise serves both the claim and the send below, so the message is prepared once.
  const preparing = prepareMessage(content, target)
  try {
    const [token, prepared] = await Promise.all([claimBtwSend(parentSessionId, runtimeKey, () => preparing), preparing])
    if (!token) throw new Error('There is a side conversation by now')
    const { text: question, attachments, additionalParts, skillNames: names } = mergeQueuedSend([], prepared)
    const session = await createBtwSession({
      parentSessionId, expectedRuntimeKey: runtimeKey, question, directory, ...choice, attachments, additionalParts,
      skills: names.length > 0 ? { names, instructionFor: skillInstructionText } : undefined,
      permissionMode: getBtwPanelState(parentSessionId).pendingPermissionMode,
    })
    // The runtime changed while the session was being made: the content is not moved to a place
    // under the old one.
    if (runtimeKey !== getRuntimeKey()) return clearPanelState(parentSessionId)
    const identity = { runtimeKey, directory: session.directory || directory, sessionId: session.id }
    moveContent(target, sessionContentPlace(identity, target.inputKey))
    setPanelState(parentSessionId, { pending: false, creating: false, pendingSend: undefined })
  } catch (error) {
    // In the same runtime the panel opens again as pending, ready for another try. The error goes
    // on to the caller either way.
    if (runtimeKey !== getRuntimeKey()) clearPanelState(parentSessionId)
    else setPanelState(parentSessionId, { pending: true, creating: false, collapsed: false, pendingSend: undefined })
    throw error
  }
}
