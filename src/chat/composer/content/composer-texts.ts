import { useSyncExternalStore } from 'react'
import { changeRecords, deleteRecords, readRecords } from '../../../runtime/draft-database'
import { areWindowsKnown } from '../../../runtime/living-pages'
import { registerPageHideFlush } from '../../../runtime/storage'
import {
  changedDrafts,
  type DraftIdentity,
  draftKey,
  holdDraft,
  isHeldElsewhere,
  readDraft,
  subscribeDraftClears,
  writeDraft,
} from '../../../sessions/drafts/composer-drafts'
import { findMainChat } from '../../../sessions/drafts/content-place'
import { useUIStore } from '../../../shell/ui-store'
import { holdReloads } from '../../../ui/typed-text'
import type { GoalWish, InputMode } from '../../sending/send-types'
import { readText, removeText, writeText } from '../../../runtime/browser-storage'
import { type HiddenParts, keepHiddenParts, shiftHiddenParts } from './hidden-parts'

// The text of every composer that this window has shown. It lives here and not in a view, so that a send that fails can give
// it back wherever the user is by then, and so that a key press draws nothing but the editor.

export type ComposerText = {
  text: string
  /** The paths in the text that the user picked as mentions. */
  mentions: ReadonlySet<string>
  inputMode: InputMode
  /** Set while an earlier prompt is shown: its place in the history, its words, and what was being written before, with the ids of its quotes. */
  recall: { index: number; shown: string; setAside: string; quotes: readonly string[]; goal?: GoalWish } | null
  /** Of the user's own text, also while an earlier prompt is shown. */
  hidden: readonly HiddenParts[]
  /** The queued messages that were to follow what is being edited here. */
  precedes?: readonly string[]
  /** The goal that the session is to work towards from this message on. */
  goal?: GoalWish
}

type Slot = {
  identity: DraftIdentity
  value: ComposerText
  /** The stored text as this window last read or wrote it. */
  stored: string
  isChanged: boolean
  changedAt: number
  /** Another window writes a text of its own here: neither takes over the other's, and this one is kept for the tab alone. */
  isApart: boolean
  /** As the browser has them. */
  keptHidden: readonly HiddenParts[]
  /** What another window has emptied. */
  emptied: { value: ComposerText; at: number } | null
}

const emptyComposerText: ComposerText = { text: '', mentions: new Set(), inputMode: 'normal', recall: null, hidden: [], goal: undefined }

/** A crash costs the typing of so many milliseconds. */
const saveDelay = 250
/** Writing megabytes takes its time, and must not come between the keys. */
const longTextSaveDelay = 1_500
/** Local storage gets this much of a text; all of a longer one goes into the database. */
const longestStoredText = 100_000
/** Stands before a stored shell command. Nobody types it: a prompt such as "![logo](…)" must never come back as a command. */
const shellMark = '\0'
/**
 * In milliseconds: what another window writes within this time after a change here may cross with it, and takes no place of it. Whoever
 * goes over to that window and writes on there takes longer.
 */
const crossingTime = 400
/** In milliseconds: for this long after another window has emptied a composer it may turn out that it deleted the session. */
const emptyingMemory = 10_000
/** In milliseconds: for this long after a change here another window may still write all drafts down without having heard of it. */
const hearingTime = 10_000

const slots = new Map<string, Slot>()
const listeners = new Set<() => void>()
let saveTimer: ReturnType<typeof setTimeout> | undefined

const isKeeping = () => useUIStore.getState().persistDraftMessages
holdReloads(() => !isKeeping() && [...slots.values()].some(({ value }) => writtenText(value).trim() !== ''))

const ownTextKey = (identity: DraftIdentity) => `morvalen.tabDraft.${draftKey(identity)}`
const hiddenOwner = (identity: DraftIdentity) => `hidden:${draftKey(identity)}`
const longTextOwner = (identity: DraftIdentity) => `text:${draftKey(identity)}`

