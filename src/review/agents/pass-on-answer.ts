/*
 * Carries one answer by hand between the two sessions of a review. It finds the other session
 * through metadata, goes through a row of checks that each end the attempt, then writes the
 * message and sends it under an id derived from the answer. That id is what lets a repeated
 * attempt be recognised.
 */
import { translateNow } from '../../i18n/translate-now'
import type { TranslationKey } from '../../i18n/translate'
import { deriveMessageId } from '../../lib/message-id'
import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import type { AssistantMessage } from '../../runtime/opencode/records'
import { noteAttention, openSessionFor } from '../../sessions/attention'
import { describeFailure } from '../../sessions/describe-failure'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import type { ReviewTransferDirection } from '../../sessions/lists/session-lists'
import { isSendRefusedIn } from '../../shell/chat/send-checks'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { findSession } from '../../sync/session-family'
import { syncSessionKnowledge } from '../../sync/session-knowledge'
import { toast } from '../../ui/toast'
import { withoutEndMark } from './end-mark'
import { createReviewWorld, writeMessage } from './review-world'

/** Sends an answer to the other session of a review, and shows that. Each answer goes once. Never rejects. */
export async function passOnAnswer(
  { id, sessionID, time }: AssistantMessage,
  text: string,
  direction: ReviewTransferDirection,
): Promise<void> {
  // Taken before the first await, so that it reflects the moment of the press; it is used at the
  // very end, when the message has gone.
  const attention = noteAttention()
  const { originalSessionID, reviewSessionID } = readMorvalenMetadata(findSession(sessionID))
  const otherId = direction === 'review-to-original' ? originalSessionID : reviewSessionID
  const directory = getDirectoryForSession(sessionID)
  if (!otherId || !directory) return
  // Read once, before any waiting: the checks and the sending then name the same runtime, even if
  // the user switches meanwhile.
  const runtimeKey = getRuntimeKey()
  const world = createReviewWorld({ runtimeKey, directory })
  // The same answer gives the same id each time, with no record kept on this side.
  const messageId = deriveMessageId(time.completed ?? time.created, `passed on ${id}`)
  const refuse = (key: TranslationKey) => void toast.warning(translateNow(key))
  try {
    const other = await world.readSession(otherId)
    if (!other) return refuse('chat.autoReview.transfer.gone')
    await syncSessionKnowledge(other.directory, otherId)
    // Comes before the checks for a revert and for work, so a second press is told that the answer
    // has already gone, even while the other session is busy with it.
    if (await opencodeClient.hasSessionMessage(otherId, messageId, other.directory)) return refuse('chat.autoReview.transfer.again')
    if (other.revert) return refuse('chat.autoReview.transfer.reverted')
    if (await world.isAtWork(otherId)) return refuse('chat.autoReview.transfer.working')
    if (isSendRefusedIn({ directory: other.directory, sessionId: otherId })) return
    // The end mark is cut off first: "Fine." followed by a line with the mark is passed on as
    // "Fine." alone.
    const message = await writeMessage(
      { kind: direction === 'review-to-original' ? 'review' : 'response', text: withoutEndMark(text) },
      false,
    )
    await opencodeClient.sendMessage({ runtimeKey, id: otherId, directory: other.directory, text: message.text, messageId })
    openSessionFor(attention, other, translateNow('chat.autoReview.transfer.done'))
  } catch (error) {
    // Whatever fails in the checks, the writing or the sending ends here as a toast, so callers
    // needn't catch anything.
    console.error('[review-flow] failed to pass an answer on', error)
    toast.error(translateNow('chat.autoReview.transfer.failed'), { description: describeFailure(error) })
  }
}
