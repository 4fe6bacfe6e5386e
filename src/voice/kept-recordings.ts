import { randomId } from '../lib/random-id'
import { changeRecords, deleteRecords, readRecords } from '../runtime/draft-database'
import { useUIStore } from '../shell/ui-store'

// A recording outlives its page: whoever reloads or closes the window while speaking finds the words all the same. The page that has
// it holds a lock, which the browser opens when that page is gone.

/** `place`: the composer that it is for. `text`: the words known so far. */
type Entry = { id: string; place: string; begunAt: number; text: string }

type Sound = { id: string; segment: string }

const entries = 'recordings'
const soundOf = (id: string) => `recording:${id}`
/** What nobody has come back for by then belongs to a chat that is deleted or forgotten. */
const longestStay = 30 * 24 * 60 * 60 * 1000

export class KeptRecording {
  #count = 0
  #isWhole = useUIStore.getState().persistDraftMessages

  constructor(
    private entry: Entry,
    private readonly lock = closeLock(entry.id),
  ) {}

  /** Another page can go on with it. */
  get isWhole(): boolean {
    return this.#isWhole
  }

  add(segments: readonly string[]): void {
    if (this.#count === 0) this.#write(entries, [this.entry])
    // They are read in the order of their names.
    const sounds = segments.map((segment, index): Sound => ({ id: String(this.#count + index).padStart(6, '0'), segment }))
    this.#write(soundOf(this.entry.id), sounds)
    this.#count += segments.length
  }

  setText(text: string): void {
    this.entry = { ...this.entry, text }
    this.#write(entries, [this.entry])
  }

  remove(): void {
    this.#isWhole = false
    void removeRecording(this.entry.id).then(() => this.letGo())
  }

  /** Whoever shows the composer next goes on with it. */
  letGo(): void {
    void this.lock.then((open) => open())
  }

  #write(owner: string, records: Entry[] | Sound[]): void {
    if (!this.#isWhole) return
    void changeRecords(owner, records).then((isKept) => {
      // Half a recording would pass for the whole.
      if (!isKept && this.#isWhole) this.remove()
    })
  }
}

export function keepRecording(place: string): KeptRecording {
  return new KeptRecording({ id: randomId(), place, begunAt: Date.now(), text: '' })
}

export type LeftRecording = { kept: KeptRecording; segments: string[]; text: string }

/** One that a page has left behind. While that page is still there, its end is awaited. */
export async function takeLeftRecording(place: string, signal: AbortSignal): Promise<LeftRecording | null> {
  const known = await readRecords<Entry>(entries)
  for (const { id, begunAt } of known) if (Date.now() - begunAt > longestStay) void removeRecording(id)
  for (const { id } of known.filter((entry) => entry.place === place)) {
    const open = await closeLock(id, signal).catch(() => null)
    if (!open) return null
    // Most likely its page has brought it to an end.
    const entry = (await readRecords<Entry>(entries)).find((one) => one.id === id)
    const sounds = entry ? await readRecords<Sound>(soundOf(id)) : []
    if (!entry || sounds.length === 0) open()
    else return { kept: new KeptRecording(entry, Promise.resolve(open)), segments: sounds.map(({ segment }) => segment), text: entry.text }
  }
  return null
}

async function removeRecording(id: string): Promise<void> {
  await Promise.all([changeRecords(entries, [], [id]), deleteRecords(soundOf(id))])
}

/** Waits for its turn, and answers what opens the lock again. */
function closeLock(id: string, signal?: AbortSignal): Promise<() => void> {
  return new Promise((resolve, reject) => {
    navigator.locks.request(`morvalen-recording:${id}`, { signal }, () => new Promise<void>((open) => resolve(open))).catch(reject)
  })
}
