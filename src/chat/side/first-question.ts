/*
 * Sends the first question of a side conversation, which is the moment its session comes into
 * being. The claim and the preparation of the message run side by side, then createBtwSession
 * forks the parent and asks. Afterwards the composer content moves to the address of the new
 * session and the draft flags are cleared. The runtime can change during each wait, so it is
 * compared again before any of that is written.
 */
import type { SendChoice } from '../../config/choices/send-choice'
import { getRuntimeKey } from '../../runtime/endpoint'
import { getBtwPanelState, useBtwPanelStore } from '../../sessions/btw-panel-store'
import { sessionContentPlace } from '../../sessions/drafts/content-place'
import { moveContent } from '../composer/content/composer-content'
import { mergeQueuedSend } from '../sending/merge-queued'
import { prepareMessage } from '../sending/prepare-message'
import type { OutboxEntry } from '../outbox/outbox'
import { claimBtwSend, createBtwSession } from './side-conversation'

/** The first question makes the side conversation. */
export async function askFirstSideQuestion(entry: OutboxEntry, choice: SendChoice): Promise<void> {
  const { target, content } = entry.message
  const { runtimeKey, directory } = target
  const parentSessionId = target.sessionId!
  const { setPanelState, clearPanelState } = useBtwPanelStore.getState()
  // One promise is shared: the claim waits for it as its step and Promise.all takes its result, so
  // the message is prepared once.
  const preparing = prepareMessage(content, target)
  try {
    const [token, prepared] = await Promise.all([claimBtwSend(parentSessionId, runtimeKey, () => preparing), preparing])
    if (!token) throw new Error('There is a side conversation by now')
    const { text: question, attachments, additionalParts, skills } = mergeQueuedSend([], prepared)
    const session = await createBtwSession({
      parentSessionId,
      expectedRuntimeKey: runtimeKey,
      question,
      directory,
      ...choice,
      attachments,
      additionalParts,
      skills,
      permissionMode: getBtwPanelState(parentSessionId).pendingPermissionMode,
    })
    // The panel state now belongs to another runtime, so the draft is dropped and no content is
    // moved.
    if (runtimeKey !== getRuntimeKey()) return clearPanelState(parentSessionId)
    const identity = { runtimeKey, directory: session.directory || directory, sessionId: session.id }
    // What was written meanwhile is under another address by now if the session has moved to another folder.
    moveContent(entry.message.target, sessionContentPlace(identity))
    setPanelState(parentSessionId, { pending: false, creating: false, pendingSend: undefined })
  } catch (error) {
    // In the same runtime the panel becomes an open draft again, ready for another try. The error
    // still goes on to the caller.
    if (runtimeKey !== getRuntimeKey()) clearPanelState(parentSessionId)
    else setPanelState(parentSessionId, { pending: true, creating: false, collapsed: false, pendingSend: undefined })
    throw error
  }
}
