/*
 * Puts a message taken from the composer into the session's queue, and brings a queued one back to
 * be edited. On its way in, the message waits for its turn, is prepared, is compared with earlier
 * sends that failed, and is then added. What was taken stays held until the outcome is known: it
 * is released once the message has arrived or is queued, and given back on an error.
 */
import { longestQueue } from '../../../contract/message-queue'
import { translateNow } from '../../../i18n/translate-now'
import { useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { useContextDraftsStore } from '../../../sessions/drafts/context-drafts-store'
import { addToQueue, createLocalId } from '../../../sessions/queue/message-queue'
import { isQueueRefusal } from '../../../sessions/queue/message-queue-api'
import { getQueueForTarget, type QueuedMessage, type QueueTarget } from '../../../sessions/queue/message-queue-store'
import { toast } from '../../../ui/toast'
import { contextDraftFromPayload } from '../../context/context-drafts'
import { readContextPayload } from '../../context/context-payload'
import { skillInstructionText } from '../../sending/agent-notes'
import { reportEarlierArrival } from '../../sending/dispatch-input'
import { reconcileWithFailedSends, settleFailedSend } from '../../sending/failed-sends'
import { showActionFailure, showUnattachedFile } from '../../sending/send-failure'
import type { ContentPlace } from '../content/composer-content'
import { restoreComposerText } from '../content/composer-texts'
import { UnreadableMentionError } from './file-mentions'
import { fingerprintOfPrepared, prepareMessage, trimLineBreaks } from './prepare-message'
import { awaitTurn, type TakenMessage } from './taken-message'

/** It goes out when the agent has ended its turn. */
export async function queueTakenMessage(taken: TakenMessage, queue: QueueTarget): Promise<void> {
  const { target, content, unsent, choice } = taken
  try {
    await awaitTurn(taken)
    const prepared = await prepareMessage(content, target)
    const { skillNames, context: given, ...message } = prepared
    // The agent may be busy with this very message, whose first try got no answer.
    const fingerprint = fingerprintOfPrepared(prepared)
    // Has to come before the message is added: if an earlier try did arrive, adding it again would
    // have the agent get it twice.
    const context = await reconcileWithFailedSends(queue, fingerprint, given, unsent.turn !== null)
    if (context === 'arrived') {
      unsent.release()
      return reportEarlierArrival(queue.sessionId)
    }
    // The instruction is kept as a kind of its own so that ingestQueuedMessage can leave it out.
    // The "$name" in the words brings it about again when the edited message is sent.
    const instruction = skillNames.length > 0 ? [{ kind: 'instruction' as const, text: skillInstructionText(skillNames) }] : []
    // "content" keeps the words as written, beside the expanded "text" from the prepared message.
    // Editing restores the former, with its snippets unexpanded.
    const item = { ...message, content: trimLineBreaks(content.text), context: [...context, ...instruction], sendConfig: choice }
    const attempt = { fingerprint, messageId: createLocalId(), isQueued: true, context: [] }
    // Noted before the request goes out, with the same id that the queue gets, so that an attempt
    // whose answer is lost is already on record.
    unsent.noteProgress({ ...queue, attempt })
    // Counted before the message is added, since it would count itself afterwards. With a limit of
    // 5, a queue of 5 gives the warning and one of 4 does not.
    const pushesOut = getQueueForTarget(queue).length >= longestQueue
    await addToQueue(queue, item, attempt.messageId).catch(async (error: unknown) => {
      // A refusal is a definite no; after other errors the message may still have got through. If
      // it turns out settled, the code goes on as after a success, otherwise the error leads to
      // the message being given back.
      if (!(await settleFailedSend(queue, attempt, !isQueueRefusal(error)))) throw error
    })
    unsent.release()
    if (pushesOut) toast.warning(translateNow('chat.queuedMessage.toast.full', { limit: longestQueue }))
  } catch (error) {
    console.warn('[queue] failed to queue message:', error)
    unsent.giveBack()
    if (error instanceof UnreadableMentionError) showUnattachedFile(error)
    else showActionFailure('chat.queuedMessage.toast.queueFailed', error)
  }
}

/** A queued message is to be edited: its words and its context come back beside what the composer holds. */
export function ingestQueuedMessage({ identity, contextTarget, inputKey }: ContentPlace, { content, context = [] }: QueuedMessage): void {
  restoreComposerText(identity, content)
  const input = useComposerInputStore.getState()
  for (const entry of context) {
    const payload = entry.kind === 'context' ? readContextPayload(entry) : null
    const draft = payload && contextDraftFromPayload(payload)
    // A context entry that can't be turned into a draft again is not lost: it comes back as a
    // synthetic part below, with its text.
    if (draft) useContextDraftsStore.getState().addDraft(contextTarget, draft)
    else if (entry.kind !== 'instruction') {
      // Setting replaces the whole list, so it is read anew for each entry. With a list read once
      // before the loop, the second entry would wipe out the first.
      input.setPendingSyntheticParts([...(input.getPendingSyntheticParts(inputKey) ?? []), { text: entry.text, synthetic: true }], inputKey)
    }
  }
}
