import { storedKeys } from './browser-storage'

// A page writes down what would be lost if it went away now, and the next page takes care of it. Other windows must leave such
// a note alone for as long as its page lives. A lock of the same name tells them, as it ends with the page however that ends.

/** Answers how to let go; null where the browser has no locks, as on a page without https. */
export function lockNote(key: string): Promise<(() => void) | null> {
  const locks = globalThis.navigator?.locks
  return new Promise((resolve) => {
    if (locks) locks.request(key, () => new Promise<void>((unlock) => resolve(unlock))).catch(() => resolve(null))
    else resolve(null)
  })
}

/** The keys of the notes that no living page has locked, the oldest first. */
export async function findLeftNotes(prefix: string): Promise<string[]> {
  const keys = storedKeys(prefix).sort()
  const locks = keys.length > 0 ? await globalThis.navigator?.locks?.query().catch(() => null) : null
  return keys.filter((key) => !locks?.held?.some(({ name }) => name === key))
}
