import { readText, removeText, writeText } from '../../runtime/browser-storage'

// Not every browser keeps the pages of extensions apart from the window. There, one that is busy without an end freezes the window as
// soon as it loads, and again after each new start. So a start that did not end is remembered, and the next one asks first.

const prefix = 'morvalen.extension-starts.'
/** In milliseconds. Another window may just be starting the same page. */
const usualStart = 5_000

const frozen = new Map<string, boolean>()
const starting = new Set<string>()

function isStartOverdue(guestId: string): boolean {
  const startedAt = Number(readText(prefix + guestId) ?? 0)
  return startedAt > 0 && Date.now() - startedAt > usualStart
}

/** The last page that started it was never heard of again. */
export function hasFrozen(guestId: string): boolean {
  if (!frozen.has(guestId)) frozen.set(guestId, isStartOverdue(guestId))
  return frozen.get(guestId)!
}

export function noteStart(guestId: string): void {
  starting.add(guestId)
  writeText(prefix + guestId, String(Date.now()))
}

/** Or ended by the window, which a frozen one can't do. */
export function noteStarted(guestId: string): void {
  frozen.set(guestId, false)
  starting.delete(guestId)
  removeText(prefix + guestId)
}

// A frozen window doesn't hear that it is left, unless somebody has stopped the script. That takes longer.
globalThis.window?.addEventListener('pagehide', () => {
  for (const guestId of starting) if (!isStartOverdue(guestId)) noteStarted(guestId)
})
