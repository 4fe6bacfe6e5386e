import { pause } from '../lib/pause'
import { storedKeys } from '../runtime/browser-storage'

// A page writes down what would be lost if it went away now, and the next page takes care of it. Other windows must leave such
// a note alone for as long as its page lives. A lock of the same name tells them, as it ends with the page however that ends.

/** Answers how to let go; null where the browser has no locks, as on a page without https. */
export async function lockNote(key: string): Promise<(() => void) | null> {
  return (await requestLock(key, {})) ?? null
}

/** The same for a note that was left; undefined when another page was quicker. Nobody waits for that while they hold others. */
export function lockLeftNote(key: string): Promise<(() => void) | null | undefined> {
  return requestLock(key, { ifAvailable: true })
}

function requestLock(key: string, options: LockOptions): Promise<(() => void) | null | undefined> {
  const locks = globalThis.navigator?.locks
  return new Promise((resolve) => {
    const hold = (lock: Lock | null) => (lock ? new Promise<void>((unlock) => resolve(unlock)) : resolve(undefined))
    if (locks) return void locks.request(key, options, hold).catch(() => resolve(null))
    ownNotes.add(key)
    openChannel()
    resolve(null)
  })
}

/** The keys of the notes that no living page has locked, the oldest first. */
export async function findLeftNotes(prefix: string): Promise<string[]> {
  const keys = storedKeys(prefix).sort()
  if (keys.length === 0) return keys
  const locks = globalThis.navigator?.locks
  const held = locks
    ? await locks.query().then(
        (state) => state.held?.map(({ name }) => name),
        () => [],
      )
    : await askOtherPages()
  return keys.filter((key) => !held?.includes(key))
}

// ---- without locks, pages ask each other

const question = 'whose notes?'
/** A page that works answers much sooner, but one of the same site may share its thread with a page that is just starting. */
const timeToAnswer = 1_500

/** Notes that were done with are no longer stored, so nobody comes across their keys. */
const ownNotes = new Set<string>()
let channel: BroadcastChannel | undefined

function openChannel(): BroadcastChannel {
  if (channel) return channel
  const opened = new BroadcastChannel('morvalen.notes')
  opened.addEventListener('message', ({ data }) => {
    if (data === question) opened.postMessage([...ownNotes])
  })
  return (channel = opened)
}

async function askOtherPages(): Promise<string[]> {
  const held: string[] = []
  const listen = ({ data }: MessageEvent) => void (Array.isArray(data) && held.push(...data))
  openChannel().addEventListener('message', listen)
  openChannel().postMessage(question)
  await pause(timeToAnswer)
  openChannel().removeEventListener('message', listen)
  return held
}
