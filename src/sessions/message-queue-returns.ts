import { z } from 'zod'
import { queueAddition, queueChange } from '../contract/message-queue'
import { getRuntimeKey } from '../runtime/endpoint'
import { getLocalStorage } from '../runtime/storage'
import { findSession } from '../sync/session-family'
import { callQueue, fromServerQueueItem, toServerQueueItem } from './message-queue-api'
import { applyServerSession, hideUnsent, showUnsent, type UnsentMessage } from './message-queue-copy'

// Messages that were taken out of a queue for a send that failed. What made the send fail often keeps them from getting
// back, too: then they wait in this browser, also over a reload, until the server takes them.

const storagePrefix = 'morvalen.returnedMessage.'
const retryPause = 5_000

const storedReturn = queueAddition.extend({ runtimeKey: z.string(), sessionId: z.string(), createdAt: z.number() })

const waiting = new Map<string, UnsentMessage>()
let lastRound: Promise<void> = Promise.resolve()
let retry: ReturnType<typeof setTimeout> | undefined

/** Settles after the first attempt. Never rejects. */
export async function keepUntilQueued(entries: readonly UnsentMessage[]): Promise<void> {
  for (const entry of entries) wait(entry)
  for (const { target, message, position } of entries) {
    const stored = { ...target, position, createdAt: message.createdAt, item: await toServerQueueItem(message) }
    getLocalStorage().setItem(storagePrefix + message.id, JSON.stringify(stored))
  }
  await offerReturnedMessages()
}

function wait(entry: UnsentMessage): void {
  waiting.set(entry.message.id, entry)
  showUnsent(entry)
}

/** Several windows may offer the same message: the server knows it by its id. Never rejects. */
export function offerReturnedMessages(): Promise<void> {
  lastRound = lastRound.then(async () => {
    clearTimeout(retry)
    readStoredReturns()
    const own = [...waiting.values()].filter(({ target }) => target.runtimeKey === getRuntimeKey())
    for (const entry of own.toSorted((one, other) => (one.position ?? 0) - (other.position ?? 0))) {
      const { target, message, position } = entry
      try {
        const directory = findSession(target.sessionId)?.directory || target.directory
        const addition = { directory, position, item: await toServerQueueItem(message) }
        applyServerSession(await callQueue(target, 'POST', '/items', queueChange, addition), target.runtimeKey)
        waiting.delete(message.id)
        getLocalStorage().removeItem(storagePrefix + message.id)
        hideUnsent(entry)
      } catch (error) {
        console.warn('[queue] failed to put a message back into the queue:', error)
        clearTimeout(retry)
        retry = setTimeout(offerReturnedMessages, retryPause)
      }
    }
  })
  return lastRound
}

function readStoredReturns(): void {
  const storage = getLocalStorage()
  for (const key of Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '')) {
    if (!key.startsWith(storagePrefix)) continue
    const id = key.slice(storagePrefix.length)
    const entry = waiting.get(id) ?? parseReturn(id, storage.getItem(key) ?? '')
    if (entry) wait(entry)
    else storage.removeItem(key)
  }
}

function parseReturn(id: string, text: string): UnsentMessage | null {
  try {
    const { item, position, createdAt, ...target } = storedReturn.parse(JSON.parse(text))
    return { target, position, message: fromServerQueueItem({ ...item, id, createdAt }) }
  } catch {
    return null
  }
}
