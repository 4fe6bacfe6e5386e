import { definedOnly } from '../../lib/defined-only'
import { withCode } from '../../lib/error-code'
import { createMessageId } from '../../lib/message-id'
import { pause } from '../../lib/pause'
import { getRuntimeKey } from '../../runtime/endpoint'
import { userFilePartId, userTextPartId } from '../../runtime/opencode/conversion/part-ids'
import { toSyntheticMetadata } from '../../runtime/opencode/conversion/synthetic-metadata'
import { isTransientNetworkError, isUnconfirmed, NotSentError } from '../../runtime/opencode/errors'
import { assertRuntimeUnchanged } from '../../runtime/opencode/client-core'
import { opencodeClient } from '../../runtime/opencode/client'
import type { FileToSend } from '../../runtime/opencode/prompt-files'
import type { ContextItem } from '../../runtime/opencode/prompts'
import type { MessageRecord, PartRecord, SessionRecord, SessionStatus } from '../../runtime/opencode/records'
import type { ChildStore, ChildStoreState } from '../../sync/directories/child-store'
import { getMessageLoader, type MessageLoader } from '../../sync/messages/message-loader'
import { findRevertPoint } from '../../sync/messages/message-order'
import { mergeMessagePage, removeMessages } from '../../sync/messages/page-merge'
import { copySessionFields, findSessionRecord, openChildStore, putSessionRecord } from '../lists/child-store-sessions'
import { useSessionUiStore } from '../session-ui-store'
import { abortSessionRun } from './abort-session-run'
import { recordRejectedSend } from './rejected-sends'

export type OptimisticSendRequest = {
  /** The server that the message is meant for: no other gets it. */
  runtimeKey?: string
  sessionId: string
  /** Left out: the current folder. */
  directory?: string | null
  content: string
  files?: FileToSend[]
  /** Each becomes a message of its own before the user's. */
  context?: ContextItem[]
  /** The message shows at once; it goes out when this has settled. */
  ready?: Promise<unknown>
  /** Records the prompt in the history of what was sent. */
  appendSubmissions?(): void
  onOptimisticInsert?(): void
  /** Sends the prompt under this id, and the context under the ids it carries. `stopped`: the user has stopped the session meanwhile. */
  send(messageID: string, context: ContextItem[], stopped: AbortSignal): Promise<unknown>
}

type SentMessage = { message: MessageRecord; parts: PartRecord[] }

/**
 * Shows a prompt in the transcript and sends it. OpenCode stores it under the same id, so that its record takes the place
 * of ours. A prompt that is refused is taken back: then the session stands as it did before, and the call rejects.
 */
export async function sendPromptOptimistic(request: OptimisticSendRequest): Promise<void> {
  const { sessionId, ready } = request
  const runtimeKey = request.runtimeKey ?? getRuntimeKey()
  // `ready` is awaited late, and may have failed long before.
  ready?.catch(() => {})
  assertRuntimeUnchanged(runtimeKey)
  const loader = getMessageLoader()
  if (!loader) throw new NotSentError('Message was not sent because this window is not connected.')
  request.appendSubmissions?.()

  const directory = request.directory || opencodeClient.getDirectory()
  const store = openChildStore(directory)
  if (!directory || !store) throw new NotSentError('Message was not sent because the session has no folder.')
  const target = { directory, sessionID: sessionId }
  const reverted = dropRevertedMessages(store, sessionId)
  for (const { id } of reverted?.messages ?? []) loader.optimisticConfirm({ ...target, messageID: id })

  const { messages, context, messageID } = createMessages(request, timeOfNextMessage(store, sessionId))
  for (const { message, parts } of messages) loader.optimisticAdd({ ...target, message, parts })
  request.onOptimisticInsert?.()
  const hold = holdBusy(store, sessionId, () => loader.isSending(target))
  const { stopped, stopFollowing } = followStop(sessionId)

  try {
    await ready
    assertRuntimeUnchanged(runtimeKey)
    await request.send(messageID, context, stopped)
  } catch (error) {
    const ids = messages.map(({ message }) => message.id)
    const isAmbiguous = isUnconfirmed(error)
    const status = statusOf(error)
    // OpenCode's own answer ends a request. One that only the way there has given up may still arrive.
    const neededAnswers = isTransientNetworkError(error) || status === 502 ? 3 : 1
    if (isAmbiguous && (await adoptDeliveredMessages({ ...target, runtimeKey, store, loader }, ids, neededAnswers))) {
      // The agent has begun all the same.
      if (stopped.aborted) abortSessionRun(sessionId)
      return
    }

    const reason = error instanceof Error ? error.message : String(error)
    const checks = { ambiguous: isAmbiguous, confirmationChecked: isAmbiguous }
    const report = { sessionId, messageId: messageID, directory, ...(status && { status }), ...checks, reason }
    recordRejectedSend(report)
    console.warn('[session-actions] prompt send rejected; rolling back optimistic message', report)
    // What the window held of another server is gone, and must not be written under the new one's name.
    if (runtimeKey !== getRuntimeKey()) throw error
    for (const id of ids) loader.optimisticRemove({ ...target, messageID: id })
    if (reverted) restoreRevertedMessages(store, sessionId, reverted)
    hold.takeBack()
    if (!stopped.aborted || !(error instanceof Error)) throw error
    stopOnArrival(store, sessionId, messageID)
    throw withCode(error, 'stopped')
  } finally {
    hold.release()
    stopFollowing()
  }
}

