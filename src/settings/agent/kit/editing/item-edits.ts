import { create } from 'zustand'
import { ChangedElsewhere } from '../../../../config/catalogues/edited-texts'
import { forgetForm, keepForm, readLeftForm } from '../../../../kit/left-forms'
import { isRecord } from '../../../../lib/is-record'
import { getRuntimeKey } from '../../../../runtime/endpoint'
import { explainFailure } from '../../../../sessions/describe-failure'
import { followStream } from '../../../../sync/events/event-followers'
import { isSameContent, withoutKeys } from '../../../../sync/same-content'
import { toast } from '../../../../ui/toast'
import { holdReloads } from '../../../../ui/typed-text'

// What the user typed into the pages of stored items and what isn't saved yet. It lies outside the pages and outlives them: a text
// whose saving failed is there again when its page is opened the next time. Pages use it through `use-item-edits.ts`.

type Edit = {
  value: unknown
  /** What was stored when the user began. Something else by now: somebody else has changed it. */
  seen: unknown
  /** What was saved since. The page goes on showing `value` until it hears of that, so that no text changes under the caret. */
  sent?: unknown
}

export type ItemEdits = {
  fields: Readonly<Record<string, Edit>>
  isSaving: boolean
  /** "changed": somebody else has changed one of these fields, so nothing was saved. */
  failure: { kind: 'changed' } | { kind: 'refused'; reason: string } | null
}

type Values = Readonly<Record<string, unknown>>

/** What a page last told about its item. */
export type EditedItem = {
  stored: Values
  /** Gets what the user changed, and how that was before. Rejects with a text for the user. */
  save(changes: Values, before: Values): Promise<unknown>
  /** Fields that `save` itself brings together with what others have changed in them. */
  merges?: readonly string[]
  /** Fields whose text outlives a crash, too. None of them holds a secret. */
  lasting?: readonly string[]
  /** False: only a button saves it. */
  savesItself: boolean
  /** For a save that ends after the page has gone, which can't show it any more. `texts`: what was typed. Its notice is `noticeOf(key)`. */
  tellFailure(failure: NonNullable<ItemEdits['failure']>, texts: readonly string[]): void
}

export const noEdits: ItemEdits = { fields: {}, isSaving: false, failure: null }

export const useItemEditsStore = create<Record<string, ItemEdits>>()(() => ({}))

const items = new Map<string, EditedItem>()
/** The items whose page is open. */
const open = new Set<string>()
const running = new Map<string, Promise<void>>()
/** The items that were asked to save while they were being saved. */
const waiting = new Set<string>()
/** The items whose failure was told since their page closed: once is enough, however often they are tried again. */
const told = new Set<string>()

/** `parts`: what kind of item it is, its folder, its name. */
export function itemEditsKey(parts: readonly (string | null)[]): string {
  return JSON.stringify([getRuntimeKey(), ...parts])
}

/** The notice of what is unsaved without a page. It goes once that is saved or the page is open again. */
export const noticeOf = (key: string) => `unsaved-${key}`

const isOfThisServer = (key: string) => (JSON.parse(key) as unknown[])[0] === getRuntimeKey()
const editsOf = (key: string): ItemEdits => useItemEditsStore.getState()[key] ?? noEdits

function change(key: string, next: Partial<ItemEdits>): void {
  const edits = { ...editsOf(key), ...next }
  const isEmpty = Object.keys(edits.fields).length === 0 && !edits.isSaving && !edits.failure
  useItemEditsStore.setState((all) => (isEmpty ? withoutKeys(all, [key]) : { ...all, [key]: edits }), true)
  keepForCrash(key, edits)
}

function keepForCrash(key: string, { fields }: ItemEdits): void {
  const { lasting } = items.get(key) ?? {}
  if (!lasting) return
  const unsaved = lasting.flatMap((name): [string, Edit][] => {
    const edit = fields[name]
    return edit && isUnsaved(edit) ? [[name, { value: edit.value, seen: baselineOf(edit) }]] : []
  })
  keepForm(key, unsaved.length > 0 ? Object.fromEntries(unsaved) : null)
}

