import { useCommandsStore } from '../../config/catalogues/commands-store'
import { splitSlashInput } from '../../lib/slash-input'
import { readRevertMarker } from '../sending/revert-marker'
import {
  getSendableQueue,
  isQueueWaitingForUser,
  type QueuedMessage,
  queueOf,
  type QueueTarget,
  useMessageQueueStore,
} from './message-queue-store'

type Wish = {
  /** The user has picked this one. */
  messageId?: string
  /** The composer's own message goes out, too. */
  isAccompanied: boolean
  /** That message was taken out of the queue to be edited, and stood before these. */
  precedes?: readonly string[]
}

/** The waiting messages that go out now, as one. What stays follows by itself, in its order. */
export function chooseQueued(target: QueueTarget | null, { messageId, isAccompanied, precedes }: Wish): QueuedMessage[] {
  const all = getSendableQueue(target)
  if (!target || messageId) return all.filter(({ id }) => id === messageId)
  // Queued messages were to follow what has been taken back: only a new prompt can take its place.
  if (readRevertMarker(target.sessionId)) return []
  const sendable = isAccompanied && isQueueWaitingForUser(target) ? listThoseAhead(all, precedes) : all
  const command = sendable.findIndex(({ text }) => isCommand(text, target.directory))
  if (command < 0) return sendable
  // All that stands behind a command would become its argument.
  return isAccompanied ? [] : sendable.slice(0, Math.max(1, command))
}

/** What is written now has to wait, too, as for a review. But the review waits for what takes the place of messages that are taken back. */
export function isQueueHeld(target: QueueTarget | null): boolean {
  return target !== null && queueOf(useMessageQueueStore.getState(), target).held && !readRevertMarker(target.sessionId)
}

/** A queue that waits for its user goes on behind what they write. What was edited still overtakes nothing. */
function listThoseAhead(queue: QueuedMessage[], precedes?: readonly string[]): QueuedMessage[] {
  const follower = precedes ? queue.findIndex(({ id }) => precedes.includes(id)) : 0
  return follower < 0 ? queue : queue.slice(0, follower)
}

function isCommand(text: string, directory: string): boolean {
  const slash = splitSlashInput(text)
  return slash !== null && useCommandsStore.getState().getCommandByName(slash.name, directory) !== undefined
}
