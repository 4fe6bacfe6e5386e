import { useEffect, useSyncExternalStore } from 'react'
import { fetchOtherTexts } from '../i18n/i18n-store'
import { pause } from '../lib/pause'
import { importAnyway } from './missed-files'

// Code that the first screen can be drawn without: it is fetched once the window is ready, or sooner when somebody needs it.
// For a module that is one view, see late-view.tsx.

export type LateModule<Module> = {
  /** Null until it has arrived. */
  get(): Module | null
  /** Never fails: without the module it answers null, and the next call tries again. */
  load(): Promise<Module | null>
  subscribe(onArrival: () => void): () => void
}

const waiting: LateModule<unknown>[] = []
let hasBegun = false

/** `isUrgent`: it is fetched before all others. `isOnDemand`: it is only fetched when somebody asks for it. */
export function lateModule<Module>(importModule: () => Promise<Module>, { isUrgent = false, isOnDemand = false } = {}): LateModule<Module> {
  let module: Module | null = null
  let loading: Promise<Module | null> | null = null
  const listeners = new Set<() => void>()
  async function fetchModule() {
    try {
      // With the texts, so that no view is drawn in English for a moment.
      const [fetched] = await Promise.all([importAnyway(importModule), fetchOtherTexts()])
      module = fetched
    } catch (error) {
      // A page that is left breaks off its requests. It is gone before this is said.
      setTimeout(() => console.warn('A part of the window could not be loaded:', error), 500)
      loading = null
      if (!waiting.includes(late)) waiting.push(late)
      return null
    }
    listeners.forEach((listener) => listener())
    return module
  }
  const late: LateModule<Module> = {
    get: () => module,
    load: () => (loading ??= fetchModule()),
    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
  if (isOnDemand) return late
  if (hasBegun) void late.load()
  else waiting[isUrgent ? 'unshift' : 'push'](late)
  return late
}

/**
 * Every page calls it when its start is over, and again when its server is back: what failed waits for that. One after the other,
 * so that keys and presses get in between.
 */
export async function fetchLateModules(): Promise<void> {
  hasBegun = true
  for (const late of waiting.splice(0)) await late.load()
}

/** In milliseconds. */
const untilNextTry = 1_000

/** For what waits until it is done, however long the server is away. */
export async function loadAnyway<Module>(late: LateModule<Module>): Promise<Module> {
  for (;;) {
    const module = await late.load()
    if (module) return module
    await pause(untilNextTry)
  }
}

/** The module, or null until it is there. While `isNeeded` it does not wait for its turn. */
export function useLateModule<Module>(late: LateModule<Module>, isNeeded = false): Module | null {
  useEffect(() => {
    if (isNeeded) void late.load()
  }, [late, isNeeded])
  return useSyncExternalStore(late.subscribe, late.get)
}
