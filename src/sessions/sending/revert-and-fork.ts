import { withCode } from '../../lib/error-code'
import { pause } from '../../lib/pause'
import { opencodeClient } from '../../runtime/opencode/client'
import { isUnconfirmed, OpenCodeApiError } from '../../runtime/opencode/errors'
import type { FilePart, MessageRecord, SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime, type RuntimeGuard } from '../../runtime/runtime-guard'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import type { ChildStore } from '../../sync/directories/child-store'
import { getMessageLoader } from '../../sync/messages/message-loader'
import { findMessageIndex, findRevertPoint } from '../../sync/messages/message-order'
import { removeMessages } from '../../sync/messages/page-merge'
import { listFamilyIds } from '../../sync/session-family'
import { findSessionRecord, listChildStores, openChildStore, watchSessionRecord, writeSessionRecord } from '../lists/child-store-sessions'
import type { AttachedFile } from '../attachments/attached-file'
import { toRestoredAttachment } from '../drafts/composer-input-store'
import { type ContentPlace, findChatOf } from '../drafts/content-place'
import { handToChat } from '../drafts/hand-to-chat'
import { finishForkGoal } from '../metadata/fork-metadata'
import { keepObjective, readKeptObjective } from '../metadata/goal-objective'
import { useGlobalSessions } from '../lists/global-sessions'
import { holdQueue } from '../queue/message-queue'
import { findPromptStart, listPromptMessages, readHiddenTexts } from './prompt-messages'
import { readRevert, readRevertMarker } from './revert-marker'
import { readTypedPrompt } from './typed-prompt'
import { getDirectoryForSession } from '../directories/session-directory'
import { readSessionGoal } from '../metadata/session-goal'
import { rememberSessionDirectory } from '../session-memory'
import { updateSessionMetadata } from '../metadata/session-metadata'

const tailSize = 30

/** What becomes of a prompt in the composers: entered by the room that has them. */
export type PromptReturns = {
  restoreFiles(files: AttachedFile[], place: ContentPlace): void
  restoreAgent(prompt: ReturnedPrompt, place: ContentPlace): void
  /** `messages` are those of the prompt: what was attached to it comes back as comments. */
  restoreComments(messages: readonly MessageRecord[], place: ContentPlace): void
  /** The one of these that waits in the composer. */
  findHeld(prompts: readonly ReturnedPrompt[], place: ContentPlace): ReturnedPrompt | undefined
  /** They stand in the transcript again, or give way to another one. What their composer still holds of one would be sent twice. */
  withdraw(prompts: readonly ReturnedPrompt[], place: ContentPlace): void
}

export type ReturnedPrompt = { text: string; files: readonly FilePart[]; messages: readonly MessageRecord[] }

let promptReturns: PromptReturns | null = null

export function registerPromptReturns(returns: PromptReturns): void {
  promptReturns = returns
}

type Place = { runtime: RuntimeGuard; directory: string; store: ChildStore }

function placeOf(sessionId: string): Place {
  const directory = getDirectoryForSession(sessionId) ?? opencodeClient.getDirectory()
  const store = openChildStore(directory)
  if (!directory || !store) throw withCode(new Error('The folder of this session is not known'), 'folder-unknown')
  return { runtime: captureRuntime(), directory, store }
}

/** In milliseconds. */
const longestRetrying = 5_000

/** Asks OpenCode again for a while when these kinds of refusal only say that it is too early. */
async function retryWhile<Result>(tags: readonly string[], runtime: RuntimeGuard, ask: () => Promise<Result>): Promise<Result> {
  const givesUpAt = Date.now() + longestRetrying
  for (;;) {
    try {
      return await ask()
    } catch (error) {
      const isTooEarly = error instanceof OpenCodeApiError && tags.includes(error.tag ?? '')
      if (!isTooEarly || !runtime.isCurrent() || Date.now() > givesUpAt) throw error
      await pause(250)
    }
  }
}

