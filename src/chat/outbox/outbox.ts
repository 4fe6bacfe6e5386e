import { create } from 'zustand'
import type { SendChoice } from '../../config/choices/send-choice'
import { useConfigStore } from '../../config/config-store'
import { translateNow } from '../../i18n/translate-now'
import { oneAtATime } from '../../lib/in-turn'
import { createMessageId, createSessionId } from '../../lib/message-id'
import { getRuntimeKey } from '../../runtime/endpoint'
import { lastServerId } from '../../runtime/page-server'
import { getMultiRunIndex } from '../../sessions/attempts/run-index'
import { focusInputOf } from '../../sessions/chat-scope'
import { removeText } from '../../runtime/browser-storage'
import { followFolder } from '../../sessions/drafts/commented-files'
import { type DraftIdentity, draftIdentity, draftKey, isDraftWritten } from '../../sessions/drafts/composer-drafts'
import { type ContentPlace, sessionContentPlace } from '../../sessions/drafts/content-place'
import { readLastDraftFolder, writeLastDraftFolder } from '../../sessions/drafts/last-draft-target'
import { createDraftId } from '../../sessions/drafts/session-draft'
import { registerStartingDrafts } from '../../sessions/drafts/started-sessions'
import { findLeftNotes, lockLeftNote, lockNote } from '../../sessions/page-notes'
import { returnToQueue } from '../../sessions/queue/return-to-queue'
import { type QueuedMessage, queueTarget } from '../../sessions/queue/message-queue-store'
import { type NewSessionDraft, type PermissionMode, useSessionUiStore } from '../../sessions/session-ui-store'
import { isForgottenSession } from '../../sync/forget-session'
import { say } from '../../ui/say'
import type { ComposerTarget } from '../composer/composer-types'
import { type ComposerContent, giveBackContent, noContent, takeContent } from '../composer/content/composer-content'
import type { PromptCommand } from '../composer/submit/composer-commands'
import type { SendAttempt } from '../sending/failed-sends'
import type { SendProgress } from '../sending/send-types'
import { keepNote, notePrefix, readNote } from './message-notes'

// From Enter until it has arrived, or is back in a composer, a message is in here and nowhere else. It is written down all that
// time: what this page doesn't get done is up to the next one. What waits in a queue is in the server's care.

export type OutgoingMessage = {
  readonly id: string
  /** When the user sent it. */
  readonly sentAt: number
  /**
   * "lined-up": behind others for the same session; it shows among the queued messages. "waiting": for its files or for OpenCode,
   * and can still be taken back. "leaving": it may arrive at any moment. "shown": so it may, and the transcript has it.
   */
  state: 'lined-up' | 'waiting' | 'leaving' | 'shown'
  /** The message waits until the prompts before it have been taken back, or the session has moved. */
  followsUndo?: boolean
  /** To the agent, into its queue, or as the first question on the side. */
  road: 'agent' | 'queue' | 'side'
  /** The server that was to carry it out, where that was known. After a wait another server may have the address. */
  readonly serverId?: string
  /** Whom the message is for, and which composer it goes back to when it fails. */
  target: ComposerTarget
  content: ComposerContent
  /** Null: OpenCode had not told its models yet, or it is that of `choiceFolder`. */
  choice: SendChoice | null
  /** The folder whose choice the composer showed, for a message of a new session. */
  readonly choiceFolder?: string
  /** The draft that becomes a session before the message is sent. */
  draft: NewSessionDraft | null
  /** Once the user has gone on: what they wrote after it in the same draft, if anything. It waits for the session too, in its composer. */
  rest?: ComposerContent
  command: PromptCommand | null
  delivery?: 'steer'
  /** When the message was sent, as far as the window knew. The agent may be at work by the time it leaves. */
  wasAtRest?: boolean
  /** What the agent still asks is closed before it. */
  answersRequests: boolean
  /** The queued messages that are to go along: all, or one of them. */
  wantsQueued: { messageId?: string } | null
  /** The queued messages that go along: their queue has them no more. */
  taken: readonly QueuedMessage[]
  /** The ids under which the message was sent, once it was. */
  attempt?: SendAttempt
}

export type NewMessage = Omit<OutgoingMessage, 'id' | 'sentAt' | 'state' | 'taken' | 'attempt' | 'serverId' | 'choiceFolder'>