function slotOf(identity: DraftIdentity): Slot {
  const key = draftKey(identity)
  let slot = slots.get(key)
  if (!slot) {
    slot = { identity, value: emptyComposerText, stored: '', isChanged: false, changedAt: 0, isApart: false, keptHidden: [], emptied: null }
    slots.set(key, slot)
    const own = readText(ownTextKey(identity), 'sessionStorage')
    if (own) Object.assign(slot, { value: toValue(own, new Set()), stored: readDraft(identity).text, isApart: true })
    else adoptStored(slot)
    // A goal may wait for its words.
    if (!own && !slot.stored && isKeeping()) slot.value = { ...slot.value, goal: readDraft(identity).goal }
    if (slot.value.text) void loadHiddenParts(slot)
  }
  return slot
}

type KeptHidden = { id: string; text: string; hidden: readonly HiddenParts[] }

/** They belong to the text as an earlier page has left it. */
async function loadHiddenParts(slot: Slot): Promise<void> {
  const [kept] = await readRecords<KeptHidden>(hiddenOwner(slot.identity))
  if (!kept || slot.value.hidden.length > 0 || writtenText(slot.value) !== kept.text) return
  slot.keptHidden = kept.hidden
  slot.value = { ...slot.value, hidden: kept.hidden }
}

function saveHiddenParts(slot: Slot, text: string): void {
  const { identity, value, keptHidden } = slot
  const hidden = text ? value.hidden : []
  if (hidden === keptHidden || hidden.length + keptHidden.length === 0) return
  slot.keptHidden = hidden
  if (hidden.length === 0) void deleteRecords(hiddenOwner(identity))
  else void changeRecords(hiddenOwner(identity), [{ id: 'parts', text, hidden } satisfies KeptHidden as { id: string }])
}

function notify(): void {
  for (const listener of listeners) listener()
}