/** What a crash has left of the item, unless it had been saved by then. */
async function putBackLeft(key: string): Promise<void> {
  const left = await readLeftForm(key)
  const item = items.get(key)
  if (!left || !item || !open.has(key)) return
  const { fields } = editsOf(key)
  const found = (item.lasting ?? []).flatMap((name): [string, Edit][] => {
    const edit = left[name]
    if (!isRecord(edit) || name in fields || isSameValue(edit.value, item.stored[name])) return []
    return [[name, { value: edit.value, seen: edit.seen }]]
  })
  if (found.length > 0) change(key, { fields: { ...fields, ...Object.fromEntries(found) } })
  else forgetForm(key)
}

/** Servers trim texts: that is no other value. */
function isSameValue(one: unknown, other: unknown): boolean {
  if (typeof one === 'string' && typeof other === 'string') return one.trim() === other.trim()
  return isSameContent(one, other)
}

const baselineOf = (edit: Edit) => ('sent' in edit ? edit.sent : edit.seen)
const isUnsaved = (edit: Edit) => !isSameValue(edit.value, baselineOf(edit))

export function hasUnsavedFields({ fields }: ItemEdits): boolean {
  return Object.values(fields).some(isUnsaved)
}

/** Every page tells what is stored, whenever that changes. What nobody is editing follows. */
export function setEditedItem(key: string, item: EditedItem): void {
  const isOpening = !open.has(key)
  items.set(key, item)
  open.add(key)
  if (isOpening) takeBackNotice(key)
  followStored(key)
  if (isOpening && item.lasting) void putBackLeft(key)
}

function followStored(key: string): void {
  const { fields } = editsOf(key)
  const values = items.get(key)?.stored ?? {}
  const followed = Object.entries(fields).flatMap(([name, edit]): [string, Edit][] => {
    const stored = values[name]
    if ('sent' in edit && isSameValue(stored, edit.sent)) return [[name, isSameValue(edit.seen, stored) ? edit : { ...edit, seen: stored }]]
    return isUnsaved(edit) || isSameValue(stored, edit.seen) ? [[name, edit]] : []
  })
  if (followed.length < Object.keys(fields).length || followed.some(([name, edit]) => fields[name] !== edit)) {
    change(key, { fields: Object.fromEntries(followed) })
  }
}

export function editField(key: string, name: string, value: unknown): void {
  const { fields } = editsOf(key)
  const edit: Edit = { ...(fields[name] ?? { seen: items.get(key)?.stored[name] }), value }
  const isAsBefore = !('sent' in edit) && isSameContent(value, edit.seen) && !running.has(key)
  change(key, { fields: isAsBefore ? withoutKeys(fields, [name]) : { ...fields, [name]: edit } })
}

/** Saves what differs. One save at a time: who asks meanwhile gets one more after it. Answers whether all is saved then. */
export async function saveItem(key: string): Promise<boolean> {
  waiting.add(key)
  if (!running.has(key))
    running.set(
      key,
      saveWhileAsked(key).finally(() => running.delete(key)),
    )
  await running.get(key)
  return !hasUnsavedFields(editsOf(key))
}

async function saveWhileAsked(key: string): Promise<void> {
  while (waiting.delete(key)) await saveOnce(key)
  if (open.has(key)) return
  const edits = editsOf(key)
  const typed = Object.values(edits.fields).flatMap((edit) => (isUnsaved(edit) && typeof edit.value === 'string' ? [edit.value] : []))
  if (!edits.failure) return void (!hasUnsavedFields(edits) && forget(key))
  if (!told.has(key)) items.get(key)?.tellFailure(edits.failure, typed.filter(Boolean))
  told.add(key)
}

