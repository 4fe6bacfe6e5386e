import { pause } from '../../lib/pause'
import { lateModule } from '../../ui/late-module'
import { type NewMessage, openLeftMessages, type OutboxEntry, putIntoOutbox } from './outbox'

// How messages reach the agent is much code, which no window needs before its first message.

const delivery = lateModule(() => import('./deliver'), { isUrgent: true })

type Delivery = NonNullable<ReturnType<typeof delivery.get>>

const untilNextTry = 1_000

/** A message is in the outbox by then, and waits there however long this takes. */
async function loadDelivery(): Promise<Delivery> {
  for (;;) {
    const module = await delivery.load()
    if (module) return module
    await pause(untilNextTry)
  }
}

/** Settles when the message has arrived, or everything is back where it was. Never rejects. */
export function deliver(entry: OutboxEntry): Promise<void> {
  const present = delivery.get()
  return present ? present.deliver(entry) : loadDelivery().then((module) => module.deliver(entry))
}

/** Takes a message over from its composer, at once. Settles and never rejects, as `deliver`. */
export function postMessage(message: NewMessage): Promise<void> {
  return deliver(putIntoOutbox(message))
}

/** Sees to what an earlier page has left. Nearly always that is nothing. */
export async function recoverMessages(): Promise<void> {
  const left = await openLeftMessages()
  if (left.length > 0) await (await loadDelivery()).goOnWith(left)
}
