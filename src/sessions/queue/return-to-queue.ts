import { noteCommandChoice, noteSentChoice } from '../../config/choices/sent-choices'
import { keepUntilQueued } from './message-queue-returns'
import { getQueueForTarget, type QueuedMessage, type QueueTarget } from './message-queue-store'

export function createLocalId(): string {
  return `queued-${Date.now()}-${Math.random().toString(36).slice(2, 9)}`
}

/** Where taken messages stood. */
export const formerPlaces = new WeakMap<QueuedMessage, number>()

/** The messages that stand where this one stood, and behind. */
export function listFollowers(target: QueueTarget, taken: QueuedMessage): string[] {
  return getQueueForTarget(target)
    .slice(formerPlaces.get(taken) ?? Infinity)
    .map(({ id }) => id)
}

/** Taken messages that could not be sent go back to their places. `sent`: what they left as, if they did. Never rejects. */
export function returnToQueue(
  target: QueueTarget,
  taken: readonly QueuedMessage[],
  sent: Pick<QueuedMessage, 'sentAs' | 'isCommandSent'> = {},
): Promise<void> {
  const returns = taken.map((message, index) => {
    return {
      target,
      // A page that ends before it has heard of the return leaves it to the next one. Both mean the same.
      message: { ...message, id: `returned-${message.id}`, sentAs: undefined, ...sent },
      position: formerPlaces.get(message) ?? index,
    }
  })
  for (const { message } of returns) {
    noteSentChoice(target.sessionId, message.id, message.sendConfig)
    noteCommandChoice(target.sessionId, message.id, message.text, target.directory)
  }
  return keepUntilQueued(returns)
}
