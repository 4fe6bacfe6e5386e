/*
 * Fetches usage statistics and caches them in memory for the views. The hook builds a key from
 * everything that shapes the answer, reads the entry under it and starts a load when that is
 * absent or too old. The load writes progress, result or failure back under the same key, which
 * renders the readers of that entry again. A switch of the runtime empties the cache, and a load
 * from before it ends without writing.
 */
import { useEffect } from 'react'
import { create } from 'zustand'
import { usageAnswer, type UsageAnswer, type UsageStats } from '../../contract/usage'
import { callServer } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { explainFailure } from '../../sessions/describe-failure'
import { useMinuteClock } from '../../ui/use-ticker'
import { dayKey, startOfRange, type UsageRange } from './period'

/** Folders whose sessions count, and folders in them that belong to others. Null: all sessions. */
export type UsageScope = { directories: readonly string[]; except: readonly string[] } | null

export type UsageEntry = {
  /**
   * Earlier figures stay here during a reload and after a failed one, so a view can go on showing
   * them.
   */
  stats: UsageStats | null
  fetchedAt: number
  isLoading: boolean
  /** How many sessions the server has read, while that takes long. */
  progress: { done: number; total: number } | null
  /**
   * Stays during a retry and is cleared by the next complete answer.
   */
  error: string | null
}

/** By server, day, period and scope. */
const useUsageStatsStore = create<{ entries: Readonly<Record<string, UsageEntry>> }>()(() => ({ entries: {} }))

/**
 * Counts as loading, so that the first render, before the effect has run, does not look like an
 * empty result.
 */
const nothingYet: UsageEntry = { stats: null, fetchedAt: 0, isLoading: true, progress: null, error: null }
/** What is older shows at once, and is read again. */
const freshTime = 60_000

function change(key: string, entry: Partial<UsageEntry>): void {
  useUsageStatsStore.setState(({ entries }) => ({ entries: { ...entries, [key]: { ...nothingYet, ...entries[key], ...entry } } }))
}

async function load(key: string, range: UsageRange, scope: UsageScope): Promise<void> {
  // One load at a time for each key. This looks at the stored entry, not at the default above,
  // which would block the first load.
  if (useUsageStatsStore.getState().entries[key]?.isLoading) return
  const runtime = captureRuntime()
  change(key, { isLoading: true })
  // Null means no lower bound, and the parameter is then left out.
  const from = startOfRange(range)
  const query = new URLSearchParams({ timezone: Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC' })
  if (from !== null) query.set('from', String(from))
  for (const directory of scope?.directories ?? []) query.append('directory', directory)
  for (const directory of scope?.except ?? []) query.append('except', directory)
  try {
    let answer: UsageAnswer
    do {
      answer = await callServer('/api/session/stats', usageAnswer, { query })
      // The runtime may have changed during the wait; writing now would put an old server's entry
      // back into the emptied cache.
      if (!runtime.isCurrent()) return
      change(
        key,
        'reading' in answer
          ? { progress: answer.reading }
          : { stats: answer, fetchedAt: Date.now(), isLoading: false, progress: null, error: null },
      )
    } while ('reading' in answer)
  } catch (error) {
    if (runtime.isCurrent()) change(key, { isLoading: false, progress: null, error: explainFailure(error) })
  }
}

export function useUsageStats(range: UsageRange, scope: UsageScope): { entry: UsageEntry; refresh: () => void } {
  // "Last 7 days" are others after midnight.
  const today = dayKey(new Date(useMinuteClock()))
  // The scope is compared by its content, so a caller may pass a new object at each render without
  // causing a load.
  const key = JSON.stringify([getRuntimeKey(), today, range, scope])
  const entry = useUsageStatsStore((state) => state.entries[key])
  useEffect(() => {
    const held = useUsageStatsStore.getState().entries[key]
    if (!held || Date.now() - held.fetchedAt > freshTime) void load(key, range, scope)
    // oxlint-disable-next-line react/exhaustive-deps -- the key names the range and the scope
  }, [key])
  // A refresh ignores the age of the entry, but does nothing while a load is running.
  return { entry: entry ?? nothingYet, refresh: () => void load(key, range, scope) }
}

registerRuntimeReset('caches', () => useUsageStatsStore.setState({ entries: {} }))
