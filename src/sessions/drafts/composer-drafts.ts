import { z } from 'zod'
import { normalizePath } from '../../lib/paths'
import { recordPersistedBytes } from '../../lib/sync-counters'
import { ownDeletions, registerSessionForgetting } from '../../sync/forget-session'
import { readText, removeText, writeText } from '../../runtime/browser-storage'
import { lastingKey } from '../../runtime/lasting-texts'
import { isPageThere, pageKey } from '../../runtime/living-pages'

// Text that was typed into a composer and not sent: it outlives the page. All windows share one record.

/** Names a composer: that of a session, or of a folder's next session. */
export type DraftIdentity = { runtimeKey: string; directory: string; sessionId: string | null }

/** What the session is to work towards from this message on. */
const storedGoal = z.object({
  tokenBudget: z.number().nullable(),
  objective: z.string().optional(),
  plan: z.object({ projectId: z.string(), planId: z.string() }).optional(),
})
type DraftGoal = z.output<typeof storedGoal>

/** `confirmedMentions`: the names in the text that the user confirmed as mentions. `page`: the one that had it on screen last. */
export type ComposerDraft = { text: string; confirmedMentions: string[]; goal?: DraftGoal; touchedAt: number; page?: string }

export type DraftsRecord = { version: 2; drafts: Record<string, ComposerDraft> }

const storageKey = lastingKey('morvalen.chatDrafts.v2')
const keptDrafts = 50

export function draftIdentity(runtimeKey: string, directory: string | null | undefined, sessionId: string | null): DraftIdentity | null {
  const folder = normalizePath(directory)
  return runtimeKey && folder ? { runtimeKey, directory: folder, sessionId } : null
}

/** A key press asks for the same one a dozen times. */
const draftKeys = new WeakMap<DraftIdentity, string>()

/** Two identities name the same composer when their keys are equal. */
export function draftKey(identity: DraftIdentity): string {
  const { runtimeKey, directory, sessionId } = identity
  const key = draftKeys.get(identity) ?? JSON.stringify([runtimeKey, directory, sessionId])
  draftKeys.set(identity, key)
  return key
}

export function identityOfDraftKey(key: string): DraftIdentity {
  const [runtimeKey, directory, sessionId] = JSON.parse(key) as [string, string, string | null]
  return { runtimeKey, directory, sessionId }
}

// ---- the record

const storedRecord = z.object({ version: z.literal(2), drafts: z.record(z.string(), z.unknown()) })
const storedDraft = z.object({
  text: z.string(),
  confirmedMentions: z.array(z.unknown()),
  goal: storedGoal.optional().catch(undefined),
  touchedAt: z.number(),
  page: z.string().optional(),
})

/** The text last read or written, and what it says. Another window's writing shows by another text. */
let cache: { text: string | null; record: DraftsRecord } = { text: null, record: emptyRecord() }
/** The browser refused the last write: until it takes one, what this window knows counts. */
let isUnsaved = false

function emptyRecord(): DraftsRecord {
  return { version: 2, drafts: {} }
}

export function loadPersistedDrafts(): DraftsRecord {
  const text = isUnsaved ? cache.text : readText(storageKey)
  if (text !== cache.text) cache = { text, record: parseRecord(text) }
  return cache.record
}

function parseRecord(text: string | null): DraftsRecord {
  if (text === null) return emptyRecord()
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    removeText(storageKey)
    return emptyRecord()
  }
  const stored = storedRecord.safeParse(value)
  if (!stored.success) return emptyRecord()
  const drafts = Object.entries(stored.data.drafts).flatMap(([key, entry]) => {
    const draft = storedDraft.safeParse(entry)
    if (!draft.success) return []
    const confirmedMentions = draft.data.confirmedMentions.filter((name) => typeof name === 'string')
    return [[key, { ...draft.data, confirmedMentions }] as const]
  })
  return { version: 2, drafts: Object.fromEntries(drafts) }
}

