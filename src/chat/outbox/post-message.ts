import { lateModule, loadAnyway } from '../../ui/late-module'
import { type NewMessage, openLeftMessages, type OutboxEntry, putIntoOutbox } from './outbox'

// How messages reach the agent is much code, which no window needs before its first message.

const delivery = lateModule(() => import('./deliver'), { isUrgent: true })
const recovery = lateModule(() => import('./go-on'), { isUrgent: true })

/** Settles when the message has arrived, or everything is back where it was. Never rejects. */
export function deliver(entry: OutboxEntry): Promise<void> {
  const present = delivery.get()
  return present ? present.deliver(entry) : loadAnyway(delivery).then((module) => module.deliver(entry))
}

/** Takes a message over from its composer, at once. Settles and never rejects, as `deliver`. */
export function postMessage(message: NewMessage): Promise<void> {
  return deliver(putIntoOutbox(message))
}

/** Sees to what an earlier page has left. Nearly always that is nothing. */
export async function recoverMessages(): Promise<void> {
  const left = await openLeftMessages()
  if (left.length > 0) await (await loadAnyway(recovery)).goOnWith(left)
}
