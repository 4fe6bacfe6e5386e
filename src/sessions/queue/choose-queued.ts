import { useCommandsStore } from '../../config/catalogues/commands-store'
import { splitSlashInput } from '../../lib/slash-input'
import { readRevertMarker } from '../sending/revert-marker'
import { getSendableQueue, type QueuedMessage, type QueueTarget } from './message-queue-store'

type Wish = {
  /** The user has picked this one. */
  messageId?: string
  /** The composer's own message goes out, too. */
  isAccompanied: boolean
}

/** The waiting messages that go out now, as one. What stays follows by itself, in its order. */
export function chooseQueued(target: QueueTarget | null, { messageId, isAccompanied }: Wish): QueuedMessage[] {
  const sendable = getSendableQueue(target)
  if (!target || messageId) return sendable.filter(({ id }) => id === messageId)
  // Queued messages were to follow what has been taken back: only a new prompt can take its place.
  if (readRevertMarker(target.sessionId)) return []
  const command = sendable.findIndex(({ text }) => isCommand(text, target.directory))
  if (command < 0) return sendable
  // All that stands behind a command would become its argument.
  return isAccompanied ? [] : sendable.slice(0, Math.max(1, command))
}

function isCommand(text: string, directory: string): boolean {
  const slash = splitSlashInput(text)
  return slash !== null && useCommandsStore.getState().getCommandByName(slash.name, directory) !== undefined
}
