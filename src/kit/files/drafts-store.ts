import { create } from 'zustand'
import type { FileVersion } from '../../contract/files'
import { createMessageId } from '../../lib/message-id'
import { isPathWithin, normalizePath, pathComparisonKey } from '../../lib/paths'
import { changeRecords, readRecords } from '../../runtime/draft-database'
import { getRuntimeKey } from '../../runtime/endpoint'
import { registerPageHideFlush } from '../../runtime/storage'
import { readText, removeText, writeText } from '../../sessions/browser-storage'
import { onWorkspacePathMoved, remapMovedPath } from './tabs/workspace-path-moves'
import type { TextForm } from './text-form'

// What was typed into files and not saved. It lives here and not in an editor, by server and path, and outlives the page: there is a
// draft exactly while a file has unsaved text.

export type FileDraft = {
  runtimeKey: string
  path: string
  /** As editors hold it: see `readText`. */
  text: string
  /** What the file had when the text was made from it. Missing where it could not be read. */
  base?: string
  form: TextForm
  /** The file that the text was made from. A save writes over nothing else. Missing on hosts that don't tell. */
  version?: FileVersion
  /** What a save has sent without an answer. The file may have it by now. */
  sent?: string
  changedAt: number
}

type FileDraftChange = Pick<FileDraft, 'text' | 'base' | 'form' | 'version' | 'sent'>

export const useFileDraftsStore = create<{ drafts: ReadonlyMap<string, FileDraft> }>()(() => ({ drafts: new Map() }))

function keyOf(path: string, runtimeKey = getRuntimeKey()): string {
  return JSON.stringify([runtimeKey, pathComparisonKey(path)])
}

export function getFileDraft(path: string): FileDraft | undefined {
  return useFileDraftsStore.getState().drafts.get(keyOf(path))
}

export function setFileDraft(path: string, { text, base, form, version, sent }: FileDraftChange): void {
  const runtimeKey = getRuntimeKey()
  replace(keyOf(path), { runtimeKey, path: normalizePath(path), text, base, form, version, sent, changedAt: Date.now() })
}

/** After a save only what was typed meanwhile is still unsaved. The window may show another server by then. */
export function settleSavedDraft({ runtimeKey, path, text }: FileDraft, version: FileVersion | undefined): void {
  const key = keyOf(path, runtimeKey)
  const typed = useFileDraftsStore.getState().drafts.get(key)
  if (typed) replace(key, typed.text === text ? null : { ...typed, base: text, version, sent: undefined })
}

/** Nobody knows yet whether a save has arrived. */
export function noteSentText({ runtimeKey, path, text }: FileDraft): void {
  const key = keyOf(path, runtimeKey)
  const typed = useFileDraftsStore.getState().drafts.get(key)
  if (typed) replace(key, { ...typed, sent: text })
}

export function dropFileDraft(path: string): void {
  replace(keyOf(path), null)
}

/** Of a file or of all below a folder. */
export function dropFileDraftsWithin(path: string): void {
  for (const [key] of draftsWithin(path, getRuntimeKey())) replace(key, null)
}

/** The files below a folder that have unsaved text. */
export function listUnsavedFiles(folder: string): string[] {
  return draftsWithin(folder, getRuntimeKey()).map(([, { path }]) => path)
}

function draftsWithin(path: string, runtimeKey: string): [key: string, draft: FileDraft][] {
  const { drafts } = useFileDraftsStore.getState()
  return [...drafts].filter(([, draft]) => draft.runtimeKey === runtimeKey && isPathWithin(draft.path, path))
}

function replace(key: string, draft: FileDraft | null): void {
  const { drafts } = useFileDraftsStore.getState()
  const held = drafts.get(key)
  if (!draft && !held) return
  const changed = new Map(drafts)
  if (draft) changed.set(key, draft)
  else changed.delete(key)
  useFileDraftsStore.setState({ drafts: changed })
  unstored.add(key)
  if (!draft && held) dropped.set(key, held.changedAt)
  saveSoon(draft?.text.length ?? 0)
}

onWorkspacePathMoved(({ runtimeKey, from, to }) => {
  for (const [key, draft] of draftsWithin(from, runtimeKey)) {
    const path = remapMovedPath(draft.path, from, to)!
    replace(key, null)
    replace(keyOf(path, runtimeKey), { ...draft, path })
  }
})

// ---- the browser's storage

/** Two windows may hold different texts for one file: each has a record of its own, which it finds again after a reload. */
type StoredDraft = FileDraft & { id: string; key: string; /** The records of other windows that it was made from. */ sources?: string[] }
type DropNotice = { id: string; key: string; changedAt: number | undefined }

