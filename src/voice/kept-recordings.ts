import { randomId } from '../lib/random-id'
import { changeRecords, deleteRecords, readRecords } from '../runtime/draft-database'
import { useUIStore } from '../shell/ui-store'
import type { WordsPlace } from './composer-place'
import { markRecordings, unmarkRecordings } from './recordings-mark'

// A recording outlives its page: whoever reloads or closes the window while speaking finds the words all the same. The page that has
// it holds a lock, which the browser opens when that page is gone.

/**
 * `place`: the draft that it is for. `text`: the words known so far. `isToBeSent`: the user has sent that draft, which waits for them.
 * Earlier versions kept no `at` and no `selected`.
 */
type Entry = Partial<WordsPlace> & { id: string; place: string; begunAt: number; text: string; isToBeSent?: boolean }

/** `key`: of the draft. */
type DraftPlace = WordsPlace & { key: string }

type Sound = { id: string; segments: string[] }

const entries = 'recordings'
const soundOf = (id: string) => `recording:${id}`
const lockOf = (id: string) => `morvalen-recording:${id}`
/** What nobody has come back for by then belongs to a chat that is deleted or forgotten. */
const longestStay = 30 * 24 * 60 * 60 * 1000
/** A crash costs the last second. Writing more often would cost more than all else of a recording. */
const segmentsAWrite = 5

export class KeptRecording {
  #writes = 0
  #unsaved: string[] = []
  #isWhole = useUIStore.getState().persistDraftMessages

  constructor(
    private entry: Entry,
    private readonly lock = closeLock(entry.id),
  ) {
    // Without a lock no other page could tell whether this one is still there.
    lock.catch(() => this.remove())
  }

  /** Another page can go on with it. */
  get isWhole(): boolean {
    return this.#isWhole
  }

  add(segments: readonly string[]): void {
    this.#unsaved.push(...segments)
    if (this.#unsaved.length >= segmentsAWrite) this.save()
  }

  save(): void {
    if (this.#unsaved.length === 0) return
    if (this.#isWhole) markRecordings()
    if (this.#writes === 0) this.#write(entries, [this.entry])
    // Pieces of sound are read in the order of their names.
    this.#write(soundOf(this.entry.id), [{ id: String(this.#writes).padStart(6, '0'), segments: this.#unsaved }])
    this.#writes += 1
    this.#unsaved = []
  }

  moveTo({ key, at, selected }: DraftPlace): void {
    const { entry } = this
    if (key !== entry.place || at !== entry.at) this.change({ place: key, at, selected })
  }

  change(change: Partial<Omit<Entry, 'id' | 'begunAt'>>): void {
    this.entry = { ...this.entry, ...change }
    this.#write(entries, [this.entry])
  }

  remove(): void {
    this.#isWhole = false
    this.#unsaved = []
    void removeRecording(this.entry.id).then(() => this.letGo())
  }

  /** Whoever shows the composer next goes on with it. */
  letGo(): void {
    this.save()
    this.lock.then(
      (open) => open(),
      () => {},
    )
  }

  #write(owner: string, records: Entry[] | Sound[]): void {
    if (!this.#isWhole) return
    void changeRecords(owner, records).then((isKept) => {
      // Half a recording would pass for the whole.
      if (!isKept && this.#isWhole) this.remove()
    })
  }
}

export function keepRecording({ key, at, selected }: DraftPlace): KeptRecording {
  return new KeptRecording({ id: randomId(), place: key, at, selected, begunAt: Date.now(), text: '' })
}

export type LeftRecording = WordsPlace & { kept: KeptRecording; segments: string[]; text: string; isToBeSent: boolean }

/** A recording that a page has left behind. While that page is still there, its end is awaited. */
export async function takeLeftRecording(place: string, signal: AbortSignal): Promise<LeftRecording | null> {
  const known = await readEntries()
  const isKeeping = useUIStore.getState().persistDraftMessages
  const isOver = ({ begunAt }: Entry) => !isKeeping || Date.now() - begunAt > longestStay
  for (const { id } of known.filter(isOver)) void removeRecording(id)
  const left = known.filter((entry) => entry.place === place && !isOver(entry))
  for (const { id } of left.toSorted((one, other) => one.begunAt - other.begunAt)) {
    const open = await closeLock(id, signal).catch(() => null)
    if (!open) return null
    // Most likely its page has brought it to an end.
    const entry = (await readEntries()).find((one) => one.id === id)
    const sounds = entry ? await readRecords<Sound>(soundOf(id)) : []
    if (entry && sounds.length > 0) {
      const { text, at = Infinity, selected = '', isToBeSent = false } = entry
      const segments = sounds.flatMap((sound) => sound.segments)
      return { kept: new KeptRecording(entry, Promise.resolve(open)), segments, text, at, selected, isToBeSent }
    }
    void removeRecording(id).then(open)
  }
  return null
}

/** The drafts that were sent, and whose pages went away before they had all their words. */
export async function findUnsentDrafts(): Promise<string[]> {
  const known = await readEntries()
  const { held = [] } = await navigator.locks.query()
  const isLeft = ({ id }: Entry) => !held.some(({ name }) => name === lockOf(id))
  return [...new Set(known.filter((entry) => entry.isToBeSent && isLeft(entry)).map(({ place }) => place))]
}

/** The sound first: without its entry nobody would ever find it. */
async function removeRecording(id: string): Promise<void> {
  await deleteRecords(soundOf(id))
  await changeRecords(entries, [], [id])
  await readEntries()
}

/** Forgets recordings whose session was deleted. A recording that is still under way is brought to its end by its page. */
export async function forgetRecordings(place: string): Promise<void> {
  const known = await readEntries()
  for (const { id } of known.filter((entry) => entry.place === place)) {
    closeLock(id).then(
      (open) => removeRecording(id).then(open),
      () => {},
    )
  }
}

async function readEntries(): Promise<Entry[]> {
  const known = await readRecords<Entry>(entries)
  // A page that is going away reads nothing either, but it can't write. A recording that another window has just begun sets the mark
  // again with its next second.
  if (known.length === 0 && (await changeRecords(entries, []))) unmarkRecordings()
  return known
}

/** Waits for its turn, and answers what opens the lock again. */
function closeLock(id: string, signal?: AbortSignal): Promise<() => void> {
  return new Promise((resolve, reject) => {
    navigator.locks.request(lockOf(id), { signal }, () => new Promise<void>((open) => resolve(open))).catch(reject)
  })
}
