import { useComposerInputStore } from '../../../sessions/composer-input-store'
import { useContextDraftsStore } from '../../../sessions/context-drafts-store'
import { addToQueue, createLocalId } from '../../../sessions/message-queue'
import type { QueuedMessage, QueueTarget } from '../../../sessions/message-queue-store'
import { contextDraftFromPayload } from '../../context/context-drafts'
import { readContextPayload } from '../../context/context-payload'
import { skillInstructionText } from '../../sending/agent-notes'
import { reportEarlierArrival } from '../../sending/dispatch-input'
import { fingerprintOfMessage, reconcileWithFailedSends } from '../../sending/failed-sends'
import { showActionFailure, showUnattachedFile } from '../../sending/send-failure'
import type { SendChoice } from '../../sending/send-types'
import type { ComposerTarget } from '../composer-types'
import type { ComposerContent, ContentPlace } from '../content/composer-content'
import { restoreComposerText } from '../content/composer-texts'
import type { UnsentMessage } from '../content/unsent-messages'
import { UnreadableMentionError } from './file-mentions'
import { prepareMessage, trimLineBreaks } from './prepare-message'

/** A message that has left the composer and is nowhere else yet. */
export type TakenMessage = { target: ComposerTarget; content: ComposerContent; unsent: UnsentMessage; choice: SendChoice }

/** It goes out when the agent has ended its turn. */
export async function queueTakenMessage({ target, content, unsent, choice }: TakenMessage, queue: QueueTarget): Promise<void> {
  try {
    const { skillNames, context: given, ...message } = await prepareMessage(content, target)
    // The agent may be busy with this very message, whose first try got no answer.
    const fingerprint = fingerprintOfMessage(message.text, message.attachments.map(({ dataUrl }) => dataUrl), given)
    const context = await reconcileWithFailedSends(queue, fingerprint, given)
    if (context === 'arrived') {
      unsent.release()
      return reportEarlierArrival(queue.sessionId)
    }
    const instruction = skillNames.length > 0 ? [{ kind: 'instruction' as const, text: skillInstructionText(skillNames) }] : []
    const written = trimLineBreaks(content.text)
    const requestId = createLocalId()
    unsent.noteQueued(requestId)
    await addToQueue(queue, { ...message, content: written, context: [...context, ...instruction], sendConfig: choice }, requestId)
    unsent.release()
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
    if (draft) useContextDraftsStore.getState().addDraft(contextTarget, draft)
    else if (entry.kind !== 'instruction') {
      input.setPendingSyntheticParts([...(input.getPendingSyntheticParts(inputKey) ?? []), { text: entry.text, synthetic: true }], inputKey)
    }
  }
}
