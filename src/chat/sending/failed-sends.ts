import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import { assertRuntimeUnchanged } from '../../runtime/opencode/client-core'
import { isTransientNetworkError, OpenCodeApiError } from '../../runtime/opencode/errors'
import { readJson, removeText, writeText } from '../../runtime/browser-storage'
import { notify } from '../../sessions/notify'
import { settleQueueRequest } from '../../sessions/queue/message-queue-api'
import { outdatedNote } from '../context/context-block'
import { lastingKey } from '../../runtime/lasting-texts'

// A send is several requests, and it can fail half-way: its context may stand in the session without the prompt, or the
// prompt may have arrived although no answer came back. Neither may be there twice after a second try.

export type SendPlace = { runtimeKey: string; sessionId: string; directory: string | null }

/**
 * Texts stand here as fingerprints: equal ones for equal texts. `isQueued`: it went to the queue, in a request of that id. A command
 * has no id, so nobody can tell whether it has arrived.
 */
export type SendAttempt = { fingerprint: string; messageId?: string; isQueued?: boolean; context: { id: string; fingerprint: string }[] }

export type RetryFacts = {
  /** What a second try of this message would look like, where that is only a part of it. */
  fingerprint?: string
  /** The message was written before the last failure, so the text that came back may still be sent again after it. */
  precedesRetry?: boolean
}

/** `isDoubtful`: nobody could say whether the message arrived. `isReported`: it did, and the user has been told. */
type Leftover = SendAttempt & { isDoubtful: boolean; isReported?: boolean }

/** Leftovers that the browser's storage did not take. All others are there, as the second try may come from another page. */
const unstored = new Map<string, Leftover[]>()

const prefix = lastingKey('morvalen.failedSends.')
const keyOf = ({ runtimeKey, sessionId }: SendPlace) => prefix + JSON.stringify([runtimeKey, sessionId])

function readLeftovers(place: SendPlace): Leftover[] {
  const stored = unstored.get(keyOf(place)) ?? readJson(keyOf(place))
  return Array.isArray(stored) ? (stored as Leftover[]) : []
}

function writeLeftovers(place: SendPlace, leftovers: Leftover[]): void {
  const key = keyOf(place)
  unstored.delete(key)
  if (leftovers.length === 0) removeText(key)
  else if (!writeText(key, JSON.stringify(leftovers))) unstored.set(key, leftovers)
}

function fingerprintOf(text: string): string {
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index += 1) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193)
  return `${hash >>> 0}.${text.length}`
}

/** What a comment says and is about, but not where: its lines may have moved by the second try, or changed. */
export function fingerprintOfContext(text: string): string {
  return fingerprintOf(text.replace(outdatedNote, '').replace(/^(Comment on .+) lines \d+-\d+/, '$1'))
}

/** A message has the same fingerprint whether it is sent or queued. */
export function fingerprintOfMessage(text: string, fileUrls: readonly string[], context: readonly { text: string }[]): string {
  return fingerprintOf(JSON.stringify([text, fileUrls.map(({ length }) => length), context.map((item) => fingerprintOfContext(item.text))]))
}

/**
 * Answers whether the message has arrived after all. If not, its context is taken back, now or before the next send.
 * `isDoubtful`: it was not refused, there was only no answer.
 */
export async function settleFailedSend(place: SendPlace, attempt: SendAttempt, isDoubtful: boolean): Promise<boolean> {
  const leftover = { ...attempt, isDoubtful: isDoubtful && attempt.messageId !== undefined }
  const canAsk = place.runtimeKey === getRuntimeKey()
  const rest = canAsk ? await cleanUp(place, leftover).catch(() => leftover) : leftover
  if (rest === 'arrived') return true
  if (rest.isDoubtful || rest.context.length > 0) writeLeftovers(place, [...readLeftovers(place), rest])
  return false
}

/** Whether the session, or its queue, has this very message from an earlier try. Says so once. Rejects while nobody can say. */
export async function hasArrivedEarlier(place: SendPlace, fingerprint: string): Promise<boolean> {
  for (const leftover of readLeftovers(place)) {
    if (leftover.fingerprint !== fingerprint || !(await hasArrived(place, leftover))) continue
    writeLeftovers(
      place,
      readLeftovers(place).filter(({ messageId }) => messageId !== leftover.messageId),
    )
    return true
  }
  return false
}

/**
 * Only the very same message is recognised as a second try: with one word changed it is a new one. So the user learns as soon
 * as possible that what came back into the composer has arrived after all. Never rejects.
 */
export async function reportLateArrivals(place: SendPlace): Promise<void> {
  for (const leftover of readLeftovers(place)) {
    if (leftover.isReported || !(await hasArrived(place, leftover).catch(() => false))) continue
    // A send may have dealt with it meanwhile.
    const present = readLeftovers(place)
    const index = present.findIndex(({ messageId, isReported }) => messageId === leftover.messageId && !isReported)
    if (index < 0) continue
    writeLeftovers(place, present.with(index, { ...leftover, isReported: true }))
    notify('info', 'chat.chatInput.toast.arrivedAfterAll')
  }
}

/**
 * The context that the next send still has to post; "arrived" when the session has this very message from an earlier try.
 * Rejects while OpenCode can't say.
 */
export async function reconcileWithFailedSends<Item extends { text: string }>(
  place: SendPlace,
  fingerprint: string,
  context: Item[],
  precedesRetry = false,
): Promise<Item[] | 'arrived'> {
  if (await hasArrivedEarlier(place, fingerprint)) return 'arrived'
  const earlier = readLeftovers(place)
  if (earlier.length === 0) return context
  const rests = await Promise.all(earlier.map((leftover) => cleanUp(place, leftover)))
  assertRuntimeUnchanged(place.runtimeKey)
  writeLeftovers(
    place,
    earlier.filter((_leftover, index) => precedesRetry && rests[index] === 'arrived'),
  )
  const hasNews = earlier.some(({ isReported }, index) => !isReported && rests[index] === 'arrived')
  if (hasNews && !precedesRetry) notify('info', 'chat.chatInput.toast.followsArrived')
  const standing = new Set(rests.flatMap((rest) => (rest === 'arrived' ? [] : rest.context.map((item) => item.fingerprint))))
  return context.filter(({ text }) => !standing.has(fingerprintOfContext(text)))
}

/** Answers the leftover with the context that the agent has read already. */
async function cleanUp(place: SendPlace, leftover: Leftover): Promise<Leftover | 'arrived'> {
  if (await hasArrived(place, leftover)) return 'arrived'
  const stays = await Promise.all(leftover.context.map(({ id }) => withdraw(place, id)))
  return { ...leftover, context: leftover.context.filter((_item, index) => stays[index]) }
}

/** Rejects while nobody can say. */
export async function hasArrived(place: SendPlace, { isDoubtful, isQueued, messageId }: Leftover): Promise<boolean> {
  const { sessionId, directory } = place
  if (!isDoubtful || messageId === undefined) return false
  if (isQueued) return (await settleQueueRequest({ ...place, directory: directory ?? '' }, messageId)).length > 0
  return opencodeClient.hasSessionMessage(sessionId, messageId, directory)
}

/** Answers whether the message stays in the session. */
async function withdraw({ sessionId, directory }: SendPlace, messageId: string): Promise<boolean> {
  await opencodeClient.cancelWaitingMessage(sessionId, messageId, directory).catch((error: unknown) => {
    if (!(error instanceof OpenCodeApiError) || isTransientNetworkError(error)) throw error
  })
  // OpenCode says the same of a message that the agent has read already.
  return opencodeClient.hasSessionMessage(sessionId, messageId, directory)
}
