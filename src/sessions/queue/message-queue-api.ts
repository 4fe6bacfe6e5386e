import type { z } from 'zod'
import { type NewQueueItem, type QueueItem, type QueueSnapshot, queueSnapshot, settledRequest } from '../../contract/message-queue'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { assertRuntimeUnchanged } from '../../runtime/opencode/client-core'
import { normalizeFilePart } from '../../runtime/opencode/prompt-files'
import type { QueuedMessage, QueueTarget } from './message-queue-store'

const snapshotTime = 15_000
/** Attachments travel whole. */
const changeTime = 120_000
const failure = 'The message queue could not be reached.'

export async function callQueue<Form extends z.ZodType>(
  { runtimeKey, directory, sessionId }: QueueTarget,
  method: 'POST' | 'PUT' | 'DELETE',
  suffix: string,
  form: Form,
  body?: object,
): Promise<z.output<Form>> {
  assertRuntimeUnchanged(runtimeKey)
  // What is added or removed carries an id by which the server knows it again, and an order is the same twice.
  const isRepeatable = method === 'DELETE' || suffix === '/items' || suffix === '/order'
  const call = { method, directory, body, failure, signal: AbortSignal.timeout(changeTime), isRepeatable }
  return callServer(`/api/message-queue/sessions/${encodeURIComponent(sessionId)}${suffix}`, form, call)
}

/** For a request that got no answer: the items that came or went by it. None, and it never will be carried out. */
export async function settleQueueRequest(target: QueueTarget, requestId: string): Promise<string[]> {
  return (await callQueue(target, 'POST', `/requests/${encodeURIComponent(requestId)}/settle`, settledRequest)).itemIds
}

/** The server itself said no, as it does when its disk is full. After any other failure it may have done what it was asked. */
export function isQueueRefusal(error: unknown): boolean {
  return error instanceof ServerCallError && (error.status < 500 || error.status === 507)
}

export function fetchQueueSnapshot(): Promise<QueueSnapshot> {
  return callServer('/api/message-queue', queueSnapshot, { signal: AbortSignal.timeout(snapshotTime) })
}

// ---- messages as they travel

export type MessageToQueue = Pick<QueuedMessage, 'content' | 'agentMention' | 'attachments' | 'context' | 'skills' | 'goal'> &
  Partial<Pick<QueuedMessage, 'text' | 'sendConfig'>>

/** The server passes files on as they are, so they get the form here that models can read. */
export async function toServerQueueItem(message: QueuedMessage): Promise<NewQueueItem> {
  const { id, content, text, sendConfig, agentMention, context, skills, goal, sentAs, isCommandSent } = message
  const attachments = await Promise.all(
    (message.attachments ?? []).map(async ({ file: _file, dataUrl, ...attachment }) => {
      const { mime, filename, url } = await normalizeFilePart({ mime: attachment.mimeType, filename: attachment.filename, url: dataUrl })
      return { ...attachment, mimeType: mime, filename, url }
    }),
  )
  return { requestId: id, content, text, sendConfig, agentMention, attachments, context, skills, goal, sentAs, isCommandSent }
}

export function fromServerQueueItem({ attachments, ...item }: QueueItem): QueuedMessage {
  if (attachments.length === 0) return item
  const files = attachments.map(({ url, ...attachment }) => {
    return { ...attachment, dataUrl: url, file: new File([], attachment.filename, { type: attachment.mimeType }) }
  })
  return { ...item, attachments: files }
}