/** Reads the session again and shows it so. Never rejects: what can't be read now is told by events, and what was done is done. */
async function refreshSession(sessionId: string, { runtime, directory, store }: Place): Promise<void> {
  const chooseNewest = watchSessionRecord(store, sessionId)
  const read = await opencodeClient.getSession(sessionId, directory).catch(() => null)
  if (read && runtime.isCurrent()) writeRecord(store, chooseNewest(read))
}

/** An archived session is only in the list of all. */
function writeRecord(store: ChildStore, session: SessionRecord): void {
  if (session.time.archived === undefined) writeSessionRecord(store, session)
  else useGlobalSessions.getState().applySessionMutations([{ type: 'upsert', session }])
}

// ---- reverting

/**
 * Hides the session's messages from this one on and undoes what they did to files. A prompt of the user goes back into the
 * composer. When the server refuses, everything stays as it was.
 */
export async function revertToMessage(sessionId: string, messageID: string): Promise<void> {
  const place = placeOf(sessionId)
  const { runtime, directory } = place
  await findMessage(sessionId, messageID, place)
  if (await hasReturnedOnItsWay(sessionId, messageID, place)) return
  if (await takeBackUnread(sessionId, messageID, place)) return
  // Else the next message that waits would go out as soon as the agent stops, and delete what is being taken back.
  const releaseQueue = await holdQueue({ runtimeKey: runtime.runtimeKey, directory, sessionId })
  try {
    await stageRevert(sessionId, messageID, place)
  } finally {
    releaseQueue()
  }
  await refreshSession(sessionId, place)
}

/**
 * What is still on its way would arrive behind the revert, and make it final. Answers whether the message itself has come back to its
 * composer instead.
 */
async function hasReturnedOnItsWay(sessionId: string, messageID: string, { runtime, directory, store }: Place): Promise<boolean> {
  const isHeld = () => findMessageIndex(store.getState().message[sessionId] ?? [], messageID) >= 0
  const wasHeld = isHeld()
  while (getMessageLoader()?.isSending({ directory, sessionID: sessionId })) await pause(100)
  runtime.assertCurrent()
  return wasHeld && !isHeld()
}

/** A prompt that still waits for the agent has done nothing yet: it alone goes, and the agent works on. Answers whether it was one. */
async function takeBackUnread(sessionId: string, messageID: string, place: Place): Promise<boolean> {
  const { runtime, directory, store } = place
  const { message, part } = store.getState()
  const messages = listPromptMessages(message[sessionId] ?? [], messageID)
  const prompt = messages.at(-1)
  if (prompt?.role !== 'user' || !(await cancelUnread(sessionId, messages, place))) return false
  // The agent may have read it meanwhile.
  if (await opencodeClient.hasSessionMessage(sessionId, messageID, directory)) return false
  runtime.assertCurrent()
  restorePrompt(sessionId, { ...readTypedPrompt(prompt, part[messageID]), messages }, directory)
  promptReturns?.restoreComments(messages, findChatOf(sessionId, directory))
  return true
}

/** `messages`: those of one prompt. Answers false when the agent has read it already. */
async function cancelUnread(sessionId: string, messages: readonly MessageRecord[], { runtime, directory }: Place): Promise<boolean> {
  if (!(await opencodeClient.isAnyWaiting(sessionId, [messages.at(-1)!.id], directory))) return false
  runtime.assertCurrent()
  for (const { id } of messages.toReversed()) await opencodeClient.cancelWaitingMessage(sessionId, id, directory)
  return true
}

/**
 * Before anything that makes a revert final: OpenCode deletes what the agent has read, and would still give it the prompts that wait.
 * Until then they can be restored with the others.
 */
export async function cancelRevertedPrompts(sessionId: string): Promise<void> {
  const marker = readRevertMarker(sessionId)
  if (!marker) return
  // This window may have been opened just now, or have missed what another one has sent.
  await refreshSessionMessages(sessionId)
  const place = placeOf(sessionId)
  const state = place.store.getState()
  const held = state.message[sessionId] ?? []
  const prompts = held.slice(findRevertPoint(state, sessionId, marker)).filter(({ role }) => role === 'user')
  // Those that wait are the newest.
  for (const { id } of prompts.toReversed()) {
    const messages = listPromptMessages(held, id)
    if (!(await cancelUnread(sessionId, messages, place))) return
    // If the next prompt is refused, the others can still be restored. These would only seem to be.
    place.store.setState((current) => removeMessages(current, sessionId, new Set(messages.map((message) => message.id))))
  }
}

