/*
 * Sends a message that has already been taken out of the composer, together with the queued
 * messages its plan names. The message waits its turn and is prepared before the queue hands
 * anything over; then both are merged into one prompt for `sendMessage`. One catch covers all
 * these steps: it gives back what was written, tells the user by the class of the error, and
 * returns taken messages to their queue.
 */
import { useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { chooseQueued } from '../../../sessions/queue/choose-queued'
import { returnToQueue, takeForSend } from '../../../sessions/queue/message-queue'
import type { QueuedMessage } from '../../../sessions/queue/message-queue-store'
import { toHistorySubmission } from '../../../sessions/drafts/prompt-history-store'
import type { NewSessionDraft } from '../../../sessions/session-ui-store'
import { skillInstructionText, wrapSystemNote } from '../../sending/agent-notes'
import { reportEarlierArrival } from '../../sending/dispatch-input'
import { hasArrivedEarlier } from '../../sending/failed-sends'
import { showActionFailure, showSendFailure, showUnattachedFile } from '../../sending/send-failure'
import { sendMessage } from '../../sending/send-message'
import type { SendOptions } from '../../sending/send-types'
import type { ComposerTarget } from '../composer-types'
import { hasContent } from '../content/composer-content'
import { holdQueuedMessages, type UnsentMessage } from '../content/unsent-messages'
import { type PromptCommand, renderPromptCommand } from './composer-commands'
import { UnreadableMentionError } from './file-mentions'
import { mergeQueuedSend } from './merge-queued'
import { fingerprintOfPrepared, keepExisting, prepareMessage } from './prepare-message'
import { awaitTurn, type TakenMessage } from './taken-message'

export type SendPlan = {
  /** The draft that becomes the session. */
  draft: NewSessionDraft | null
  command: PromptCommand | null
  /** The queued messages that go along: all, or one of them. */
  queued: { messageId?: string } | null
  delivery?: 'steer'
}

/**
 * Marks a failed take, so that `handleSendFailure` can tell it from a failed send; the original
 * error travels as `cause`.
 */
class QueueNotTakenError extends Error {}

/** Whatever fails, everything is back where it was and the user is told. */
export async function sendTakenMessage(message: TakenMessage, plan: SendPlan): Promise<void> {
  const { target, content, unsent, choice } = message
  const { draft, command, delivery } = plan
  let taken: QueuedMessage[] = []
  let unsentQueue: UnsentMessage | undefined
  try {
    await awaitTurn(message)
    // Null when the composer had nothing in it; the send then consists of queued messages alone.
    // With a command, only its argument counts as text.
    const own = hasContent(content) ? await prepareMessage(command ? { ...content, text: command.argument } : content, target) : null
    let fingerprint: string | undefined
    const wanted = plan.queued ? chooseQueued(target.queueTarget, { ...plan.queued, isAccompanied: own !== null }) : []
    if (target.queueTarget && wanted.length > 0) {
      // After a failure the queued messages return to their queue, and a second try is only the composer's part.
      fingerprint = own ? fingerprintOfPrepared(own) : undefined
      // Asked before the take, so that this early return leaves the queue untouched.
      if (fingerprint && (await hasArrivedEarlier(target.queueTarget, fingerprint))) {
        unsent.release()
        return reportEarlierArrival(target.queueTarget.sessionId)
      }
      // Without a `messageId`, the ids chosen above are named one by one, so a message queued in
      // the meantime is not asked for.
      taken = await takeForSend(target.queueTarget, plan.queued?.messageId ?? wanted.map(({ id }) => id)).catch((cause: unknown) => {
        throw new QueueNotTakenError('The queued messages could not be taken', { cause })
      })
      if (taken.length > 0) unsentQueue = holdQueuedMessages(target, taken)
    }
    // The items are copied, not changed: `taken` still holds their full attachments if they must
    // return to the queue.
    const queued = await Promise.all(taken.map(async (item) => ({ ...item, attachments: await keepExisting(item.attachments ?? []) })))
    const { text, attachments, agentMention, additionalParts, skillNames: names } = mergeQueuedSend(queued, own)
    const prompt = command && (await renderPromptCommand(command.name, text))
    const parts = prompt ? [...additionalParts, { text: wrapSystemNote(prompt.instructions), synthetic: true }] : additionalParts

    // Nothing may be left, for instance when the queue handed over nothing and the composer was
    // empty. Then no request is made.
    if (text || attachments.length > 0 || parts.length > 0) {
      const { providerID, modelID, agent, variant } = choice
      // The user's words stay visible, while the instructions of a prompt command travel as a
      // synthetic part. Only the composer's text enters the history, as it was typed, with the
      // command's name.
      await sendMessage(prompt?.visible ?? text, providerID, modelID, agent, attachments, agentMention, parts, variant, content.inputMode, {
        ...(draft ? { draftSnapshot: draft } : { target: sessionOf(target) }),
        delivery,
        retry: { fingerprint, precedesRetry: !own || unsent.turn !== null },
        skills: names.length > 0 ? { names, instructionFor: skillInstructionText } : undefined,
        historySubmissions: own ? [toHistorySubmission(content.text, content.attachments)] : [],
        onProgress: (progress) => [unsent, unsentQueue].forEach((held) => held?.noteProgress(progress)),
      })
    }
    unsent.release()
  } catch (error) {
    unsent.giveBack()
    // The draft is gone, and with it what it would have told the agent.
    const hiddenParts = unsent.place.identity.sessionId && draft?.syntheticParts
    if (hiddenParts) useComposerInputStore.getState().setPendingSyntheticParts(hiddenParts)
    handleSendFailure(error)
    // `taken` is still empty when the take itself failed, so nothing is put back that was never
    // received.
    if (target.queueTarget && taken.length > 0) await returnToQueue(target.queueTarget, taken, unsent.attempt?.messageId)
  } finally {
    // Runs after the return to the queue has been awaited, and also after success.
    unsentQueue?.release()
  }
}

function sessionOf({ identity: { runtimeKey, directory, sessionId } }: ComposerTarget): SendOptions['target'] {
  return sessionId ? { runtimeKey, directory, sessionId } : undefined
}

function handleSendFailure(error: unknown): void {
  if (error instanceof UnreadableMentionError) return showUnattachedFile(error)
  if (error instanceof QueueNotTakenError) {
    console.warn('[queue] failed to take queued messages for sending:', error.cause)
    return showActionFailure('chat.queuedMessage.toast.takeFailed', error.cause)
  }
  console.error('Message send failed:', error)
  showSendFailure(error)
}