export type OutboxEntry = {
  /** The message as it is now. */
  readonly message: OutgoingMessage
  readonly ended: Promise<Outcome>
  /** The session that it is for exists, or it has ended. */
  readonly placed: Promise<void>
  /** The messages that were under way to the same session when this one was sent. */
  readonly before: readonly OutboxEntry[]
  /** The message has arrived or failed, or the user took it back. */
  readonly isOver: boolean
  change(change: Partial<OutgoingMessage>): void
  noteProgress(progress: SendProgress): void
  /** The message has arrived, or there is nothing left of it to send. */
  release(): void
  /** What was written goes back into its composer at once, queued messages into their queue. */
  giveBack(outcome: Outcome): Promise<void>
}

/** "withdrawn": the user took it back. "unconfirmed": it is back in its composer, but it may have arrived all the same. */
export type Outcome = 'arrived' | 'withdrawn' | 'refused' | 'unconfirmed'

export const useOutbox = create<{ messages: readonly OutgoingMessage[] }>()(() => ({ messages: [] }))

const entries = new Map<string, OutboxEntry>()

export const findOutboxEntry = (id: string) => entries.get(id)

const isFor = ({ target }: OutgoingMessage, { identity }: ContentPlace) => draftKey(target.identity) === draftKey(identity)

/** One message of a draft makes the session, the others follow it there. The user may have chosen another project in between. */
function isSameStart(one: NewSessionDraft | null, other: NewSessionDraft | null): boolean {
  if (!one || !other || one.draftId !== other.draftId) return false
  return one.target === other.target && one.selectedProjectId === other.selectedProjectId
}

/** The draft of the last first message that came back. Its session may have been made all the same, with only the answer lost. */
let failedStart: NewSessionDraft | null = null

/** Who sends such a message again asks for the same session, and not for a second one beside it. Nothing else gets into that. */
function takeFailedStart(draft: NewSessionDraft): string | undefined {
  const start = failedStart
  const isSamePlace = isSameStart(start, draft) && start?.directoryOverride === draft.directoryOverride
  // Its worktree went with the message, or is not the folder that the draft has named since.
  if (!start?.sessionId || !isSamePlace || draft.ownWorktree || start.pendingWorktreeRequestId) return undefined
  failedStart = null
  // Whoever saw it empty in the list may have deleted it.
  return isForgottenSession(start.sessionId) ? undefined : start.sessionId
}

/** The next new session of the project begins with what came back, unless half a message waits in another folder. */
function leadBackTo({ runtimeKey, directory }: DraftIdentity, { target, selectedProjectId: projectId }: NewSessionDraft): void {
  if (target === 'chat' || !projectId) return
  if (!isDraftWritten(draftIdentity(runtimeKey, readLastDraftFolder(projectId), null))) writeLastDraftFolder(projectId, directory)
}

export function putIntoOutbox(given: NewMessage): OutboxEntry {
  const id = createMessageId('send')
  const choiceFolder = given.draft?.isUnseen ? given.target.directory : useConfigStore.getState().activeDirectoryKey
  const draft = given.draft && { ...given.draft, sessionId: given.draft.sessionId ?? takeFailedStart(given.draft) ?? createSessionId() }
  return enter(
    { ...given, choiceFolder, id, sentAt: Date.now(), serverId: lastServerId(), draft, state: 'waiting', taken: [] },
    findBefore(given),
    lockNote(notePrefix + id),
  )
}

/** Nothing waits for a shell command, which may run for long, unless that makes the session. */
function findBefore({ draft, target }: Pick<OutgoingMessage, 'draft' | 'target'>): OutboxEntry[] {
  return [...entries.values()].filter(({ isOver, message }) => {
    if (isOver) return false
    if (draft) return isSameStart(message.draft, draft)
    return target.identity.sessionId !== null && isFor(message, target) && message.content.inputMode !== 'shell'
  })
}

