import { z } from 'zod'
import { type QueueChange, queueChange, takenItem, takenItems } from '../../contract/message-queue'
import { forgetSentChoice, noteCommandChoice, noteSentChoice } from '../../config/choices/sent-choices'
import { withCode } from '../../lib/error-code'
import { oneAtATime, oneAtATimeByKey } from '../../lib/in-turn'
import { callQueue, fromServerQueueItem, isQueueRefusal, type MessageToQueue, toServerQueueItem } from './message-queue-api'
import { anticipate, applyServerSession, forgetChoiceOf, hideUnsent, refreshQueues, showUnsent, type QueueEdit } from './message-queue-copy'
import { guardTake, keepUntilQueued } from './message-queue-returns'
import { getQueueForTarget, getSendableQueue, type QueuedMessage, type QueueTarget } from './message-queue-store'
import { createLocalId, formerPlaces, returnToQueue } from './return-to-queue'
import { toHistorySubmission } from '../drafts/history-submission'
import { promptHistorySessionKey, usePromptHistoryStore } from '../drafts/prompt-history-store'

/** Where a message goes that precedes these; undefined for the end. */
export function placeBefore(target: QueueTarget, followers: readonly string[] = []): number | undefined {
  const place = getQueueForTarget(target).findIndex(({ id }) => followers.includes(id))
  return place < 0 ? undefined : place
}

/** Only the answer may be lost: no message must come back into the composer while it is in the queue, too, or be sent once it was removed. */
function insist<Answer>(call: () => Promise<Answer>): Promise<Answer> {
  return call().catch((error: unknown) => (isQueueRefusal(error) ? Promise.reject(error) : call()))
}

/** Messages reach the server in the order in which they were written, however large the first one is. */
const inTurn = oneAtATime()

/**
 * The message shows at once, ahead of those that it precedes, else at the end. When the server does not take it, it goes
 * again and the call rejects.
 */
export async function addToQueue(
  target: QueueTarget,
  given: MessageToQueue,
  id = createLocalId(),
  precedes?: readonly string[],
): Promise<void> {
  const { content, text = content, sendConfig, agentMention, attachments = [], context = [], skills = [], goal } = given
  if (!sendConfig) throw new Error('A queued message needs a provider and model to be delivered later.')
  const message: QueuedMessage = {
    id,
    createdAt: Date.now(),
    content,
    text,
    sendConfig,
    ...(agentMention && { agentMention }),
    ...(attachments.length > 0 && { attachments }),
    ...(context.length > 0 && { context }),
    ...(skills.length > 0 && { skills }),
    ...(goal && { goal }),
  }
  const position = placeBefore(target, precedes)
  const entry = { target, message, position }
  showUnsent(entry)
  noteSentChoice(target.sessionId, id, sendConfig)
  noteCommandChoice(target.sessionId, id, text, target.directory)
  const addition = inTurn(async () => {
    const body = { directory: target.directory, position, item: await toServerQueueItem(message) }
    return insist(() => callQueue(target, 'POST', '/items', queueChange, body))
  })
  try {
    applyServerSession(await addition, target.runtimeKey)
  } catch (error) {
    forgetSentChoice(target.sessionId, id)
    throw error
  } finally {
    hideUnsent(entry)
  }
  const historyKey = promptHistorySessionKey(target.runtimeKey, target.directory, target.sessionId)
  if (historyKey) usePromptHistoryStore.getState().appendSubmissions(historyKey, [toHistorySubmission(content, attachments)])
}

/** Answers how to put the message back into its place. Rejects when it could not be removed, such as when it has just been sent. */
export async function removeFromQueue(target: QueueTarget, messageId: string): Promise<() => Promise<void>> {
  const queue = getQueueForTarget(target)
  const place = queue.findIndex(({ id }) => id === messageId)
  const removal = `${itemPath(messageId)}?requestId=${createLocalId()}`
  const { isRemoved } = await updateServer(target, 'DELETE', removal, (messages) => messages.filter(({ id }) => id !== messageId))
  const message = queue[place]
  if (!isRemoved || !message) throw withCode(new Error('The message has left the queue.'), 'taken-elsewhere')
  forgetChoiceOf(target.sessionId, message)
  formerPlaces.set(message, place)
  return () => returnToQueue(target, [message])
}

/** The moved message takes the place that the other one has now. Rejects when all stays as it was. */
export async function reorderQueue(target: QueueTarget, movedId: string, overId: string): Promise<void> {
  const ids = getQueueForTarget(target).map(({ id }) => id)
  if (movedId === overId || !ids.includes(movedId) || !ids.includes(overId)) return
  const itemIds = ids.filter((id) => id !== movedId).toSpliced(ids.indexOf(overId), 0, movedId)
  const placeOf = ({ id }: QueuedMessage) => (itemIds.includes(id) ? itemIds.indexOf(id) : itemIds.length)
  const sort = (messages: readonly QueuedMessage[]) => messages.toSorted((one, other) => placeOf(one) - placeOf(other))
  await updateServer(target, 'PUT', '/order', sort, { itemIds })
}

