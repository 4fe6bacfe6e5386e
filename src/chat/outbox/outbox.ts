import { create } from 'zustand'
import { createMessageId } from '../../lib/message-id'
import { getRuntimeKey } from '../../runtime/endpoint'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { readText, removeText, writeText } from '../../sessions/browser-storage'
import { draftKey } from '../../sessions/drafts/composer-drafts'
import { findLeftNotes, lockNote } from '../../sessions/page-notes'
import { returnToQueue } from '../../sessions/queue/message-queue'
import { type QueuedMessage, queueTarget } from '../../sessions/queue/message-queue-store'
import type { NewSessionDraft } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import type { ComposerTarget } from '../composer/composer-types'
import {
  type ComposerContent, type ContentPlace, giveBackContent, hasContent, noContent, sessionContentPlace,
} from '../composer/content/composer-content'
import { changeRecords, deleteRecords, readRecords } from '../composer/content/draft-database'
import { fromStoredAttachments, type StoredAttachment, toStoredAttachments } from '../composer/content/stored-attachments'
import type { PromptCommand } from '../composer/submit/composer-commands'
import type { SendAttempt } from '../sending/failed-sends'
import type { SendChoice, SendProgress } from '../sending/send-types'

// From Enter until it has arrived, or is back in a composer, a message is in here and nowhere else. It is written down all that
// time: what this page doesn't get done is up to the next one. What waits in a queue is in the server's care.

export type OutgoingMessage = {
  readonly id: string
  /**
   * "lined-up": behind others for the same session; it shows among the queued messages. "waiting": for its files or for OpenCode,
   * and can still be taken back. "leaving": it may arrive at any moment. "shown": so it may, and the transcript has it.
   */
  state: 'lined-up' | 'waiting' | 'leaving' | 'shown'
  /** To the agent, into its queue, or as the first question on the side. */
  road: 'agent' | 'queue' | 'side'
  /** Whom it is for, and which composer it goes back to when it fails. */
  target: ComposerTarget
  content: ComposerContent
  /** Null: with the model that is chosen once there are any. */
  choice: SendChoice | null
  /** It becomes a session first. */
  draft: NewSessionDraft | null
  command: PromptCommand | null
  delivery?: 'steer'
  /** What the agent still asks is closed before it. */
  answersRequests: boolean
  /** The queued messages that are to go along: all, or one of them. */
  wantsQueued: { messageId?: string } | null
  /** Those that do: their queue has them no more. */
  taken: readonly QueuedMessage[]
  /** Under which ids it left, once it has. */
  attempt?: SendAttempt
}

export type NewMessage = Omit<OutgoingMessage, 'id' | 'state' | 'taken' | 'attempt'>

export type OutboxEntry = {
  /** As it is now. */
  readonly message: OutgoingMessage
  readonly ended: Promise<Outcome>
  /** Those that were under way to its session when it was sent. */
  readonly before: readonly OutboxEntry[]
  /** It has ended, perhaps because the user took it back. */
  readonly isOver: boolean
  change(change: Partial<OutgoingMessage>): void
  noteProgress(progress: SendProgress): void
  /** It has arrived, or there is nothing left of it to send. */
  release(): void
  /** What was written goes back into its composer at once, queued messages into their queue. */
  giveBack(outcome: Outcome): Promise<void>
}

/** "withdrawn": the user took it back. "unconfirmed": it is back in its composer, but it may have arrived all the same. */
export type Outcome = 'arrived' | 'withdrawn' | 'refused' | 'unconfirmed'

export const useOutbox = create<{ messages: readonly OutgoingMessage[] }>()(() => ({ messages: [] }))

const entries = new Map<string, OutboxEntry>()

const isFor = ({ target }: OutgoingMessage, { identity }: ContentPlace) => draftKey(target.identity) === draftKey(identity)

export function putIntoOutbox(given: NewMessage): OutboxEntry {
  const id = createMessageId('send')
  return enter({ ...given, id, state: 'waiting', taken: [] }, lockNote(notePrefix + id))
}

function enter(first: OutgoingMessage, lock: Promise<(() => void) | null>): OutboxEntry {
  const { id, target } = first
  // The first messages of two drafts go to two sessions. Nothing waits for a shell command, which may run for long.
  const before = target.identity.sessionId === null ? [] : [...entries.values()].filter(({ isOver, message }) => {
    return !isOver && isFor(message, target) && message.content.inputMode !== 'shell'
  })
  let message: OutgoingMessage = before.length > 0 ? { ...first, state: 'lined-up' } : first
  let isOver = false
  let tellEnd!: (outcome: Outcome) => void
  const ended = new Promise<Outcome>((resolve) => (tellEnd = resolve))
  const settle = (outcome: Outcome) => {
    isOver = true
    tellEnd(outcome)
  }
  const write = keepNote(notePrefix + id)

  const leave = (outcome: Outcome) => {
    entries.delete(id)
    useOutbox.setState(({ messages }) => ({ messages: messages.filter((other) => other.id !== id) }))
    write(null)
    settle(outcome)
    void lock.then((unlock) => unlock?.())
  }
  const change = (changed: Partial<OutgoingMessage>) => {
    message = { ...message, ...changed }
    if (!entries.has(id)) return
    useOutbox.setState(({ messages }) => ({ messages: messages.map((other) => (other.id === id ? message : other)) }))
    write(message)
  }
  const entry: OutboxEntry = {
    get message() {
      return message
    },
    get isOver() {
      return isOver
    },
    ended,
    before,
    change,
    noteProgress({ sessionId, directory, attempt, isShown }) {
      const { draft, content } = message
      // The draft is gone, and with it what it would have told the agent.
      const syntheticParts = [...content.syntheticParts, ...(draft?.syntheticParts ?? [])]
      change({
        ...(draft && directory !== null && {
          draft: null, target: toSessionTarget(message.target, directory, sessionId), content: { ...content, syntheticParts },
        }),
        ...((attempt || isShown) && { state: 'shown' }),
        ...(attempt && { attempt }),
      })
    },
    release: () => leave('arrived'),
    async giveBack(outcome) {
      const { target: place, content, taken, attempt } = message
      giveBackContent(place, content)
      settle(outcome)
      if (taken.length > 0 && place.queueTarget) {
        change({ content: noContent })
        await returnToQueue(place.queueTarget, taken, attempt?.messageId)
      }
      leave(outcome)
    },
  }
  entries.set(id, entry)
  useOutbox.setState(({ messages }) => ({ messages: [...messages, message] }))
  write(message)
  return entry
}