function enter(first: OutgoingMessage, before: readonly OutboxEntry[], lock: Promise<(() => void) | null>): OutboxEntry {
  const { id } = first
  let message: OutgoingMessage = before.length > 0 ? { ...first, state: 'lined-up' } : first
  let isOver = false
  let tellEnd!: (outcome: Outcome) => void
  const ended = new Promise<Outcome>((resolve) => (tellEnd = resolve))
  let tellPlace!: () => void
  const placed = new Promise<void>((resolve) => (tellPlace = resolve))
  if (!first.draft) tellPlace()
  const settle = (outcome: Outcome) => {
    isOver = true
    tellPlace()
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
    if (!message.draft) tellPlace()
    if (!entries.has(id)) return
    useOutbox.setState(({ messages }) => ({ messages: messages.map((other) => (other.id === id ? message : other)) }))
    write(message)
  }
  const giveBackRest = () => {
    const { rest, target } = message
    if (!rest) return
    change({ rest: undefined })
    giveBackContent(target, rest)
  }
  const entry: OutboxEntry = {
    get message() {
      return message
    },
    get isOver() {
      return isOver
    },
    ended,
    placed,
    before,
    change,
    noteProgress({ sessionId, directory, attempt, isShown }) {
      const { draft } = message
      change({
        ...(draft &&
          directory !== null && {
            draft: null,
            ...readdress(message, toSessionTarget(message.target, directory, sessionId)),
          }),
        // The message of a command gets its id from OpenCode, and shows when that has made it.
        ...((attempt?.messageId || isShown) && { state: 'shown' }),
        ...(attempt && { attempt }),
      })
      if (!draft || directory === null) return
      giveBackRest()
      for (const { before: others, message: follower, change: changeFollower } of entries.values()) {
        if (!others.includes(entry)) continue
        changeFollower({ draft: null, ...readdress(follower, toSessionTarget(follower.target, directory, sessionId)) })
      }
    },
    release: () => leave('arrived'),
    async giveBack(outcome) {
      const { target: place, content, taken, attempt, draft, state } = message
      // What waited behind it has asked for none.
      if (draft && state !== 'lined-up') failedStart = draft
      if (!isPromptElsewhere(message)) {
        giveBackContent(place, content)
        if (draft) leadBackTo(place.identity, draft)
      }
      giveBackRest()
      settle(outcome)
      if (taken.length > 0 && place.queueTarget) {
        change({ content: noContent })
        const isCommandSent = outcome === 'unconfirmed' && attempt?.messageId === undefined
        await returnToQueue(place.queueTarget, taken, isCommandSent ? { isCommandSent } : { sentAs: attempt?.messageId })
      }
      leave(outcome)
    },
  }
  entries.set(id, entry)
  useOutbox.setState(({ messages }) => ({ messages: [...messages, message] }))
  write(message)
  return entry
}

/** The run that the session of this message is to be an attempt of. */
export function runKeyOf({ draft }: OutgoingMessage): string | undefined {
  const group = draft?.metadata?.multirun?.group
  return group?.kind === 'id' ? group.id : undefined
}

/** Other attempts have the same prompt: whoever loses one of them doesn't want to send it again. */
export function isPromptElsewhere(message: OutgoingMessage): boolean {
  const run = message.draft?.metadata?.multirun
  const key = runKeyOf(message)
  if (!run || key === undefined) return false
  // What makes one result of others is written by the program.
  if (run.role === 'fusion') return true
  const isWaiting = [...entries.values()].some(({ isOver, message: other }) => {
    return !isOver && other.id !== message.id && runKeyOf(other) === key && other.draft?.metadata?.multirun?.runGroup === run.runGroup
  })
  const begun = getMultiRunIndex().groups.get(key)?.lanes ?? []
  return isWaiting || begun.some(({ membership }) => membership.runGroup === run.runGroup)
}

/** The comments in a message stay with the files that they are about. */
export function readdress(
  { target: former, content, rest }: OutgoingMessage,
  target: ComposerTarget,
): Pick<OutgoingMessage, 'target' | 'content' | 'rest'> {
  const follow = (part: ComposerContent) => {
    return { ...part, drafts: followFolder(part.drafts, former.contextTarget.directory, target.contextTarget.directory) }
  }
  return { target, content: follow(content), ...(rest && { rest: follow(rest) }) }
}

/** The composer of a session that was made for the message. */
export function toSessionTarget(target: ComposerTarget, directory: string, sessionId: string): ComposerTarget {
  const { runtimeKey } = target
  const place = sessionContentPlace({ runtimeKey, directory, sessionId })
  return { ...target, ...place, sessionId, draftId: null, queueTarget: queueTarget(runtimeKey, directory, sessionId) }
}

/** A composer has got another address, with its new worktree for instance: what fails now comes back there. */
export function redirectOutbox(from: ComposerTarget, { identity, contextTarget }: ContentPlace): void {
  for (const { message, change } of entries.values()) {
    // Other new sessions of the same folder go their own way.
    const isOfOther = message.draft !== null && message.draft.draftId !== from.draftId
    if (isFor(message, from) && !isOfOther) change(readdress(message, { ...message.target, identity, contextTarget }))
  }
}

