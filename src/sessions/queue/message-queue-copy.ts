import { forgetSentChoice } from '../../config/choices/sent-choices'
import type { QueueChange, QueueItem, QueueSnapshot, ServerQueueSession } from '../../contract/message-queue'
import { getRuntimeKey } from '../../runtime/endpoint'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { keepIfSame } from '../../sync/same-content'
import { fetchQueueSnapshot, fromServerQueueItem } from './message-queue-api'
import { type QueuedMessage, type QueueTarget, useMessageQueueStore } from './message-queue-store'

// What the store shows is the server's last word on a queue, with the messages in it that the server has not taken yet.
// Answers, events and snapshots come in any order; their revisions tell which is the newest.

type ToldQueue = Pick<ServerQueueSession, 'sendingId' | 'held' | 'waitsFor'> & { revision: number; messages: readonly QueuedMessage[] }

export type UnsentMessage = {
  target: QueueTarget
  message: QueuedMessage
  /** The place of the message in the queue; else it stands at the end. */
  position?: number
  /** This request was to take it out, as this item, and got no answer: the server may have it still. */
  unansweredTake?: { requestId: string; itemId: string }
}

export type QueueEdit = (messages: readonly QueuedMessage[]) => readonly QueuedMessage[]

const told = new Map<string, ToldQueue>()
let snapshotRevision = -1
/** By the id of the message, and of every server: they wait for theirs. */
const unsent = new Map<string, UnsentMessage>()
const anticipated = new Set<{ sessionId: string; change: QueueEdit }>()

registerRuntimeReset('caches', () => {
  told.clear()
  snapshotRevision = -1
  useMessageQueueStore.setState({ queues: {} })
})

export function applyServerSession(change: QueueChange, runtimeKey: string): void {
  const { sessionId, items } = change.session
  const known = told.get(sessionId)
  if (!takeOver(change, runtimeKey) || !known) return
  // What goes without being sent was taken back, perhaps on another device.
  const isTakenBack = ({ id }: QueuedMessage) => id !== known.sendingId && !items.some((item) => item.id === id)
  for (const message of known.messages.filter(isTakenBack)) forgetChoiceOf(sessionId, message)
}

/** The session will never report the agent and model that the message was for. */
export function forgetChoiceOf(sessionId: string, { id, requestId = id }: QueuedMessage): void {
  forgetSentChoice(sessionId, requestId)
}

/** Answers whether the window knew nothing newer. */
function takeOver({ session, revision }: QueueChange, runtimeKey: string): boolean {
  const known = told.get(session.sessionId)
  if (runtimeKey !== getRuntimeKey() || revision < Math.max(snapshotRevision, known?.revision ?? -1)) return false
  const messages = session.items.map((item) => {
    const held = known?.messages.find(({ id }) => id === item.id)
    return held ? keepIfSame(held, { ...item, attachments: followAddresses(held.attachments, item) }) : fromServerQueueItem(item)
  })
  const { sendingId, held, waitsFor } = session
  told.set(session.sessionId, { revision, messages, sendingId, held, waitsFor })
  publish(session.sessionId)
  return true
}

/** A message may change, as with a command's new name, but not what its files hold: only where they lie, when its session has moved. */
function followAddresses(held: QueuedMessage['attachments'], { attachments }: QueueItem): QueuedMessage['attachments'] {
  return held?.map((file) => {
    const { url, serverPath } = attachments.find(({ id }) => id === file.id) ?? {}
    return url?.startsWith('file:') ? { ...file, dataUrl: url, serverPath } : file
  })
}

export function applyQueueSnapshot({ revision, sessions }: QueueSnapshot, runtimeKey: string): void {
  if (runtimeKey !== getRuntimeKey() || revision < snapshotRevision) return
  snapshotRevision = revision
  for (const [sessionId, queue] of told) {
    if (queue.revision > revision || sessions.some((session) => session.sessionId === sessionId)) continue
    told.delete(sessionId)
    publish(sessionId)
  }
  for (const session of sessions) takeOver({ session, revision }, runtimeKey)
}

/** Reads all queues anew. Never rejects, but answers whether they were read. */
export async function refreshQueues(): Promise<boolean> {
  const runtimeKey = getRuntimeKey()
  const snapshot = await fetchQueueSnapshot().catch(() => null)
  if (snapshot) applyQueueSnapshot(snapshot, runtimeKey)
  return snapshot !== null
}

/** Shows a change until the answered function is called: the server may still speak of earlier ones before it has made this one. */
export function anticipate(sessionId: string, change: QueueEdit): () => void {
  const entry = { sessionId, change }
  anticipated.add(entry)
  publish(sessionId)
  return () => {
    anticipated.delete(entry)
    publish(sessionId)
  }
}

export function showUnsent(entry: UnsentMessage): void {
  unsent.set(entry.message.id, entry)
  publish(entry.target.sessionId)
}

export function hideUnsent({ message, target }: UnsentMessage): void {
  unsent.delete(message.id)
  publish(target.sessionId)
}

function publish(sessionId: string): void {
  const queue = told.get(sessionId)
  const changes = [...anticipated].filter((entry) => entry.sessionId === sessionId)
  const messages = [...changes.reduce((before, { change }) => change(before), queue?.messages ?? [])]
  const sendingIds = queue?.sendingId ? [queue.sendingId] : []
  for (const { target, message, position = messages.length, unansweredTake } of unsent.values()) {
    const isOwn = target.sessionId === sessionId && target.runtimeKey === getRuntimeKey()
    if (!isOwn || messages.some(({ id, requestId }) => requestId === message.id || id === unansweredTake?.itemId)) continue
    messages.splice(position, 0, message)
    sendingIds.push(message.id)
  }
  const { held = false, waitsFor } = queue ?? {}
  useMessageQueueStore.setState(({ queues: { [sessionId]: _former, ...others } }) => ({
    queues: messages.length > 0 || held ? { ...others, [sessionId]: { messages, sendingIds, held, waitsFor } } : others,
  }))
}
