import { createMessageId } from '../../lib/message-id'
import { changeRecords, readRecords } from '../../runtime/draft-database'
import { registerPageHideFlush } from '../../runtime/storage'
import { readText, removeText, writeText } from '../../runtime/browser-storage'
import { type FileDraft, useFileDraftsStore } from './drafts-store'

// The drafts in the browser's storage, which the windows share.

/** Two windows may hold different texts for one file: each has a record of its own, which it finds again after a reload. */
type StoredDraft = FileDraft & { id: string; key: string; /** The records of other windows that it was made from. */ sources?: string[] }
type DropNotice = {
  /** The records that have gone with the draft, and with each what its window had kept before. */
  ids: string[]
  key: string
  changedAt: number | undefined
}

const owner = 'files'
/** A crash costs the typing of so many milliseconds. */
const saveDelay = 250
/** Writing megabytes takes its time, and must not come between the keys: the longer the text, the longer the pause that it waits for. */
const longText = 100_000
const longTextSaveDelay = (length: number) => 1_500 + length / 10_000

const tabIdKey = 'morvalen.fileDrafts.tab'
const tabId = readText(tabIdKey, 'sessionStorage') ?? createMessageId('tab')
/** A record has a new id with each change of the text: who found an earlier text knows nothing of the later one, and must not end it. */
const idOf = (key: string, changedAt: number | '~') => `${tabId} ${key} ${changedAt}`
/** What the ids of a window for one file begin with; those behind it sort by time, and "~" is behind them all. */
const windowOf = (id: string) => id.slice(0, id.lastIndexOf(']') + 1)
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

/** The draft is a new one, or null since it has gone. */
export function keepDraft(key: string, draft: FileDraft | null, former: FileDraft | undefined): void {
  unstored.add(key)
  if (!draft && former) dropped.set(key, former.changedAt)
  saveSoon(draft?.text.length ?? 0)
}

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
    return draft ? [{ ...draft, id: idOf(key, draft.changedAt), key, sources: takenOver.get(key)?.sources }] : []
  })
  const gone = keys.filter((key) => !drafts.has(key))
  const endedBy = (key: string) => [idOf(key, '~'), ...((!drafts.has(key) && takenOver.get(key)?.sources) || [])]
  const ended = keys.flatMap(endedBy).map((id): [string, string] => [windowOf(id), id])
  isRefused = !(await changeRecords(owner, records, ended))
  if (isRefused) return
  const now = useFileDraftsStore.getState().drafts
  for (const key of keys) if (now.get(key) === drafts.get(key)) unstored.delete(key)
  for (const key of gone) {
    // oxlint-disable-next-line require-post-message-target-origin -- a broadcast channel has no target
    otherWindows?.postMessage({ ids: endedBy(key), key, changedAt: dropped.get(key) } satisfies DropNotice)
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
  const isOwn = ({ id }: StoredDraft) => id.startsWith(tabId)
  for (const record of [...records, ...records.filter(isOwn)]) {
    const { id, key, sources = [], ...draft } = record
    if (unstored.has(key)) continue
    stored.set(key, draft)
    takenOver.set(key, isOwn(record) ? { sources } : { sources: [id, ...sources], draft })
  }
  if (stored.size > 0) useFileDraftsStore.setState(({ drafts }) => ({ drafts: new Map([...stored, ...drafts]) }))
}

/** Once it has settled, this store also knows what an earlier page left. Wait for it before a file is shown. */
export const storedFileDrafts = loadStoredDrafts()

// What was saved in one window is no unsaved text in another that has the same, or has only shown what it found.
const otherWindows = typeof window === 'undefined' ? null : new BroadcastChannel('morvalen-file-drafts')
otherWindows?.addEventListener('message', async ({ data: { ids, key, changedAt } }: MessageEvent<DropNotice>) => {
  // This window may just be opening, and have found the draft before it went.
  await storedFileDrafts
  const { drafts } = useFileDraftsStore.getState()
  const own = drafts.get(key)
  if (!own) return
  const taken = takenOver.get(key)
  const found = taken?.draft === own && taken.sources[0]
  if (own.changedAt === changedAt || (found && ids.some((id) => windowOf(id) === windowOf(found) && id >= found))) {
    const others = new Map(drafts)
    others.delete(key)
    useFileDraftsStore.setState({ drafts: others })
  } else {
    // The record of this draft may have gone with the other one's.
    unstored.add(key)
    saveSoon(own.text.length)
  }
})
