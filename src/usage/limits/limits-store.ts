import { useEffect } from 'react'
import { create } from 'zustand'
import { type LimitProvider, limitProviders, type ProviderLimits, providerLimits } from '../../contract/usage'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { loadSettings, updateSettings } from '../../runtime/settings/settings-record'
import { registerRuntimeReset } from '../../runtime/switch-reset'

type ReadLimits = Extract<ProviderLimits, { state: 'read' }>

export type LimitsEntry = {
  isLoading: boolean
  /** The last figures. They stay beside a failure. */
  limits: ReadLimits | null
  failure: Extract<ProviderLimits, { state: 'failed' }>['reason'] | 'server' | null
}

type LimitsState = {
  /** Null until they are listed. */
  providers: readonly LimitProvider[] | null
  /** The providers whose limits the work status shows. Null: all. */
  watched: readonly string[] | null
  /** The models, by provider, whose own limits it shows. Missing: all. */
  watchedModels: Readonly<Record<string, string[]>>
  hasFailed: boolean
  entries: Readonly<Record<string, LimitsEntry>>
}

const initial: LimitsState = { providers: null, watched: null, watchedModels: {}, hasFailed: false, entries: {} }

export const useLimitsStore = create<LimitsState>()(() => initial)

const nothingYet: LimitsEntry = { isLoading: false, limits: null, failure: null }

function change(id: string, entry: Partial<LimitsEntry>): void {
  useLimitsStore.setState(({ entries }) => ({ entries: { ...entries, [id]: { ...nothingYet, ...entries[id], ...entry } } }))
}

/** Providers that can be asked come first. Later on none moves while somebody works on it. */
function arrange(listed: readonly LimitProvider[]): readonly LimitProvider[] {
  const held = useLimitsStore.getState().providers
  if (held) return held.flatMap(({ id }) => listed.find((provider) => provider.id === id) ?? [])
  return listed.toSorted((one, other) => Number(other.source !== null) - Number(one.source !== null))
}

/** A browser has few connections to a server, and the chat needs them, too. */
const sideBySide = 2
const refreshTime = 180_000
/** Whoever comes back sooner finds what was read. */
const freshTime = 60_000

/** By provider. What an earlier one brings is that of another key. */
const lastReadings = new Map<string, { beganAt: number }>()

async function readLimits(id: string, isFresh: boolean): Promise<void> {
  if (useLimitsStore.getState().entries[id]?.isLoading) return
  if (!isFresh && Date.now() - (lastReadings.get(id)?.beganAt ?? 0) < freshTime) return
  const runtime = captureRuntime()
  const reading = { beganAt: Date.now() }
  lastReadings.set(id, reading)
  change(id, { isLoading: true })
  const query = isFresh ? { fresh: 'true' } : undefined
  const result = await callServer(`/api/quota/${encodeURIComponent(id)}`, providerLimits, { query }).catch(() => null)
  if (!runtime.isCurrent() || lastReadings.get(id) !== reading) return
  if (result?.state === 'read') change(id, { isLoading: false, limits: result, failure: null })
  else if (result?.state === 'missing') change(id, nothingYet)
  else change(id, { isLoading: false, failure: result?.reason ?? 'server' })
}

/** Asks only the server: which providers there are, and which it has a key for. */
export async function listLimitProviders(): Promise<void> {
  const runtime = captureRuntime()
  const listed = await callServer('/api/quota', limitProviders).catch(() => null)
  // Only now: they hold what the user has chosen while the list was on its way.
  const settings = listed && (await loadSettings().catch(() => null))
  if (!runtime.isCurrent()) return
  if (!listed || !settings) return useLimitsStore.setState({ hasFailed: true })
  const { usageDropdownProviders: watched = null, usageSelectedModels: watchedModels = {} } = settings
  useLimitsStore.setState({ providers: arrange(listed.providers), watched, watchedModels, hasFailed: false })
}

/** `isFresh`: not what was read a moment ago. */
export async function refreshLimits(ids: readonly string[], isFresh: boolean): Promise<void> {
  const runtime = captureRuntime()
  const waiting = ids.values()
  await Promise.all(
    Array.from({ length: sideBySide }, async () => {
      for (const id of waiting) if (runtime.isCurrent()) await readLimits(id, isFresh)
    }),
  )
}

export function isWatched({ watched }: Pick<LimitsState, 'watched'>, id: string): boolean {
  return watched?.includes(id) ?? true
}

export function isModelWatched({ watchedModels }: Pick<LimitsState, 'watchedModels'>, id: string, model: string): boolean {
  return watchedModels[id]?.includes(model) ?? true
}

function withChoice(names: readonly string[], name: string, isWanted: boolean): string[] {
  const others = names.filter((other) => other !== name)
  return isWanted ? [...others, name] : others
}

/** Whether the work status shows the provider. */
export function setWatched(id: string, isWanted: boolean): void {
  const { providers, watched } = useLimitsStore.getState()
  const next = withChoice(watched ?? providers?.map((provider) => provider.id) ?? [], id, isWanted)
  useLimitsStore.setState({ watched: next })
  void updateSettings({ usageDropdownProviders: next })
}

/** Whether it also shows the limits that hold for this model only. */
export function setModelWatched(id: string, model: string, isWanted: boolean): void {
  const { entries, watchedModels } = useLimitsStore.getState()
  const all = entries[id]?.limits?.limits.flatMap((limit) => limit.model ?? []) ?? []
  const next = { ...watchedModels, [id]: withChoice(watchedModels[id] ?? all, model, isWanted) }
  useLimitsStore.setState({ watchedModels: next })
  void updateSettings({ usageSelectedModels: next })
}

/** Null: what was given before is forgotten. Rejects when the server doesn't have the change. */
export async function changeAccess(id: string, access: { key: string } | { signIn: true } | null): Promise<void> {
  const runtime = captureRuntime()
  const call = { method: access ? 'PUT' : 'DELETE', body: access ?? undefined }
  const { providers } = await callServer(`/api/quota/${encodeURIComponent(id)}/access`, limitProviders, call)
  if (!runtime.isCurrent()) return
  useLimitsStore.setState({ providers: arrange(providers) })
  // Figures of another account would be wrong from here on.
  lastReadings.delete(id)
  change(id, nothingYet)
  if (providers.some((provider) => provider.id === id && provider.source)) await readLimits(id, true)
}

/** Keeps the limits of these providers as they are while somebody looks at them. */
export function useFreshLimits(ids: readonly string[]): void {
  const key = ids.join()
  useEffect(() => {
    const read = () => void refreshLimits(key.split(',').filter(Boolean), false)
    const refresh = () => {
      if (document.visibilityState !== 'visible') return
      void listLimitProviders()
      read()
    }
    read()
    const timer = setInterval(refresh, refreshTime)
    document.addEventListener('visibilitychange', refresh)
    return () => {
      clearInterval(timer)
      document.removeEventListener('visibilitychange', refresh)
    }
  }, [key])
}

registerRuntimeReset('caches', () => {
  lastReadings.clear()
  useLimitsStore.setState(initial)
})
