import { readText, removeText, writeText } from '../../runtime/browser-storage'

// Not every browser keeps the pages of extensions apart from the window. There, one that is busy without an end freezes the window as
// soon as it loads, and again after each new start. So a start that did not end is remembered, and the next one asks first.

const prefix = 'morvalen.extension-starts.'
/** In milliseconds. Another window may just be starting the same page. */
const usualStart = 5_000

const frozen = new Map<string, boolean>()

/** The last page that started it was never heard of again. */
export function hasFrozen(guestId: string): boolean {
  if (!frozen.has(guestId)) {
    const startedAt = Number(readText(prefix + guestId) ?? 0)
    frozen.set(guestId, startedAt > 0 && Date.now() - startedAt > usualStart)
  }
  return frozen.get(guestId)!
}

export function noteStart(guestId: string): void {
  writeText(prefix + guestId, String(Date.now()))
}

export function noteStarted(guestId: string): void {
  frozen.set(guestId, false)
  removeText(prefix + guestId)
}
