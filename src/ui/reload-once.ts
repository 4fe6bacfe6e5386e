import { isRecord } from '../lib/is-record'
import { isVSCodeWebView } from '../runtime/platform'

const storageKey = 'morvalen.reload'
const reloadWindow = 60_000

/**
 * Reloads the page for a failure that only a reload can mend, such as a part of the program that the server no longer
 * has. The same failure within a minute doesn't reload again, so a page that stays broken doesn't go round in circles.
 */
export function reloadOnceForSignature(failure: unknown): void {
  if (typeof window === 'undefined' || isVSCodeWebView()) return
  const signature = (failure instanceof Error ? `${failure.name}: ${failure.message}` : String(failure)).slice(0, 500)
  const now = Date.now()
  try {
    const last = readRecord(sessionStorage.getItem(storageKey))
    if (last.signature === signature && now - last.timestamp < reloadWindow) return
    sessionStorage.setItem(storageKey, JSON.stringify({ signature, timestamp: now }))
  } catch {
    // Without a memory of the last reload the next one could follow for ever.
    return
  }
  setTimeout(() => location.reload(), 0)
}

function readRecord(text: string | null): { signature: unknown; timestamp: number } {
  let stored: unknown = null
  try {
    stored = JSON.parse(text ?? 'null')
  } catch {
    // Counts as no record.
  }
  const { signature, timestamp } = isRecord(stored) ? stored : {}
  return { signature, timestamp: typeof timestamp === 'number' ? timestamp : 0 }
}