function takeBackNotice(key: string): void {
  if (told.delete(key)) toast.dismiss(noticeOf(key))
}

async function saveOnce(key: string): Promise<void> {
  const item = items.get(key)
  const changed = Object.entries(editsOf(key).fields).filter(([, edit]) => isUnsaved(edit))
  // A window that has gone to another server must not write there what belongs to this one.
  if (!item || !isOfThisServer(key)) return
  if (changed.length === 0) return change(key, { failure: null })
  const isForeign = ([name, edit]: [string, Edit]) => {
    return !item.merges?.includes(name) && ![edit.seen, edit.sent, edit.value].some((own) => isSameValue(own, item.stored[name]))
  }
  if (changed.some(isForeign)) return change(key, { failure: { kind: 'changed' } })

  const sent = Object.fromEntries(changed.map(([name, { value }]) => [name, value]))
  const before = Object.fromEntries(changed.map(([name, edit]) => [name, baselineOf(edit)]))
  change(key, { isSaving: true, failure: null })
  try {
    await item.save(sent, before)
    const fields = Object.entries(editsOf(key).fields).map(([name, edit]) => [name, name in sent ? { ...edit, sent: sent[name] } : edit])
    change(key, { fields: Object.fromEntries(fields), isSaving: false })
    // The page may have heard of its own save before that ended.
    followStored(key)
  } catch (error) {
    const reason = explainFailure(error)
    change(key, { isSaving: false, failure: error instanceof ChangedElsewhere ? { kind: 'changed' } : { kind: 'refused', reason } })
  }
}

/** Saves the user's text over what somebody else has written there. */
export function replaceStored(key: string): Promise<boolean> {
  const stored = items.get(key)?.stored ?? {}
  const fields = Object.entries(editsOf(key).fields).map(([name, { value }]) => [name, { value, seen: stored[name] }])
  change(key, { fields: Object.fromEntries(fields), failure: null })
  return saveItem(key)
}

export function dropEdits(key: string): void {
  change(key, { fields: {}, failure: null })
}

/** Unsaved changes go before the item does, or they would be saved as its page closes. If it is still there after all, so are they. */
export async function deleteItem<Result>(key: string, run: () => Promise<Result>): Promise<Result> {
  const { fields } = editsOf(key)
  dropEdits(key)
  forgetForm(key)
  try {
    return await run()
  } catch (error) {
    change(key, { fields: { ...fields, ...editsOf(key).fields } })
    throw error
  }
}

function forget(key: string): void {
  items.delete(key)
  dropEdits(key)
  takeBackNotice(key)
}

/** The page of the item closes. */
export function leaveItem(key: string): void {
  open.delete(key)
  if (!hasUnsavedFields(editsOf(key)) && !running.has(key)) forget(key)
  else if (items.get(key)?.savesItself) void saveItem(key)
}

function saveAll(): void {
  for (const [key, { savesItself }] of items) if (savesItself) void saveItem(key)
}

// What could not be saved while the server was away.
followStream((change) => change.type === 'connected' && saveAll())

const lossChecks = [() => Object.values(useItemEditsStore.getState()).some((edits) => edits.isSaving || hasUnsavedFields(edits))]

/** For what else would be lost with the window, such as drafts: the browser asks then. */
export function askBeforeUnload(wouldLose: () => boolean): void {
  lossChecks.push(wouldLose)
}

holdReloads(() => lossChecks.some((wouldLose) => wouldLose()))

if (typeof window !== 'undefined') {
  // A phone may end a hidden window without a further word.
  document.addEventListener('visibilitychange', () => document.visibilityState === 'hidden' && saveAll())
  window.addEventListener('beforeunload', (event) => {
    if (!lossChecks.some((wouldLose) => wouldLose())) return
    // While the browser asks, the text is on its way.
    saveAll()
    event.preventDefault()
  })
}