async function stageRevert(sessionId: string, messageID: string, place: Place): Promise<void> {
  const { runtime, directory, store } = place
  const stopRun = async () => {
    const status = store.getState().session_status[sessionId]
    if (status && status.type !== 'idle') await opencodeClient.abortSession(sessionId, directory).catch(() => {})
    runtime.assertCurrent()
  }
  await stopRun()

  const { message: messages, part: parts } = store.getState()
  const held = messages[sessionId] ?? []
  const boundary = findPromptStart(held, messageID)
  const message = held[findMessageIndex(held, messageID)]
  if (message) await stopSubagentsSince(sessionId, message.time.created)
  runtime.assertCurrent()
  const prompt = message?.role === 'user' ? readTypedPrompt(message, parts[messageID]) : null
  const former = findReturnedPrompts(sessionId, place)
  const before = readRevert(sessionId)
  setRevert(store, sessionId, { messageID: boundary })
  try {
    // A run that was just interrupted may take a moment to end. A prompt that was just sent may yet have to arrive, and begins another.
    await retryWhile(['SessionBusyError', 'MessageNotFoundError'], runtime, () =>
      opencodeClient.stageRevert(sessionId, boundary, directory).catch(async (error: unknown) => {
        await stopRun()
        throw error
      }),
    )
  } catch (error) {
    if (runtime.isCurrent()) setRevert(store, sessionId, before)
    throw error
  }
  runtime.assertCurrent()
  // Only now: what the user is typing must not be lost to a revert that fails.
  promptReturns?.withdraw(former, findChatOf(sessionId, directory))
  const returned = listPromptMessages(held, messageID)
  if (prompt) restorePrompt(sessionId, { ...prompt, messages: returned }, directory)
  promptReturns?.restoreComments(returned, findChatOf(sessionId, directory))
}

/** Subagents in the background outlive the run that began them. What they report would wake the agent, unseen behind the boundary. */
async function stopSubagentsSince(sessionId: string, time: number): Promise<void> {
  const { activeSessionIds } = useSessionStatusStore.getState()
  const begun = findSessionDescendants(sessionId).filter(({ session }) => activeSessionIds.has(session.id) && session.time.created >= time)
  await Promise.all(begun.map(({ session, directory }) => opencodeClient.abortSession(session.id, directory).catch(() => {})))
}

/** Those that are taken back now, or were from this message on. The first waits in the composer, unless several devices took some back. */
function findReturnedPrompts(sessionId: string, { store }: Place, marker = readRevertMarker(sessionId)): ReturnedPrompt[] {
  const { message, part } = store.getState()
  const messages = message[sessionId] ?? []
  const start = marker ? findMessageIndex(messages, marker) : -1
  const prompts = start < 0 ? [] : messages.slice(start).filter(({ role }) => role === 'user')
  return prompts.map((prompt) => ({ ...readTypedPrompt(prompt, part[prompt.id]), messages: listPromptMessages(messages, prompt.id) }))
}

async function findMessage(sessionId: string, messageID: string, { directory, store }: Place): Promise<void> {
  if ((store.getState().message[sessionId] ?? []).some(({ id }) => id === messageID)) return
  const read = await opencodeClient.getSessionMessage(sessionId, messageID, directory).catch(() => null)
  if (!read) throw new Error(`Cannot revert session: message ${messageID} was not found`)
}

function setRevert(store: ChildStore, sessionId: string, revert: SessionRecord['revert']): void {
  const session = findSessionRecord(store.getState(), sessionId) ?? useGlobalSessions.getState().entityById.get(sessionId)
  if (!session) return
  const { revert: _former, ...rest } = session
  writeRecord(store, revert ? { ...rest, revert } : rest)
}

