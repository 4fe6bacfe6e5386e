import { useEffect } from 'react'
import { create } from 'zustand'
import { isRecord } from '../../lib/is-record'
import { runtimeFetch } from '../../runtime/request'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'

// Whether the server has a model for small tasks in a folder. Several menus and dialogs ask at once.

export type SmallModelAvailability = 'available' | 'unavailable'

type SmallModelAvailabilityState = {
  byKey: Readonly<Record<string, { availability: SmallModelAvailability; fetchedAt: number }>>
  /** Asks the server unless its answer is recent. Never fails: what was known stays. */
  ensureFresh(directory: string | null | undefined): Promise<void>
}

const freshTime = 60_000
const running = new Map<string, Promise<void>>()

export const useSmallModelAvailabilityStore = create<SmallModelAvailabilityState>()((set, get) => ({
  byKey: {},

  async ensureFresh(directory) {
    const key = keyOf(directory)
    const known = get().byKey[key]
    if (known && Date.now() - known.fetchedAt < freshTime) return
    const shared = running.get(key)
    if (shared) return shared
    const check = readAvailability(key)
      .then((availability) => {
        if (availability) set(({ byKey }) => ({ byKey: { ...byKey, [key]: { availability, fetchedAt: Date.now() } } }))
      })
      .catch(() => {})
      .finally(() => {
        if (running.get(key) === check) running.delete(key)
      })
    running.set(key, check)
    return check
  },
}))

/** Empty: no folder. A window that has just moved to another server is at "/" until it knows its own. */
function keyOf(directory: string | null | undefined): string {
  return (directory?.trim() ?? '').replace(/^\/$/, '')
}

async function readAvailability(directory: string): Promise<SmallModelAvailability | null> {
  const runtime = captureRuntime()
  const response = await runtimeFetch('/api/small-model', { query: { directory: directory || undefined } })
  const answer: unknown = response.ok ? await response.json() : null
  if (!runtime.isCurrent() || !isRecord(answer) || typeof answer.available !== 'boolean') return null
  return answer.available ? 'available' : 'unavailable'
}

/** Nothing: not known yet. `isActive`: somebody looks at it, so that it has to be right. */
export function useSmallModelAvailability(directory: string | null | undefined, isActive: boolean): SmallModelAvailability | undefined {
  useEffect(() => {
    if (isActive) void useSmallModelAvailabilityStore.getState().ensureFresh(directory)
  }, [directory, isActive])
  return useSmallModelAvailabilityStore(({ byKey }) => byKey[keyOf(directory)]?.availability)
}

registerRuntimeReset('caches', () => {
  running.clear()
  useSmallModelAvailabilityStore.setState({ byKey: {} })
})
