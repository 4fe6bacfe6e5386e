import { z } from 'zod'
import { queueAddition, queueChange } from '../../contract/message-queue'
import { getRuntimeKey } from '../../runtime/endpoint'
import { findSession } from '../../sync/session-family'
import { readJson, removeText, storedKeys, writeText } from '../browser-storage'
import { callQueue, fromServerQueueItem, settleQueueRequest, toServerQueueItem } from './message-queue-api'
import { applyServerSession, hideUnsent, showUnsent, type UnsentMessage } from './message-queue-copy'

// Messages that were taken out of a queue for a send that failed. What made the send fail often keeps them from getting
// back, too: then they wait in this browser, also over a reload, until the server takes them.

const storagePrefix = 'morvalen.returnedMessage.'
const takeLockPrefix = 'morvalen.queueTake.'
const retryPause = 5_000

const storedReturn = queueAddition.extend({
  runtimeKey: z.string(),
  sessionId: z.string(),
  createdAt: z.number(),
  unansweredTake: z.object({ requestId: z.string(), itemId: z.string() }).optional(),
})

const waiting = new Map<string, UnsentMessage>()
let lastRound: Promise<void> = Promise.resolve()
let retry: ReturnType<typeof setTimeout> | undefined

/** Settles after the first attempt. Never rejects. */
export async function keepUntilQueued(entries: readonly UnsentMessage[]): Promise<void> {
  for (const entry of entries) wait(entry)
  const writeDown = await prepareWritingDown(entries)
  writeDown()
  await offerReturnedMessages()
}

/** Should the page close or crash before the take is answered, the next one puts the messages back. Answers how to end that. */
export async function guardTake(requestId: string, entries: readonly UnsentMessage[]): Promise<() => void> {
  const writeDown = await prepareWritingDown(entries)
  // The lock tells other windows that this one is still at it. Without one they would put the messages back too early.
  const unlock = await takeLock(takeLockPrefix + requestId)
  if (unlock) writeDown()
  else globalThis.window?.addEventListener('pagehide', writeDown)
  return () => {
    globalThis.window?.removeEventListener('pagehide', writeDown)
    for (const { message } of entries) if (!waiting.has(message.id)) removeText(storagePrefix + message.id)
    unlock?.()
  }
}

/** Answers how to let go; null where the browser has no locks, as on a page without https. */
function takeLock(name: string): Promise<(() => void) | null> {
  const locks = globalThis.navigator?.locks
  return new Promise((resolve) => {
    if (locks) locks.request(name, () => new Promise<void>((unlock) => resolve(unlock))).catch(() => resolve(null))
    else resolve(null)
  })
}

/** The answered function leaves the messages to the next page, at once: it can be called while this one goes away. */
async function prepareWritingDown(entries: readonly UnsentMessage[]): Promise<() => void> {
  const records = await Promise.all(entries.map(async ({ target, message, ...rest }) => {
    return { ...target, ...rest, createdAt: message.createdAt, item: await toServerQueueItem(message) }
  }))
  return () => records.forEach((record) => writeText(storagePrefix + record.item.requestId, JSON.stringify(record)))
}

function wait(entry: UnsentMessage): void {
  waiting.set(entry.message.id, entry)
  showUnsent(entry)
}

/** Several windows may offer the same message: the server knows it by its id. Never rejects. */
export function offerReturnedMessages(): Promise<void> {
  lastRound = lastRound.then(async () => {
    clearTimeout(retry)
    await readStoredReturns()
    const own = [...waiting.values()].filter(({ target }) => target.runtimeKey === getRuntimeKey())
    for (const entry of own.toSorted((one, other) => (one.position ?? 0) - (other.position ?? 0))) {
      try {
        await putBack(entry)
        waiting.delete(entry.message.id)
        removeText(storagePrefix + entry.message.id)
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

async function putBack({ target, message, position, unansweredTake: take }: UnsentMessage): Promise<void> {
  if (take && !(await settleQueueRequest(target, take.requestId)).includes(take.itemId)) return
  const directory = findSession(target.sessionId)?.directory || target.directory
  const addition = { directory, position, item: await toServerQueueItem(message) }
  applyServerSession(await callQueue(target, 'POST', '/items', queueChange, addition), target.runtimeKey)
}

async function readStoredReturns(): Promise<void> {
  const keys = storedKeys(storagePrefix)
  const locks = keys.length > 0 ? await globalThis.navigator?.locks?.query().catch(() => null) : null
  const isBeingTaken = ({ unansweredTake: take }: UnsentMessage) => {
    return take && locks?.held?.some(({ name }) => name === takeLockPrefix + take.requestId)
  }
  for (const key of keys) {
    const id = key.slice(storagePrefix.length)
    const entry = waiting.get(id) ?? parseReturn(id, readJson(key))
    if (!entry) removeText(key)
    else if (!isBeingTaken(entry)) wait(entry)
  }
}

function parseReturn(id: string, stored: unknown): UnsentMessage | null {
  const { data } = storedReturn.safeParse(stored)
  if (!data) return null
  const { item, position, unansweredTake, createdAt, ...target } = data
  return { target, position, unansweredTake, message: fromServerQueueItem({ ...item, id, createdAt }) }
}