/** The keys of the drafts whose text another window's writing has changed. */
export function changedDrafts({ key, oldValue, newValue }: Partial<StorageEvent>): string[] {
  if (key !== storageKey) return []
  const [before, after] = [parseRecord(oldValue ?? null).drafts, parseRecord(newValue ?? null).drafts]
  return Object.keys({ ...before, ...after }).filter((name) => before[name]?.text !== after[name]?.text)
}

// ---- one draft

export function readDraft(identity: DraftIdentity | null): { text: string; confirmedMentions: Set<string>; goal?: DraftGoal } {
  const draft = identity ? loadPersistedDrafts().drafts[draftKey(identity)] : undefined
  return { text: draft?.text ?? '', confirmedMentions: new Set(draft?.confirmedMentions), goal: draft?.goal }
}

/** Empty text without mentions and a goal deletes the draft. */
export function writeDraft(identity: DraftIdentity | null, text: string, mentions: Iterable<string>, goal?: DraftGoal): void {
  if (!identity) return
  const key = draftKey(identity)
  const { [key]: held, ...others } = loadPersistedDrafts().drafts
  const confirmedMentions = [...new Set(mentions)]
  const isEmpty = !text && confirmedMentions.length === 0 && !goal
  if (isEmpty && !held) return
  const drafts = isEmpty ? others : { ...others, [key]: { text, confirmedMentions, goal, touchedAt: Date.now(), page: pageKey } }
  const newest = Object.entries(drafts)
    .sort(([, one], [, other]) => other.touchedAt - one.touchedAt)
    .slice(0, keptDrafts)
  save({ version: 2, drafts: Object.fromEntries(newest) })
}

/** Another window that is still open had it on screen last. */
export function isHeldElsewhere(identity: DraftIdentity): boolean {
  const page = loadPersistedDrafts().drafts[draftKey(identity)]?.page
  return page !== undefined && page !== pageKey && isPageThere(page)
}

/** From now on it is this window's. */
export function holdDraft(identity: DraftIdentity): void {
  const { text, confirmedMentions, goal } = readDraft(identity)
  writeDraft(identity, text, confirmedMentions, goal)
}

function save(record: DraftsRecord): void {
  const text = JSON.stringify(record)
  cache = { text, record }
  recordPersistedBytes(text)
  isUnsaved = !writeText(storageKey, text)
}

// ---- clearing

const clearListeners = new Set<(identity: DraftIdentity) => void>()

/** `notify`: an open composer empties, too. */
export function clearDraft(identity: DraftIdentity | null, notify = false): void {
  if (!identity) return
  writeDraft(identity, '', [])
  if (notify) for (const listener of clearListeners) listener(identity)
}

export function subscribeDraftClears(listener: (identity: DraftIdentity) => void): () => void {
  clearListeners.add(listener)
  return () => void clearListeners.delete(listener)
}

let rescueDraft: ((identity: DraftIdentity) => void) | null = null

/** Takes what is being written for a session to safety before a deletion elsewhere clears it: entered by the composer. */
export function registerDraftRescue(rescue: (identity: DraftIdentity) => void): void {
  rescueDraft = rescue
}

let isWritten: (identity: DraftIdentity, isHere: boolean) => boolean = () => false

/** Tells whether something waits there to be sent, files and comments included: entered by the composer, too. */
export function registerDraftCheck(check: typeof isWritten): void {
  isWritten = check
}

/** `isHere`: what another window is writing doesn't count. */
export function isDraftWritten(identity: DraftIdentity | null, isHere = false): boolean {
  return identity !== null && isWritten(identity, isHere)
}

registerSessionForgetting('composer-draft', ({ runtimeKey, directory, sessionId }) => {
  const identity = draftIdentity(runtimeKey, directory, sessionId)
  if (identity && !ownDeletions.has(sessionId)) rescueDraft?.(identity)
  clearDraft(identity, true)
})