function restorePrompt(sessionId: string, prompt: ReturnedPrompt, directory: string): void {
  const { text, files, messages } = prompt
  const chat = findChatOf(sessionId, directory)
  promptReturns?.restoreAgent(prompt, chat)
  const restored = files.flatMap(({ url, mime, filename }) => (url ? { url, mimeType: mime, filename: filename ?? 'attachment' } : []))
  promptReturns?.restoreFiles(restored.map(toRestoredAttachment), chat)
  if (text || restored.length > 0) handToChat(chat, { text, hidden: text ? readHiddenTexts(messages) : [] })
}

/** Shows the reverted messages again, also those of the sessions that worked for this one. */
export async function clearSessionRevert(sessionId: string): Promise<void> {
  const place = placeOf(sessionId)
  const clear = async (id: string, at: Place) => {
    await opencodeClient.clearRevert(id, at.directory)
    at.runtime.assertCurrent()
    setRevert(at.store, id, undefined)
    await refreshSession(id, at)
  }
  for (const { session, directory } of findSessionDescendants(sessionId)) {
    const store = openChildStore(directory)
    if (!session.revert || !store) continue
    try {
      await clear(session.id, { ...place, directory, store })
    } catch (error) {
      place.runtime.assertCurrent()
      console.warn(`[session-actions] Failed to clear revert in descendant ${session.id}:`, error)
    }
  }
  const prompts = findReturnedPrompts(sessionId, place)
  await clear(sessionId, place)
  promptReturns?.withdraw(prompts, findChatOf(sessionId, place.directory))
}

/** A revert that began at this message has ended, or begins later: another device has done that, perhaps while this one slept. */
export async function withdrawRestored(sessionId: string, messageID: string): Promise<void> {
  const place = placeOf(sessionId)
  const chat = findChatOf(sessionId, place.directory)
  const held = promptReturns?.findHeld(findReturnedPrompts(sessionId, place, messageID), chat)
  const id = held?.messages.at(-1)?.id
  // Where the next message has made the revert final, the composer has the only copy.
  if (!held || !id || !(await opencodeClient.hasSessionMessage(sessionId, id, place.directory))) return
  place.runtime.assertCurrent()
  const messages = place.store.getState().message[sessionId] ?? []
  const marker = readRevertMarker(sessionId)
  const index = findMessageIndex(messages, id)
  const isRestored = index >= 0 && index < (marker ? findMessageIndex(messages, marker) : messages.length)
  if (isRestored) promptReturns?.withdraw([held], chat)
}

/** The sessions that were started by this one, and by those, with their folders. */
function findSessionDescendants(sessionId: string): { session: SessionRecord; directory: string }[] {
  const known = new Map<string, { session: SessionRecord; directory: string }>()
  for (const [directory, store] of listChildStores()) {
    for (const session of store.getState().session) {
      if (!known.has(session.id) || session.directory) known.set(session.id, { session, directory: session.directory || directory })
    }
  }
  const [, ...descendants] = listFamilyIds(
    [...known.values()].map(({ session }) => session),
    sessionId,
  )
  return descendants.map((id) => known.get(id)!)
}

/** Reads the newest messages again. Rejects when that fails. */
export async function refreshSessionMessages(sessionId: string): Promise<void> {
  const loader = getMessageLoader()
  const target = { directory: placeOf(sessionId).directory, sessionID: sessionId }
  await loader?.refreshTail(target, tailSize)
  const snapshot = loader?.getSnapshot(target)
  if (snapshot?.status === 'error') throw snapshot.error ?? new Error('Session message refresh failed')
}

// ---- forking

/** By source and end, forks that may have been made although nobody heard of it, with the sessions that were known before. */
const doubtfulForks = new Map<string, ReadonlySet<string>>()

