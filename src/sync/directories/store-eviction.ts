const mostStores = 30
const idleTimeout = 1_200_000
/** A store that was used this recently stays even when there are too many. */
const grace = 30_000

type Candidate = { directory: string; lastAccessAt: number }

/**
 * Which folders' stores to drop: the long unused ones, then the least recently used ones above the limit. Runs after every
 * use of a store, so that the costly question who needs one is only asked of those that are old enough.
 */
export function chooseStoresToEvict(stores: readonly Candidate[], now: number, isKept: (directory: string) => boolean): string[] {
  let excess = Math.max(0, stores.length - mostStores)
  const old = stores.filter(({ lastAccessAt }) => now - lastAccessAt >= grace).sort((one, other) => one.lastAccessAt - other.lastAccessAt)
  return old.flatMap(({ directory, lastAccessAt }) => {
    if ((now - lastAccessAt < idleTimeout && excess === 0) || isKept(directory)) return []
    excess = Math.max(0, excess - 1)
    return directory
  })
}
