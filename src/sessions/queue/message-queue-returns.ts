import { z } from 'zod'
import { queueAddition, queueChange } from '../../contract/message-queue'
import { getRuntimeKey } from '../../runtime/endpoint'
import { findSession } from '../../sync/session-family'
import { readJson, removeText, writeText } from '../../runtime/browser-storage'
import { findLeftNotes, lockNote } from '../page-notes'
import { callQueue, fromServerQueueItem, settleQueueRequest, toServerQueueItem } from './message-queue-api'
import { applyServerSession, hideUnsent, showUnsent, type UnsentMessage } from './message-queue-copy'
import { lastingKey } from '../../runtime/lasting-texts'

// Messages that were taken out of a queue for a send that failed. What made the send fail often keeps them from getting
// back, too: then they wait in this browser, also over a reload, until the server takes them.

const storagePrefix = lastingKey('morvalen.returnedMessage.')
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
export async function guardTake(entries: readonly UnsentMessage[]): Promise<() => void> {
  const writeDown = await prepareWritingDown(entries)
  const unlocks = await Promise.all(entries.map(({ message }) => lockNote(storagePrefix + message.id)))
  // Without locks other windows would put the messages back too early.
  if (unlocks.every((unlock) => unlock !== null)) writeDown()
  else globalThis.window?.addEventListener('pagehide', writeDown)
  return () => {
    globalThis.window?.removeEventListener('pagehide', writeDown)
    for (const { message } of entries) if (!waiting.has(message.id)) removeText(storagePrefix + message.id)
    for (const unlock of unlocks) unlock?.()
  }
}

/** The answered function leaves the messages to the next page, at once: it can be called while this one goes away. */
async function prepareWritingDown(entries: readonly UnsentMessage[]): Promise<() => void> {
  const records = await Promise.all(
    entries.map(async ({ target, message, ...rest }) => {
      return { ...target, ...rest, createdAt: message.createdAt, item: await toServerQueueItem(message) }
    }),
  )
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
  for (const key of await findLeftNotes(storagePrefix)) {
    const id = key.slice(storagePrefix.length)
    const entry = waiting.get(id) ?? parseReturn(id, readJson(key))
    if (entry) wait(entry)
    else removeText(key)
  }
}

function parseReturn(id: string, stored: unknown): UnsentMessage | null {
  const { data } = storedReturn.safeParse(stored)
  if (!data) return null
  const { item, position, unansweredTake, createdAt, ...target } = data
  return { target, position, unansweredTake, message: fromServerQueueItem({ ...item, id, createdAt }) }
}
