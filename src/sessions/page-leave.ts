import { pause } from '../lib/pause'

/** By then a page that is left is gone. One that stays was only asked, by a download for instance. */
const timeToLeave = 3_000

let leftAt = -Infinity
globalThis.window?.addEventListener('beforeunload', () => (leftAt = performance.now()))

/** A page that is left breaks off its requests, and still hears of it. Settles at once unless that may be so, and then only if it stays. */
export async function whenPageStays(): Promise<void> {
  if (performance.now() - leftAt < timeToLeave) await pause(timeToLeave)
}
