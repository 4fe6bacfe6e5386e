import { getRuntimeKey } from '../../runtime/endpoint'
import { recordStartupTrace } from '../../runtime/startup-trace'
import { changeDirectoryConfig, getDirectoryConfig } from '../config-store'
import type { ProviderRecord } from '../models/provider-records'
import { readCachedCatalogue, writeCachedCatalogue } from './catalogue-cache'

// How far the lists in the configuration store can be trusted: those of the cache, of OpenCode, and of an OpenCode that
// has only just started.

export type CatalogueKind = 'providers' | 'agents'

const freshTime = 60_000
export const cacheRetryDelay = 1_500
export const cacheRetrySource = 'catalogCache:retry'
/** An answer that stays short is true: models do go away. */
const mostHolds = 2

const keyOf = (kind: CatalogueKind, directoryKey: string) => JSON.stringify([getRuntimeKey(), directoryKey, kind])

// ---- lists that need not be read again

const freshUntil = new Map<string, number>()
/** Raised when lists became outdated: a load that began before says nothing about how they are now. */
let generation = 0

export function isCatalogueFresh(kind: CatalogueKind, directoryKey: string): boolean {
  return (freshUntil.get(keyOf(kind, directoryKey)) ?? 0) > Date.now()
}

/** Whether this window has read the list since the last change that it heard of. */
export function isCatalogueRead(kind: CatalogueKind, directoryKey: string): boolean {
  return freshUntil.has(keyOf(kind, directoryKey))
}

export function getCatalogueGeneration(): number {
  return generation
}

/** `generationAtStart`: as it was when the load began. */
export function rememberLoadedCatalogue(
  kind: CatalogueKind,
  directoryKey: string,
  generationAtStart: number,
  cached?: Parameters<typeof writeCachedCatalogue>[1],
): void {
  if (generationAtStart !== generation) return
  freshUntil.set(keyOf(kind, directoryKey), Date.now() + freshTime)
  if (cached) writeCachedCatalogue(directoryKey, cached)
}

/** Without a folder: everywhere. */
export function markCatalogueOutdated(kind: CatalogueKind, directoryKey?: string): void {
  generation += 1
  if (directoryKey !== undefined) freshUntil.delete(keyOf(kind, directoryKey))
  else for (const key of freshUntil.keys()) if (key.endsWith(`"${kind}"]`)) freshUntil.delete(key)
}

// ---- lists of the cache

/** What was taken from the cache and is not confirmed yet. */
const unconfirmed = new Map<string, { size: number; holds: number }>()

/** Fills the empty lists of a folder with those of the last visit. They count as not loaded. */
export function hydrateFromCatalogCache(directoryKey: string): void {
  if (!directoryKey) return
  const { providers: ownProviders, providersLoaded, agents: ownAgents, agentsLoaded } = getDirectoryConfig(directoryKey)
  const { providers = [], defaultProviders, agents = [] } = readCachedCatalogue(directoryKey)
  const takesProviders = providers.length > 0 && !providersLoaded && ownProviders.length === 0
  const takesAgents = agents.length > 0 && !agentsLoaded && ownAgents.length === 0
  if (!takesProviders && !takesAgents) return

  if (takesProviders) unconfirmed.set(keyOf('providers', directoryKey), { size: countModels(providers), holds: 0 })
  if (takesAgents) unconfirmed.set(keyOf('agents', directoryKey), { size: agents.length, holds: 0 })
  changeDirectoryConfig(directoryKey, {
    ...(takesProviders && { providers, ...(defaultProviders && { defaultProviders }) }),
    ...(takesAgents && { agents }),
  })
  recordStartupTrace('configCatalogCache:hydrated', {
    directoryKey,
    providers: takesProviders ? providers.length : 0,
    agents: takesAgents ? agents.length : 0,
  })
}

/**
 * Whether an answer is so short that OpenCode may not have read all its configuration yet. The fuller list of the cache
 * then stays for a moment, and OpenCode is asked again.
 */
export function shouldHoldAnswer(kind: CatalogueKind, directoryKey: string, size: number): boolean {
  const key = keyOf(kind, directoryKey)
  const cached = unconfirmed.get(key)
  if (cached && size < cached.size && cached.holds < mostHolds) {
    unconfirmed.set(key, { ...cached, holds: cached.holds + 1 })
    return true
  }
  unconfirmed.delete(key)
  return false
}

export function countModels(providers: readonly ProviderRecord[]): number {
  return providers.reduce((count, provider) => count + provider.models.length, 0)
}