const owner = 'files'
/** A crash costs the typing of so many milliseconds. */
const saveDelay = 250
/** Writing megabytes takes its time, and must not come between the keys: the longer the text, the longer the pause that it waits for. */
const longText = 100_000
const longTextSaveDelay = (length: number) => 1_500 + length / 10_000

const tabIdKey = 'morvalen.fileDrafts.tab'
const tabId = readText(tabIdKey, 'sessionStorage') ?? createMessageId('tab')
const idOf = (key: string) => `${tabId} ${key}`
// Stored only from one page of the tab to the next: a duplicated tab begins with a copy, and both would write over one record.
const takeTabId = () => removeText(tabIdKey, 'sessionStorage')
takeTabId()
globalThis.window?.addEventListener('pageshow', takeTabId)
globalThis.window?.addEventListener('pagehide', () => writeText(tabIdKey, tabId, 'sessionStorage'))

/** Drafts that have changed since the browser last took them. */
const unstored = new Set<string>()
/** When those were typed that are gone. */
const dropped = new Map<string, number>()
/** The records of other windows that drafts were made from, the last one first; and the draft as it was found there. */
const takenOver = new Map<string, { sources: string[]; draft?: FileDraft }>()
let saveTimer: ReturnType<typeof setTimeout> | undefined
let isRefused = false

function saveSoon(length: number): void {
  if (length >= longText) {
    clearTimeout(saveTimer)
    saveTimer = setTimeout(saveDrafts, longTextSaveDelay(length))
  } else saveTimer ??= setTimeout(saveDrafts, saveDelay)
}

async function saveDrafts(): Promise<void> {
  clearTimeout(saveTimer)
  saveTimer = undefined
  const keys = [...unstored]
  if (keys.length === 0) return
  const { drafts } = useFileDraftsStore.getState()
  const records = keys.flatMap((key): StoredDraft[] => {
    const draft = drafts.get(key)
    return draft ? [{ ...draft, id: idOf(key), key, sources: takenOver.get(key)?.sources }] : []
  })
  const gone = keys.filter((key) => !drafts.has(key))
  const goneIds = gone.flatMap((key) => [idOf(key), ...(takenOver.get(key)?.sources ?? [])])
  isRefused = !(await changeRecords(owner, records, goneIds))
  if (isRefused) return
  const now = useFileDraftsStore.getState().drafts
  for (const key of keys) if (now.get(key) === drafts.get(key)) unstored.delete(key)
  for (const key of gone) {
    // oxlint-disable-next-line require-post-message-target-origin -- a broadcast channel has no target
    otherWindows?.postMessage({ id: idOf(key), key, changedAt: dropped.get(key) } satisfies DropNotice)
    dropped.delete(key)
    takenOver.delete(key)
  }
}

registerPageHideFlush(() => void saveDrafts())

globalThis.window?.addEventListener('beforeunload', (event) => {
  const { drafts } = useFileDraftsStore.getState()
  // What the browser doesn't keep would go with the page: it asks first.
  if (isRefused && [...unstored].some((key) => drafts.has(key))) event.preventDefault()
})

async function loadStoredDrafts(): Promise<void> {
  const stored = new Map<string, FileDraft>()
  // This window's own record counts, else the newest.
  const records = (await readRecords<StoredDraft>(owner)).sort((one, other) => one.changedAt - other.changedAt)
  for (const { id, key, sources = [], ...draft } of [...records, ...records.filter((record) => record.id === idOf(record.key))]) {
    if (unstored.has(key)) continue
    stored.set(key, draft)
    takenOver.set(key, id === idOf(key) ? { sources } : { sources: [id, ...sources], draft })
  }
  if (stored.size > 0) useFileDraftsStore.setState(({ drafts }) => ({ drafts: new Map([...stored, ...drafts]) }))
}

/** Once it has settled, this store also knows what an earlier page left. Wait for it before a file is shown. */
export const storedFileDrafts = loadStoredDrafts()

// What was saved in one window is no unsaved text in another that has the same, or has only shown what it found.
const otherWindows = typeof window === 'undefined' ? null : new BroadcastChannel('morvalen-file-drafts')
otherWindows?.addEventListener('message', ({ data: { id, key, changedAt } }: MessageEvent<DropNotice>) => {
  const { drafts } = useFileDraftsStore.getState()
  const own = drafts.get(key)
  if (!own) return
  const taken = takenOver.get(key)
  if (own.changedAt === changedAt || (taken?.draft === own && taken.sources[0] === id)) {
    const others = new Map(drafts)
    others.delete(key)
    useFileDraftsStore.setState({ drafts: others })
  } else {
    // The record of this draft may have gone with the other one's.
    unstored.add(key)
    saveSoon(own.text.length)
  }
})