/** The composer of a session that was made for the message. */
export function toSessionTarget(target: ComposerTarget, directory: string, sessionId: string): ComposerTarget {
  const { runtimeKey, inputKey } = target
  const place = sessionContentPlace({ runtimeKey, directory, sessionId }, inputKey)
  return { ...target, ...place, sessionId, draftId: null, queueTarget: queueTarget(runtimeKey, directory, sessionId) }
}

/** A composer has got another address, with its new worktree for instance: what fails now comes back there. */
export function redirectOutbox(from: ContentPlace, { identity, contextTarget, inputKey }: ContentPlace): void {
  for (const { message, change } of entries.values()) {
    if (isFor(message, from)) change({ target: { ...message.target, identity, contextTarget, inputKey } })
  }
}

/** The user would rather not send it after all. */
export function takeBackMessage(id: string): void {
  void entries.get(id)?.giveBack('withdrawn')
}

/** A message is on its way that makes the session of this composer. A second one would make a second session. */
export function isSessionStarting(target: ComposerTarget): boolean {
  return useOutbox.getState().messages.some((message) => {
    return message.road === 'side' ? isFor(message, target) : message.draft !== null && message.draft.draftId === target.draftId
  })
}

/** The message that makes a session of the draft; undefined while none is on its way. */
export function useStartingMessage(draftId: number | null): OutgoingMessage | undefined {
  return useOutbox(({ messages }) => messages.find(({ draft }) => draft !== null && draft.draftId === draftId))
}

// ---- written down

const notePrefix = 'morvalen.unsent.'
/** Longer ones go into the database, which takes a moment longer to have them. */
const longestNote = 100_000

type LongText = { id: 'message'; text: string }

/** The answered function writes the message down as it is now; null: there is no need any more. */
function keepNote(key: string): (message: OutgoingMessage | null) => void {
  const storedIds = new Set<string>()
  return (message) => {
    if (!message) {
      removeText(key)
      if (storedIds.size > 0) void deleteRecords(key)
      return
    }
    const isKeeping = useUIStore.getState().persistDraftMessages
    if (message.taken.length === 0 && !(isKeeping && hasContent(message.content))) return
    const files: AttachedFile[] = []
    const text = JSON.stringify(isKeeping ? message : { ...message, content: noContent }, (name, value: unknown) => {
      if (name !== 'attachments' || !Array.isArray(value)) return value
      files.push(...(value as AttachedFile[]))
      return (value as AttachedFile[]).map(({ id }) => id)
    })
    const { target, attempt } = message
    const isLong = text.length > longestNote
    writeText(key, isLong ? JSON.stringify({ target, attempt }) : text)
    const added = files.filter(({ id }) => !storedIds.has(id))
    const records = [...toStoredAttachments(added), ...(isLong ? [{ id: 'message', text } satisfies LongText] : [])]
    for (const { id } of records) storedIds.add(id)
    if (records.length > 0) void changeRecords(key, records)
  }
}

/** `isWhole`: none of its files is missing. */
async function readNote(key: string): Promise<{ message: OutgoingMessage; isWhole: boolean } | null> {
  const text = readText(key)
  if (text === null) return null
  const records = await readRecords<StoredAttachment | LongText>(key)
  const files = new Map(fromStoredAttachments(records.filter((record) => 'filename' in record)).map((file) => [file.id, file]))
  let isWhole = true
  const revive = (name: string, value: unknown) => {
    if (name !== 'attachments' || !Array.isArray(value)) return value
    isWhole &&= value.every((id: string) => files.has(id))
    return value.flatMap((id: string) => files.get(id) ?? [])
  }
  const long = records.find((record) => 'text' in record)
  const note = { ...(long && JSON.parse(long.text, revive)), ...JSON.parse(text, revive) } as Partial<OutgoingMessage>
  return note.target && note.content ? { message: note as OutgoingMessage, isWhole } : null
}

/** Opens again what pages have left that went away. `canGoOn`: it is all there, and no other window can do the same. */
export async function openLeftMessages(): Promise<{ entry: OutboxEntry; canGoOn: boolean }[]> {
  const opened: { entry: OutboxEntry; canGoOn: boolean }[] = []
  for (const key of await findLeftNotes(notePrefix)) {
    const id = key.slice(notePrefix.length)
    if (entries.has(id)) continue
    const unlock = await lockNote(key)
    const note = await readNote(key).catch(() => null)
    if (note && note.message.target.runtimeKey === getRuntimeKey() && !entries.has(id)) {
      const { message, isWhole } = note
      const entry = enter({ ...message, id, state: message.attempt ? 'leaving' : message.state }, Promise.resolve(unlock))
      opened.push({ entry, canGoOn: unlock !== null && isWhole })
      continue
    }
    if (!note) removeText(key)
    unlock?.()
  }
  return opened
}