function statusOf(error: unknown): number | undefined {
  const status = (error as { status?: unknown } | null)?.status
  return typeof status === 'number' ? status : undefined
}

// ---- the messages

function createMessages(request: OptimisticSendRequest, created: number) {
  const { sessionId: sessionID, content, files = [] } = request
  const base = { sessionID, time: { created } }
  const context = (request.context ?? []).filter(({ text }) => text.trim()).map((item) => ({ ...item, id: createMessageId() }))
  const messageID = createMessageId()
  const scope = { sessionID, messageID }
  const text: PartRecord = { id: userTextPartId(messageID), ...scope, type: 'text', text: content, time: { start: created, end: created } }
  const fileParts = files.map(({ mime, url, filename }, index): PartRecord => {
    return { id: userFilePartId(messageID, index), ...scope, type: 'file', mime, url, filename }
  })
  const messages: SentMessage[] = context.map(({ id, text: contextText, description, metadata }) => ({
    message: definedOnly<MessageRecord>({
      ...base,
      id,
      role: 'synthetic',
      text: contextText,
      description,
      metadata: metadata && toSyntheticMetadata(metadata),
    }),
    parts: [],
  }))
  messages.push({ message: { ...base, id: messageID, role: 'user' }, parts: content ? [text, ...fileParts] : fileParts })
  return { messages, context, messageID }
}

/** Behind all that the session holds, also when this device's clock is slow. */
function timeOfNextMessage(store: ChildStore, sessionId: string): number {
  const newest = store.getState().message[sessionId]?.at(-1)
  return Math.max(Date.now(), (newest?.time.created ?? 0) + 1)
}

/**
 * The session is at work until `release`, although the server calls it idle while the message is on its way: on a poor line that is a
 * minute for a photo. `takeBack` undoes it, unless the session has reported since.
 */
function holdBusy(store: ChildStore, sessionId: string, isSending: () => boolean): { release(): void; takeBack(): void } {
  const readStatus = () => store.getState().session_status[sessionId] ?? { type: 'idle' }
  const setStatus = (status: SessionStatus) => {
    store.setState(({ session_status }) => ({ session_status: { ...session_status, [sessionId]: status } }))
  }
  const sendingSince = Date.now()
  let before = readStatus()
  let busy = before
  const hold = () => {
    before = readStatus()
    busy = before.type === 'busy' ? before : { type: 'busy', sendingSince }
    setStatus(busy)
  }
  hold()
  const stopHolding = store.subscribe((state) => {
    if (readStatus().type === 'idle' && isSending() && findSessionRecord(state, sessionId)) hold()
  })
  return {
    release() {
      stopHolding()
      // It has arrived, and OpenCode may tell of the run only later.
      if (busy !== before && readStatus() === busy) setStatus({ type: 'busy' })
    },
    takeBack() {
      stopHolding()
      if (readStatus() === busy) setStatus(before)
    },
  }
}