/** A copy of the session up to this message, or all of it. One that was made although nobody heard of it is found again. */
export async function forkBefore(
  sessionId: string,
  before: string | undefined,
  { directory, runtime }: Pick<Place, 'directory' | 'runtime'>,
): Promise<SessionRecord> {
  // OpenCode copies only what the agent has read, and knows no other place to end at.
  if (before && (await opencodeClient.isAnyWaiting(sessionId, [before], directory)))
    return forkBefore(sessionId, undefined, { directory, runtime })
  // A copy of all of it lacks what was said since.
  const newest = openChildStore(directory)?.getState().message[sessionId]?.at(-1)?.id
  const key = [runtime.runtimeKey, sessionId, before ?? `through ${newest}`].join('\n')
  const known = doubtfulForks.get(key) ?? new Set(useGlobalSessions.getState().entityById.keys())
  const findMade = async () => {
    const fork = await opencodeClient.findFork(sessionId, { directory, before, known })
    if (fork) doubtfulForks.delete(key)
    return fork
  }
  // A second press must not make a second copy.
  const made = doubtfulForks.has(key) && (await findMade())
  runtime.assertCurrent()
  if (made) return made
  try {
    // A message that was sent reaches its session a moment later, and only then can be found in it.
    const fork = await retryWhile(['MessageNotFoundError'], runtime, () => opencodeClient.forkSession(sessionId, { directory, before }))
    doubtfulForks.delete(key)
    return fork
  } catch (error) {
    if (!isUnconfirmed(error) || !runtime.isCurrent()) throw error
    doubtfulForks.set(key, known)
    const fork = await findMade().catch(() => null)
    if (!fork) throw error
    return fork
  }
}

/** A new session that holds everything up to the end of this message's turn. Null when the window has changed its server. */
export async function forkSessionAfterMessage(sessionId: string, messageID: string): Promise<SessionRecord | null> {
  const place = placeOf(sessionId)
  const messages = place.store.getState().message[sessionId] ?? []
  const index = findMessageIndex(messages, messageID)
  if (index < 0) throw new Error('Fork source message is not loaded')
  const next = messages.slice(index + 1).find(({ role }) => role === 'user')
  const fork = await forkBefore(sessionId, next && findPromptStart(messages, next.id), place)
  if (!place.runtime.isCurrent()) return null
  registerFork(fork, place)
  await finishFork(sessionId, fork, place)
  return fork
}

/** A new session that ends before this prompt, which waits in its composer. */
export async function forkSessionAtMessage(sessionId: string, messageID: string): Promise<SessionRecord | null> {
  const place = placeOf(sessionId)
  const { runtime, directory, store } = place
  const messages = store.getState().message[sessionId] ?? []
  const message = messages[findMessageIndex(messages, messageID)]
  if (!message) throw new Error('Fork source message is not loaded')
  const { text, files } = readTypedPrompt(message, store.getState().part[messageID])
  const fork = await forkBefore(sessionId, findPromptStart(messages, messageID), place)
  if (!runtime.isCurrent()) return null

  const folder = fork.directory || directory
  registerFork(fork, place)
  const returned = listPromptMessages(messages, messageID)
  restorePrompt(fork.id, { text, files, messages: returned }, folder)
  promptReturns?.restoreComments(returned, findChatOf(fork.id, folder))
  await finishFork(sessionId, fork, place)
  return fork
}

function registerFork(fork: SessionRecord, { directory }: Place): void {
  const place = fork.directory || directory
  rememberSessionDirectory(fork.id, place)
  writeSessionRecord(openChildStore(place), fork)
  useGlobalSessions.getState().upsertSession(fork)
}

/** Before the first prompt: the parent's goal must not drive the fork. */
async function finishFork(sourceSessionId: string, fork: SessionRecord, { runtime, directory }: Place): Promise<void> {
  const place = fork.directory || directory
  await finishForkGoal(sourceSessionId, fork, {
    readObjective: (id) => readKeptObjective(id, place),
    writeObjective: async (id, objective) => (await keepObjective(id, place, objective)) === '',
    readGoalId: async (id) => readSessionGoal(await opencodeClient.getSession(id, place))?.id ?? null,
    patchMetadata: (id, update) => updateSessionMetadata(id, place, update, runtime.runtimeKey),
  })
}