/** By session. What has to be sent again must not undo a later change, nor be refused for it. */
const changesInTurn = oneAtATimeByKey()

/** Answers what the server did. `change` shows the same until then. */
async function updateServer(
  target: QueueTarget,
  method: 'PUT' | 'DELETE',
  suffix: string,
  change: QueueEdit,
  body?: object,
): Promise<QueueChange> {
  const endAnticipation = anticipate(target.sessionId, change)
  try {
    const call = () => callQueue(target, method, suffix, queueChange, body)
    const answer = await changesInTurn(`${target.runtimeKey} ${target.sessionId}`, () => insist(call))
    applyServerSession(answer, target.runtimeKey)
    return answer
  } catch (error) {
    console.warn('[queue] server update failed:', error)
    void refreshQueues()
    throw error
  } finally {
    endAnticipation()
  }
}

function itemPath(messageId: string): string {
  return `/items/${encodeURIComponent(messageId)}`
}

// ---- taking messages out

/**
 * These messages are the caller's from now on: the server no longer has them. When the call rejects they stay in the queue,
 * or come back to it. It does so for a single one that is gone; of several the rest is answered.
 */
export async function takeForSend(target: QueueTarget, wish: string | readonly string[]): Promise<QueuedMessage[]> {
  const ids = getQueueForTarget(target).map(({ id }) => id)
  // Only what this window has a copy of: without an answer, that copy is all that is left.
  const wanted = getSendableQueue(target).filter(({ id }) => (typeof wish === 'string' ? id === wish : wish.includes(id)))
  if (wanted.length === 0) return []
  const requestId = createLocalId()
  const returns = wanted.map((message) => ({
    target,
    message: { ...message, id: createLocalId() },
    position: ids.indexOf(message.id),
    unansweredTake: { requestId, itemId: message.id },
  }))
  const endGuard = await guardTake(returns)
  try {
    const answer = await (typeof wish === 'string'
      ? callQueue(target, 'POST', `${itemPath(wish)}/take`, takenItem, { requestId })
      : callQueue(target, 'POST', '/take', takenItems, { requestId, itemIds: wanted.map(({ id }) => id) }))
    applyServerSession(answer, target.runtimeKey)
    const messages = ('item' in answer ? [answer.item] : answer.items).map(fromServerQueueItem)
    for (const message of messages) {
      formerPlaces.set(message, ids.indexOf(message.id))
      forgetChoiceOf(target.sessionId, message)
    }
    return messages
  } catch (error) {
    if (!isQueueRefusal(error)) await keepUntilQueued(returns)
    await refreshQueues()
    const isGone = isQueueRefusal(error) && typeof wish === 'string' && !getQueueForTarget(target).some(({ id }) => id === wish)
    throw isGone ? withCode(error as Error, 'taken-elsewhere') : error
  } finally {
    endGuard()
  }
}

/** By session. A hold that arrived after its own release would stay. */
const holdInTurn = oneAtATimeByKey()

function changeHold(target: QueueTarget, holder: string, held: boolean): Promise<void> {
  const change = () => callQueue(target, 'PUT', '/hold', z.null(), { held, holder })
  return holdInTurn(`${target.runtimeKey} ${target.sessionId}`, change).then(
    () => {},
    (error: unknown) => {
      console.warn('[queue] failed to hold or release the queue:', error)
    },
  )
}

/** Until the answered function is called the server sends nothing that waits. It does so again by itself if this window goes. */
export async function holdQueue(target: QueueTarget): Promise<() => void> {
  if (getQueueForTarget(target).length === 0) return () => {}
  const holder = createLocalId()
  await changeHold(target, holder, true)
  return () => void changeHold(target, holder, false)
}

/** In milliseconds: the server forgets sooner or later who has gone. */
const holdRepetition = 30_000

/** The same for as long as something goes on, also for what is only queued then. `holder`: the same for whoever carries it on. */
export function keepQueueHeld(target: QueueTarget, holder: string): () => void {
  void changeHold(target, holder, true)
  const timer = setInterval(changeHold, holdRepetition, target, holder, true)
  return () => {
    clearInterval(timer)
    void changeHold(target, holder, false)
  }
}

export async function popToInput(target: QueueTarget, messageId: string): Promise<QueuedMessage | null> {
  return (await takeForSend(target, messageId))[0] ?? null
}
