/*
 * Runs a timer that goes through the registry's folders and, where a session is not idle, checks
 * the active sessions and looks for child sessions, each at its own interval. Two maps remember
 * when each folder last had its turn, and a flag keeps a slow round from overlapping with the next
 * tick.
 */
import type { ChildStoreRegistry } from './directories/child-store-registry'
import { checkActiveSessions, discoverChildSessions } from './session-recovery'

const tickInterval = 15_000
const statusInterval = 30_000
const discoveryInterval = 60_000

/** Looks after folders where the agent works. Answers how to stop. */
export function startPeriodicChecks(registry: ChildStoreRegistry, isOver: () => boolean): () => void {
  const checkedAt = new Map<string, number>()
  const discoveredAt = new Map<string, number>()
  let isRunning = false

  async function tick(): Promise<void> {
    if (isRunning || isOver()) return
    isRunning = true
    const now = Date.now()
    const isDue = (times: Map<string, number>, directory: string, interval: number) => {
      if (now - (times.get(directory) ?? 0) < interval) return false
      // Noted before the check runs, so a check that fails also waits for its full interval.
      times.set(directory, now)
      return true
    }
    try {
      // Iterates over a copy, as folders can come and go during the awaits below.
      for (const [directory, store] of [...registry.children]) {
        const { session_status: statuses } = store.getState()
        const active = Object.keys(statuses).filter((id) => statuses[id]?.type !== 'idle')
        if (active.length === 0) {
          // Forgetting the times makes a folder due at the first tick that finds it active again.
          checkedAt.delete(directory)
          discoveredAt.delete(directory)
          continue
        }
        // Lets a check that is still waiting notice that its folder has been given another store.
        const folder = { directory, store, isStale: () => isOver() || registry.getChild(directory) !== store }
        if (isDue(checkedAt, directory, statusInterval)) await checkActiveSessions(folder, active)
        if (isDue(discoveredAt, directory, discoveryInterval)) await discoverChildSessions(folder, active, registry)
      }
    } finally {
      isRunning = false
    }
  }

  const timer = setInterval(() => void tick(), tickInterval)
  return () => clearInterval(timer)
}