/** The user leaves a draft whose session is being made. The next draft must not begin with what belongs there. */
export function leaveStartingDraft(target: ComposerTarget): void {
  const entry = [...entries.values()].find(({ message: { draft } }) => draft !== null && draft.draftId === target.draftId)
  if (entry && !entry.message.rest) entry.change({ rest: takeContent(target) })
}

/** The permission mode was changed while the session is being made: it begins with that one. */
export function changeStartingMode(draftId: number, permissionMode: PermissionMode): void {
  for (const {
    message: { draft },
    change,
  } of entries.values()) {
    if (draft?.draftId === draftId) change({ draft: { ...draft, permissionMode } })
  }
}

/** What the user has chosen for the session by now, since its first message was sent. */
export function readStartingMode({ sessionId, permissionMode }: NewSessionDraft): PermissionMode | undefined {
  const isFirst = ({ draft }: OutgoingMessage) => draft !== null && draft.sessionId === sessionId
  return useOutbox.getState().messages.find(isFirst)?.draft?.permissionMode ?? permissionMode
}

/** The user would rather not send it after all. */
export function takeBackMessage(id: string): void {
  const entry = entries.get(id)
  if (!entry) return
  void entry.giveBack('withdrawn')
  focusInputOf(entry.message.target.identity)
  say(translateNow('chat.outbox.takenBack'))
}

registerStartingDrafts(() => useOutbox.getState().messages.flatMap(({ draft }) => draft ?? []))

/** A message is on its way that makes the session of this composer. */
export function isSessionStarting(target: ComposerTarget): boolean {
  return useOutbox.getState().messages.some((message) => {
    return message.road === 'side' ? isFor(message, target) : message.draft !== null && message.draft.draftId === target.draftId
  })
}

/** The last message of those that wait for the session of the draft; undefined while none is on its way. */
export function useStartingMessage(draftId: number | null): OutgoingMessage | undefined {
  return useOutbox(({ messages }) => messages.findLast(({ draft }) => draft !== null && draft.draftId === draftId))
}

// ---- after a reload or a crash

/** Each page counts its drafts anew. Where the window shows another one by now, the session is made out of sight. */
function findSameDraft({ target, directoryOverride, isUnseen }: NewSessionDraft): number {
  const { newSessionDraft: shown } = useSessionUiStore.getState()
  return !isUnseen && shown.open && shown.target === target && shown.directoryOverride === directoryOverride
    ? shown.draftId
    : createDraftId()
}

/** In milliseconds: a user who comes back later than this doesn't expect the agent to begin by itself. */
const longestAbsence = 10 * 60_000

/** `canGoOn`: it is all there, was sent just now, and no other window can do the same. */
export type LeftMessage = { entry: OutboxEntry; canGoOn: boolean }

const inTurn = oneAtATime()

/** Opens again what pages have left that went away. All that one call finds goes on together, each message behind those before it. */
export function openLeftMessages(): Promise<LeftMessage[]> {
  return inTurn(async () => {
    // Pages that are opened together would share them out, and none could keep their order.
    const unlock = await lockNote('morvalen.look-for-unsent')
    try {
      return await openFoundMessages()
    } finally {
      unlock?.()
    }
  })
}

async function openFoundMessages(): Promise<LeftMessage[]> {
  const opened: LeftMessage[] = []
  for (const key of await findLeftNotes(notePrefix)) {
    const id = key.slice(notePrefix.length)
    if (entries.has(id)) continue
    const unlock = await lockLeftNote(key)
    if (unlock === undefined) continue
    const note = await readNote(key).catch(() => null)
    if (note && note.message.target.runtimeKey === getRuntimeKey() && !entries.has(id)) {
      const { message, isWhole } = note
      const draft = message.draft && { ...message.draft, draftId: message.rest ? createDraftId() : findSameDraft(message.draft) }
      const target = draft ? { ...message.target, draftId: draft.draftId } : message.target
      const left = { ...message, id, draft, target, state: message.attempt ? ('leaving' as const) : message.state }
      const entry = enter(left, draft ? [] : findBefore(left), Promise.resolve(unlock))
      const isRecent = Date.now() - message.sentAt < longestAbsence
      opened.push({ entry, canGoOn: unlock !== null && isWhole && isRecent })
      continue
    }
    if (!note) removeText(key)
    unlock?.()
  }
  return opened
}
