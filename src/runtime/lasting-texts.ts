import { pause } from '../lib/pause'
import { onTextWritten, readText, removeText, writeText } from './browser-storage'
import { changeRecords, readRecords } from './draft-database'
import { enterPage } from './living-pages'

// Browsers bring local storage to the disk only now and then: a crash takes what was typed in the last seconds, and brings back what
// was sent. So what users write is copied into a database that is on the disk at once, and put back from there at the next start.

const owner = 'lasting-texts'
/** Grows with each change, in both places. So a start sees which of them is older. */
const countKey = 'morvalen.lastingTexts'
/** In milliseconds. Some people never pause while they type. */
const longestDelay = 1_000
/** In milliseconds. A database that hangs must not keep the window shut. */
const longestWait = 1_000

/** In milliseconds. By then local storage is on the disk, too: a text that was sent doesn't come back from there. */
const longestFlush = 24 * 60 * 60_000

type Copy = { id: string; text: string | null; count: number; copiedAt?: number }

const prefixes: string[] = []
const urgentPrefixes: string[] = []
const changed = new Set<string>()
let timer: ReturnType<typeof setTimeout> | undefined

/**
 * Names a key of local storage, or the beginning of several, under which users find again what they wrote, also after a crash.
 * `isUrgent`: an old state would do harm, so each change is copied at once.
 */
export function lastingKey(key: string, { isUrgent = false } = {}): string {
  prefixes.push(key)
  if (isUrgent) urgentPrefixes.push(key)
  return key
}

const readCount = () => Number(readText(countKey)) || 0

onTextWritten((key) => {
  if (!prefixes.some((prefix) => key.startsWith(prefix))) return
  writeText(countKey, String(readCount() + 1))
  changed.add(key)
  if (urgentPrefixes.some((prefix) => key.startsWith(prefix))) copyChanged()
  else timer ??= setTimeout(copyChanged, longestDelay)
})

/** Reads what is there by now: another window may have written the same key since. */
function copyChanged(): void {
  clearTimeout(timer)
  timer = undefined
  const count = readCount()
  const copies = [...changed].map((key): Copy => ({ id: key, text: readText(key), count, copiedAt: Date.now() }))
  changed.clear()
  void changeRecords(owner, copies)
}

/** Before any store reads its texts. */
export async function restoreLastingTexts(): Promise<void> {
  let isLate = false
  const restored = readRecords<Copy>(owner).then((copies) => {
    // Stores have read their texts. What nobody changes until then is put back at the next start.
    if (isLate) return
    const count = readCount()
    const lost = copies.filter((copy) => copy.count > count)
    for (const { id, text } of lost) {
      if (text === null) removeText(id)
      else writeText(id, text)
    }
    const newest = Math.max(count, ...copies.map((copy) => copy.count))
    if (newest > count) writeText(countKey, String(newest))
    const isOnDisk = ({ copiedAt = 0 }: Copy) => Date.now() - copiedAt > longestFlush
    const emptied = copies.flatMap((copy) => (copy.text === null && isOnDisk(copy) ? [copy.id] : []))
    if (emptied.length > 0 && lost.length === 0) void changeRecords(owner, [], emptied)
  })
  await Promise.race([restored, pause(longestWait)])
  isLate = true
  // Some of them name the window that they belong to.
  await Promise.race([enterPage(), pause(longestWait)])
}