/** Whoever stops the session while its message is on its way wants neither. */
function followStop(sessionId: string): { stopped: AbortSignal; stopFollowing(): void } {
  const controller = new AbortController()
  const stopFollowing = useSessionUiStore.subscribe(({ sessionAbortFlags }) => {
    if (sessionAbortFlags.get(sessionId)?.acknowledged === false) controller.abort()
  })
  return { stopped: controller.signal, stopFollowing }
}

/** In milliseconds. */
const longestDelay = 60_000

/** What the network has taken in of a request still gets there after that was broken off, and it may be the rest of the message. */
function stopOnArrival(store: ChildStore, sessionId: string, messageID: string): void {
  const stopWaiting = store.subscribe(({ message }) => {
    if (!message[sessionId]?.some(({ id }) => id === messageID)) return
    stopWaiting()
    abortSessionRun(sessionId)
  })
  setTimeout(stopWaiting, longestDelay)
}

// ---- a prompt takes the place of the messages that were reverted

type RevertedMessages = { revert: NonNullable<SessionRecord['revert']>; messages: MessageRecord[]; parts: ChildStoreState['part'] }

function dropRevertedMessages(store: ChildStore, sessionId: string): RevertedMessages | null {
  const state = store.getState()
  const session = findSessionRecord(state, sessionId)
  if (!session?.revert) return null
  const { revert, ...rest } = session
  const held = state.message[sessionId] ?? []
  const messages = held.slice(findRevertPoint(state, sessionId, revert.messageID))
  const parts = Object.fromEntries(messages.flatMap(({ id }) => (state.part[id] ? [[id, state.part[id]] as const] : [])))
  store.setState((current) => {
    const next = copySessionFields(removeMessages(current, sessionId, new Set(messages.map(({ id }) => id))))
    putSessionRecord(next, rest)
    return next
  })
  return { revert, messages, parts }
}

function restoreRevertedMessages(store: ChildStore, sessionId: string, { revert, messages, parts }: RevertedMessages): void {
  store.setState((state) => {
    const next = copySessionFields(state)
    const session = findSessionRecord(state, sessionId)
    if (session) putSessionRecord(next, { ...session, revert })
    const held = [...(state.message[sessionId] ?? [])]
    for (const message of messages) if (!held.some(({ id }) => id === message.id)) held.push(message)
    return { ...next, message: { ...state.message, [sessionId]: held }, part: { ...parts, ...state.part } }
  })
}

// ---- a failure that leaves open whether the prompt arrived

/** The connection may be back, or OpenCode done with the request, only a moment later. */
const deliveryChecks = [0, 700, 2_000, 4_000, 8_000]
const checkedMessages = 30

type SendTarget = { directory: string; sessionID: string; runtimeKey: string; store: ChildStore; loader: MessageLoader }

/**
 * Answers whether OpenCode has the prompt, the last of the ids, and then takes over what it has of them. So often it must say that
 * it lacks it: a prompt that is taken back although it arrived would be sent twice.
 */
async function adoptDeliveredMessages(target: SendTarget, ids: string[], neededAnswers: number): Promise<boolean> {
  const { directory, sessionID, runtimeKey, store, loader } = target
  let answers = 0
  for (const delay of deliveryChecks) {
    if (delay > 0) await pause(delay)
    if (runtimeKey !== getRuntimeKey()) return false
    const page = await opencodeClient
      .getSessionMessages(sessionID, { limit: checkedMessages, partShells: true }, directory)
      .catch(() => null)
    if (runtimeKey !== getRuntimeKey()) return false
    const delivered = page?.items.filter(({ info }) => ids.includes(info.id)) ?? []
    if (!delivered.some(({ info }) => info.role === 'user' && info.id === ids.at(-1))) {
      if (page) answers += 1
      if (answers === neededAnswers) return false
      continue
    }
    store.setState((state) => {
      const { message, part, streamedTexts } = mergeMessagePage(state, sessionID, delivered)
      return { message, part, streamedTexts }
    })
    for (const id of ids) loader.optimisticConfirm({ directory, sessionID, messageID: id })
    return true
  }
  return false
}
