import { translateNow } from '../../../i18n/translate-now'
import { createMessageId } from '../../../lib/message-id'
import { getRuntimeKey } from '../../../runtime/endpoint'
import { readJson, removeText, storedKeys, writeText } from '../../../sessions/browser-storage'
import { draftKey } from '../../../sessions/composer-drafts'
import { refreshQueues } from '../../../sessions/message-queue-copy'
import { getQueueForTarget, queueTarget } from '../../../sessions/message-queue-store'
import { useUIStore } from '../../../shell/ui-store'
import { toast } from '../../../ui/toast'
import { type SendAttempt, settleFailedSend } from '../../sending/failed-sends'
import type { SendProgress } from '../../sending/send-types'
import { type ComposerContent, type ContentPlace, giveBackContent, hasContent, sessionContentPlace } from './composer-content'
import { changeRecords, deleteRecords, readRecords } from './draft-database'
import { fromStoredAttachments, type StoredAttachment, toStoredAttachments } from './stored-attachments'

// Between Enter and OpenCode's answer a message is in no composer and in no session, for minutes when it waits for a worktree.
// For that time it is written down, and the next page gives back what this one never got to send.

type Words = Omit<ComposerContent, 'attachments' | 'syntheticParts'>
type Note = { place: ContentPlace; attempt?: SendAttempt; queuedAs?: string }

const prefix = 'morvalen.unsent.'
/** Longer words go into the database, which takes a moment longer to have them. */
const longestNote = 100_000

/** This page's own, by their keys: how each follows its composer to a new address. */
const underWay = new Map<string, (from: ContentPlace, to: ContentPlace) => void>()

export type UnsentMessage = {
  /** Where it would come back: the composer it came from, or that of the session which was made for it. */
  readonly place: ContentPlace
  noteProgress(progress: SendProgress): void
  /** It goes to the queue of its session under this id. */
  noteQueued(requestId: string): void
  /** It was sent, or is in somebody else's care. */
  release(): void
  giveBack(): void
}

const placeOf = ({ identity, contextTarget, inputKey }: ContentPlace): ContentPlace => ({ identity, contextTarget, inputKey })

export function holdUnsentMessage(origin: ContentPlace, content: ComposerContent): UnsentMessage {
  const key = `${prefix}${createMessageId('send')}`
  const { attachments, syntheticParts: _hidden, ...words } = content
  const isKept = useUIStore.getState().persistDraftMessages && hasContent(content)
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
  underWay.set(key, (from, to) => {
    if (draftKey(from.identity) !== draftKey(note.place.identity)) return
    note = { ...note, place: placeOf(to) }
    write()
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
    noteProgress({ sessionId, directory, attempt }) {
      const { identity, inputKey } = note.place
      const isNew = identity.sessionId === null && directory !== null
      note = { place: isNew ? sessionContentPlace({ ...identity, directory, sessionId }, inputKey) : note.place, attempt }
      write()
    },
    noteQueued(queuedAs) {
      note = { ...note, queuedAs }
      write()
    },
    release,
    giveBack() {
      giveBackContent(note.place, content)
      release()
    },
  }
}

/** A draft has moved, to its new worktree for instance: what fails now comes back there. */
export function redirectUnsentMessages(from: ContentPlace, to: ContentPlace): void {
  for (const follow of underWay.values()) follow(from, to)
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
async function didArrive({ place, attempt, queuedAs }: Note): Promise<boolean> {
  const { runtimeKey, sessionId, directory } = place.identity
  if (!queuedAs) return Boolean(sessionId && attempt && (await settleFailedSend({ runtimeKey, sessionId, directory }, attempt, true)))
  await refreshQueues()
  return getQueueForTarget(queueTarget(runtimeKey, directory, sessionId)).some(({ requestId }) => requestId === queuedAs)
}

async function recover(key: string): Promise<void> {
  const note = readJson(key) as (Note & { words?: Words }) | undefined
  if (!note || note.place.identity.runtimeKey !== getRuntimeKey()) return
  const hasArrived = await didArrive(note)
  const records = hasArrived ? [] : await readRecords<StoredAttachment | { words: Words }>(key)
  const words = note.words ?? records.find((record) => 'words' in record)?.words
  if (!hasArrived && words) {
    const attachments = fromStoredAttachments(records.filter((record) => 'filename' in record))
    giveBackContent(note.place, { ...words, attachments, syntheticParts: [] })
    toast.warning(translateNow('chat.chatInput.toast.unsentRecovered'))
  }
  removeText(key)
  await deleteRecords(key)
}
