import { translateNow } from '../../../i18n/translate-now'
import { createMessageId } from '../../../lib/message-id'
import { getRuntimeKey } from '../../../runtime/endpoint'
import type { AttachedFile } from '../../../sessions/attachments/attached-file'
import { readJson, removeText, storedKeys, writeText } from '../../../sessions/browser-storage'
import { draftKey } from '../../../sessions/drafts/composer-drafts'
import { returnToQueue } from '../../../sessions/queue/message-queue'
import type { QueuedMessage } from '../../../sessions/queue/message-queue-store'
import { useUIStore } from '../../../shell/ui-store'
import { toast } from '../../../ui/toast'
import { type SendAttempt, settleFailedSend } from '../../sending/failed-sends'
import type { SendProgress } from '../../sending/send-types'
import { type ComposerContent, type ContentPlace, giveBackContent, hasContent, noContent, sessionContentPlace } from './composer-content'
import { changeRecords, deleteRecords, readRecords } from './draft-database'
import { fromStoredAttachments, type StoredAttachment, toStoredAttachments } from './stored-attachments'

// Between Enter and OpenCode's answer a message is in no composer and in no session, for minutes when it waits for a worktree.
// For that time it is written down, and the next page gives back what this one never got to send.

type HeldQueuedMessage = Omit<QueuedMessage, 'attachments'> & { attachmentIds: string[] }
type HeldContent = ComposerContent & { queued?: HeldQueuedMessage[] }
type Words = Omit<HeldContent, 'attachments' | 'syntheticParts'>
type Note = { place: ContentPlace; attempt?: SendAttempt }

const prefix = 'morvalen.unsent.'
/** Longer words go into the database, which takes a moment longer to have them. */
const longestNote = 100_000

type UnderWay = {
  isFor(place: ContentPlace): boolean
  moveTo(place: ContentPlace): void
  /** What the next message waits for. Nothing waits for a shell command, which may run for long. */
  ended: Promise<void> | null
}

/** This page's own, by their keys. */
const underWay = new Map<string, UnderWay>()

export type UnsentMessage = {
  /** Where it would come back: the composer it came from, or that of the session which was made for it. */
  readonly place: ContentPlace
  /** Under which ids it left, once it has. */
  readonly attempt: SendAttempt | undefined
  /** Settles when those that were sent to its session before it have arrived or failed; null when none was under way. */
  readonly turn: Promise<unknown> | null
  noteProgress(progress: SendProgress): void
  /** It was sent, or is in somebody else's care. */
  release(): void
  giveBack(): void
}

const placeOf = ({ identity, contextTarget, inputKey }: ContentPlace): ContentPlace => ({ identity, contextTarget, inputKey })

export function holdUnsentMessage(origin: ContentPlace, content: HeldContent): UnsentMessage {
  const key = `${prefix}${createMessageId('send')}`
  const { attachments, syntheticParts: _hidden, ...words } = content
  const isKept = content.queued !== undefined || (useUIStore.getState().persistDraftMessages && hasContent(content))
  const isLong = JSON.stringify(words).length > longestNote
  let note: Note = { place: placeOf(origin) }
  const write = () => isKept && writeText(key, JSON.stringify({ ...note, words: isLong ? undefined : words }))
  const records = [...toStoredAttachments(attachments), ...(isLong ? [{ id: 'words', words }] : [])]

  // The lock tells other windows that this one is still at it.
  let unlock: () => void
  const released = new Promise<void>((resolve) => (unlock = resolve))
  void globalThis.navigator?.locks?.request(key, () => released)
  write()
  if (isKept && records.length > 0) void changeRecords(key, records)
  // The first messages of two drafts go to two sessions.
  const earlier = origin.identity.sessionId ? [...underWay.values()].flatMap(({ isFor, ended }) => (isFor(origin) && ended) || []) : []
  underWay.set(key, {
    isFor: ({ identity }) => draftKey(identity) === draftKey(note.place.identity),
    moveTo(place) {
      note = { ...note, place: placeOf(place) }
      write()
    },
    ended: content.inputMode === 'shell' ? null : released,
  })

  const release = () => {
    underWay.delete(key)
    removeText(key)
    if (records.length > 0) void deleteRecords(key)
    unlock()
  }
  return {
    get place() {
      return note.place
    },
    get attempt() {
      return note.attempt
    },
    turn: earlier.length > 0 ? Promise.all(earlier) : null,
    noteProgress({ sessionId, directory, attempt }) {
      const { identity, inputKey } = note.place
      const isNew = identity.sessionId === null && directory !== null
      note = { place: isNew ? sessionContentPlace({ ...identity, directory, sessionId }, inputKey) : note.place, attempt }
      write()
    },
    release,
    giveBack() {
      giveBackContent(note.place, content)
      release()
    },
  }
}

/** The server no longer has them: should the page go away now, the next one puts them back into their queue. */
export function holdQueuedMessages(origin: ContentPlace, messages: readonly QueuedMessage[]): UnsentMessage {
  const queued = messages.map(({ attachments = [], ...message }) => ({ ...message, attachmentIds: attachments.map(({ id }) => id) }))
  return holdUnsentMessage(origin, { ...noContent, queued, attachments: messages.flatMap(({ attachments = [] }) => attachments) })
}

/** A draft has moved, to its new worktree for instance: what fails now comes back there. */
export function redirectUnsentMessages(from: ContentPlace, to: ContentPlace): void {
  for (const message of underWay.values()) if (message.isFor(from)) message.moveTo(to)
}

/** Of pages that went away while they sent. */
export async function recoverUnsentMessages(): Promise<void> {
  const locks = globalThis.navigator?.locks
  for (const key of storedKeys(prefix).filter((stored) => !underWay.has(stored)).sort()) {
    const recovery = locks ? locks.request(key, { ifAvailable: true }, (lock) => (lock ? recover(key) : undefined)) : recover(key)
    await recovery.catch((error: unknown) => console.warn('[ChatInput] Could not bring back an unsent message:', error))
  }
}

/** Only the answer may have been cut off. */
async function didArrive({ place, attempt }: Note): Promise<boolean> {
  const { runtimeKey, sessionId, directory } = place.identity
  return Boolean(sessionId && attempt && (await settleFailedSend({ runtimeKey, sessionId, directory }, attempt, true)))
}

async function recover(key: string): Promise<void> {
  const note = readJson(key) as (Note & { words?: Words }) | undefined
  if (!note || note.place.identity.runtimeKey !== getRuntimeKey()) return
  const hasArrived = await didArrive(note)
  const records = hasArrived ? [] : await readRecords<StoredAttachment | { words: Words }>(key)
  const words = note.words ?? records.find((record) => 'words' in record)?.words
  if (!hasArrived && words) {
    const attachments = fromStoredAttachments(records.filter((record) => 'filename' in record))
    if (words.queued) queueAgain(note, words.queued, attachments)
    else {
      giveBackContent(note.place, { ...words, attachments, syntheticParts: [] })
      toast.warning(translateNow('chat.chatInput.toast.unsentRecovered'))
    }
  }
  removeText(key)
  await deleteRecords(key)
}

/** They name the prompt that they left in: the server drops them if that turns out to have arrived. */
function queueAgain({ place: { identity }, attempt }: Note, queued: HeldQueuedMessage[], files: AttachedFile[]): void {
  const messages = queued.map(({ attachmentIds, ...message }) => {
    return { ...message, attachments: files.filter(({ id }) => attachmentIds.includes(id)) }
  })
  if (identity.sessionId) void returnToQueue({ ...identity, sessionId: identity.sessionId }, messages, attempt?.messageId)
}