export function subscribeComposerTexts(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function getComposerText(identity: DraftIdentity): ComposerText {
  return slotOf(identity).value
}

export function useComposerText<Value>(identity: DraftIdentity, select: (value: ComposerText) => Value): Value {
  return useSyncExternalStore(subscribeComposerTexts, () => select(getComposerText(identity)))
}

export function changeComposerText(identity: DraftIdentity, change: Partial<ComposerText>): void {
  const slot = slotOf(identity)
  const { text, recall, hidden } = slot.value
  const value = { ...slot.value, ...(change.recall === null && { goal: writtenGoal(slot.value) }), ...change }
  if (!change.hidden && !recall && !value.recall) value.hidden = keepHiddenParts(hidden, text, value.text)
  slot.value = value.text ? value : { ...value, precedes: undefined }
  slot.isChanged = true
  slot.changedAt = Date.now()
  // Only a long text waits for a pause: whoever types a usual one without any is saved, too.
  if (slot.value.text.length < longestStoredText) saveTimer ??= setTimeout(saveComposerTexts, saveDelay)
  else {
    clearTimeout(saveTimer)
    saveTimer = setTimeout(saveComposerTexts, longTextSaveDelay)
  }
  notify()
}

export function confirmMention(identity: DraftIdentity, path: string): void {
  changeComposerText(identity, { mentions: new Set(getComposerText(identity).mentions).add(path) })
}

/** Adds the second text as a paragraph of its own, unless it stands there already. */
export function joinTexts(first: string, second: string): string {
  if (!first.trim() || first === second) return second
  return second.trim() ? `${first.replace(/\n+$/, '')}\n\n${second}` : first
}

/** All that the user wrote: an earlier prompt that is only being looked at isn't. */
export function writtenText({ text, recall }: ComposerText): string {
  if (!recall) return text
  return text === recall.shown ? recall.setAside : joinTexts(recall.setAside, text)
}

/** One that was wished for with a half-written message waits with its words. */
export const writtenGoal = ({ goal, recall }: ComposerText) => recall?.goal ?? goal

/** Adds a text behind what the composer holds, or held when the user asked for it: what they have typed since goes on with that text. */
export function restoreComposerText(
  identity: DraftIdentity,
  text: string,
  mentions: Iterable<string> = [],
  inputMode: InputMode = 'normal',
  hidden: readonly HiddenParts[] = [],
  heldWhenAsked?: string,
): void {
  if (!text && hidden.length === 0) return
  const held = getComposerText(identity)
  const written = writtenText(held)
  const hasGoneOn = heldWhenAsked !== undefined && written.startsWith(heldWhenAsked)
  const typed = hasGoneOn ? written.slice(heldWhenAsked.length) : ''
  const joined = joinTexts(hasGoneOn ? heldWhenAsked : written, text)
  const isThere = written === text && hidden.length > 0
  changeComposerText(identity, {
    text: joined + (/^[\p{L}\p{N}]/u.test(typed) ? ' ' : '') + typed,
    hidden: [...(isThere ? [] : held.hidden), ...shiftHiddenParts(hidden, joined.length - text.length)],
    mentions: new Set([...held.mentions, ...mentions]),
    // Words that were meant for the agent never become a part of a shell command.
    inputMode: !written.trim() || held.inputMode === inputMode ? inputMode : 'normal',
    recall: null,
  })
  saveComposerTexts()
}

export function moveComposerText(from: DraftIdentity, to: DraftIdentity): void {
  const moved = getComposerText(from)
  const goal = writtenGoal(moved)
  if (slotOf(from) === slotOf(to) || !(writtenText(moved) || goal || moved.hidden.length > 0)) return
  changeComposerText(from, emptyComposerText)
  restoreComposerText(to, writtenText(moved), moved.mentions, moved.inputMode, moved.hidden)
  if (goal) changeComposerText(to, { goal })
}

/** Whether this window writes the text that all of them keep there. An empty new session takes no part in another's. */
export function isSharedText(identity: DraftIdentity, isBeginning = true): boolean {
  saveComposerTexts()
  const { value, isApart } = slotOf(identity)
  if (identity.sessionId !== null || writtenText(value)) return !isApart && (isBeginning || isKeeping())
  return isBeginning && !readDraft(identity).text
}

/** Another window is writing that. */
export const isOthersText = (identity: DraftIdentity) => !slotOf(identity).isApart && isHeldElsewhere(identity)

/**
 * For a new session that comes on screen. What another window is writing there stays in that one; what a closed one has left goes on here.
 * Answers whether the text has changed by it.
 */
export function beginText(identity: DraftIdentity): boolean {
  saveComposerTexts()
  const slot = slotOf(identity)
  endApartness(slot)
  if (slot.isApart) return false
  const before = slot.value
  if (isHeldElsewhere(identity)) Object.assign(slot, { value: emptyComposerText, stored: '' })
  else {
    if (areWindowsKnown) adoptStored(slot)
    holdDraft(identity)
  }
  if (slot.value.text === before.text) return false
  notify()
  return true
}

/** What was being written there, also when another window has just emptied it. */
export function readWrittenText(identity: DraftIdentity): ComposerText {
  const { value, emptied } = slotOf(identity)
  return !writtenText(value) && emptied && Date.now() - emptied.at < emptyingMemory ? emptied.value : value
}

// ---- the browser's storage

export function saveComposerTexts(): void {
  clearTimeout(saveTimer)
  saveTimer = undefined
  for (const slot of slots.values()) if (slot.isChanged) save(slot)
}

function save(slot: Slot): void {
  const { identity, value } = slot
  slot.isChanged = false
  const written = isKeeping() ? writtenText(value) : ''
  saveHiddenParts(slot, written)
  const text = written && value.inputMode === 'shell' ? shellMark + written : written
  if (keepApart(slot, text)) return
  if (text.length >= longestStoredText) void changeRecords(longTextOwner(identity), [{ id: 'text', text } as { id: string }])
  else if (slot.stored.length === longestStoredText) void deleteRecords(longTextOwner(identity))
  slot.stored = text.slice(0, longestStoredText)
  writeDraft(
    identity,
    slot.stored,
    [...value.mentions].filter((name) => text.includes(`@${name}`)),
    isKeeping() ? writtenGoal(value) : undefined,
  )
}

const partings = new Set<(identity: DraftIdentity) => void>()

/** Called when the text of this window turns out to be another than the one that is shared, or is shared from now on. */
export function subscribePartings(listener: (identity: DraftIdentity) => void): void {
  partings.add(listener)
}

/** Answers whether the shared text stays as it is: it is another window's, or one that was kept apart from it has been emptied. */
function keepApart(slot: Slot, text: string): boolean {
  const { text: shared } = readDraft(slot.identity)
  const isOthers = shared !== '' && shared !== slot.stored && shared !== text.slice(0, longestStoredText)
  const wasApart = slot.isApart
  slot.isApart = text !== '' && (isOthers || (wasApart && shared !== ''))
  if (!wasApart && !isOthers) return false
  // An emptied field doesn't show the other window's text: what is typed next is kept apart again.
  slot.stored = text && shared
  if (slot.isApart) writeText(ownTextKey(slot.identity), text, 'sessionStorage')
  else removeText(ownTextKey(slot.identity), 'sessionStorage')
  if (text && slot.isApart !== wasApart) for (const listener of partings) listener(slot.identity)
  return slot.isApart || text === ''
}

/** Where the other window's text has gone, the one that was kept apart takes its place: there all windows find it when this one has closed. */
function endApartness(slot: Slot): void {
  if (!slot.isApart || readDraft(slot.identity).text) return
  // Another window may do the same at this moment.
  slot.changedAt = Date.now()
  save(slot)
}

function toValue(text: string, mentions: ReadonlySet<string>): ComposerText {
  const isShell = text.startsWith(shellMark)
  return { ...emptyComposerText, text: isShell ? text.slice(1) : text, mentions, inputMode: isShell ? 'shell' : 'normal' }
}

/**
 * A new session that was written in this window, and is on screen in it: it stays, whatever another window makes of it. Where windows know
 * of each other, only one that has fetched the text changes it.
 */
function isBegunHere({ identity, changedAt }: Slot): boolean {
  const isShown = () => draftKey(findMainChat().identity) === draftKey(identity)
  return !areWindowsKnown && changedAt > 0 && identity.sessionId === null && isShown()
}

/** Takes over what an earlier page or another window stored, unless this window has something newer. */
function adoptStored(slot: Slot): void {
  const { identity } = slot
  if (slot.isChanged) return
  if (slot.isApart) return endApartness(slot)
  if (!isKeeping()) return writeDraft(identity, '', [])
  const { text: stored, confirmedMentions: mentions, goal } = readDraft(identity)
  if (stored === slot.stored) return
  if (stored && slot.value.text && (Date.now() - slot.changedAt < crossingTime || isBegunHere(slot))) {
    slot.isChanged = true
    saveTimer ??= setTimeout(saveComposerTexts, saveDelay)
    return
  }
  const show = (text: string) => {
    const { text: before, hidden } = slot.value
    slot.value = { ...toValue(text, mentions), goal, hidden: keepHiddenParts(hidden, before, text) }
  }
  if (!stored) slot.emptied = { value: slot.value, at: Date.now() }
  slot.stored = stored
  show(stored)
  if (stored.length !== longestStoredText) return
  const beginning = slot.value
  void readRecords<{ text: string }>(longTextOwner(identity)).then(([whole]) => {
    if (slot.value !== beginning || !whole?.text.startsWith(stored)) return
    show(whole.text)
    notify()
  })
}

/** Shows what another window has put there, also in place of nothing. */
export function adoptComposerText(identity: DraftIdentity): void {
  adoptStored(slotOf(identity))
  notify()
}

registerPageHideFlush(saveComposerTexts)

// Two windows on one chat show one draft: what is sent from one of them is gone from the other.
// But two new sessions that are begun side by side are two.
globalThis.window?.addEventListener('storage', (event) => {
  const changed = changedDrafts(event)
  for (const [key, slot] of slots) {
    const isRecent = event.key !== null && Date.now() - slot.changedAt < hearingTime
    if (isRecent && !changed.includes(key)) continue
    // A window changes one draft at a time: with it, this one was written over with what stood there before.
    if (isRecent && changed.length > 1) writeAgain(slot)
    else if (slot.identity.sessionId !== null || slot.value.text) adoptStored(slot)
  }
  notify()
})

function writeAgain(slot: Slot): void {
  if (slot.isApart) return
  slot.stored = readDraft(slot.identity).text
  slot.isChanged = true
  saveTimer ??= setTimeout(saveComposerTexts, saveDelay)
}

subscribeDraftClears((identity) => {
  changeComposerText(identity, emptyComposerText)
  saveComposerTexts()
  slots.delete(draftKey(identity))
})
