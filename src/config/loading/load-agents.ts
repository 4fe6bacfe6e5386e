/*
 * Fetches a folder's agent list through the OpenCode client and writes it into the config store,
 * where the folder's selection is derived again from the new list. A request passes through
 * shareLoad into a loop that repeats the load while the folder's invalidation counter moves, and
 * the accepted answer ends in applyAgents. The module-level maps carry the state between calls:
 * loads under way, invalidation counters and the last error of each folder. Whoever knows that the
 * agents changed has to invalidate before loading, as isAgentMissing does, so that a load already
 * running does not settle on the old list.
 */
import { opencodeClient } from '../../runtime/opencode/client'
import { isDecided } from '../../runtime/opencode/errors'
import type { AgentRecord } from '../../runtime/opencode/records'
import { traceStartupStep } from '../../runtime/startup-trace'
import { readOpenCodeDefaults, rederiveSelection } from '../choices/apply-defaults'
import { getProjectDefaults } from '../choices/project-defaults'
import { followsDefaults, loadSessionDefaults } from '../choices/session-defaults'
import { selectAgentsForDirectory } from '../config-reads'
import { changeDirectoryConfig, useConfigStore } from '../config-store'
import { directoryKeyOf } from '../directory-key'
import { getSyncedDirectoryConfig } from '../opencode-configs'
import { describeRequest, loadWithRetries, requestKeyOf, shareLoad, type CatalogueRequest, type LoadOptions } from './catalogue-load'
import {
  cacheRetryDelay,
  cacheRetrySource,
  getCatalogueGeneration,
  markCatalogueOutdated,
  rememberLoadedCatalogue,
  shouldHoldAnswer,
} from './catalogue-freshness'
import { checkProjectConfig } from './project-config-errors'

const running = new Map<string, Promise<boolean>>()
/** By request: raised when agents changed. What was asked before is then asked again. */
const invalidations = new Map<string, number>()
/** By folder: why its agents could not be read. */
const lastErrors = new Map<string, string>()

/**
 * Null means that no load has failed since the last one that was applied. A held answer leaves an
 * earlier error in place.
 */
export function getLastAgentsError(directoryKey: string): string | null {
  return lastErrors.get(directoryKey) ?? null
}

/** Reads the agents of a folder and makes its automatic choices anew. False when that failed; the agents known before stay. */
export async function loadAgents(options: LoadOptions = {}): Promise<boolean> {
  const request = describeRequest('loadAgents', options)
  if (!request) return false
  return shareLoad(running, request, options, () => loadUntilSettled(request))
}

/** Whoever waits gets the answer that holds: agents that changed meanwhile are read once more. */
async function loadUntilSettled(request: CatalogueRequest): Promise<boolean> {
  for (;;) {
    // The counter is remembered before the load starts. If it is undefined here and an
    // invalidation sets it to 1 meanwhile, the two differ, the result is dropped and the next
    // round starts from 1. After a runtime switch the loop ends even if the counter moved.
    const invalidation = invalidations.get(request.requestKey)
    const isUnchanged = () => invalidations.get(request.requestKey) === invalidation
    const isLoaded = await load(request, () => request.runtime.isCurrent() && isUnchanged())
    if (isUnchanged() || !request.runtime.isCurrent()) return isLoaded
  }
}

async function load(request: CatalogueRequest, isCurrent: () => boolean): Promise<boolean> {
  const { directoryKey, runtime, trace, traceData } = request
  const start = performance.now()
  // Taken before the request goes out, because the answer may be older than changes that happen
  // while it is under way.
  const generation = getCatalogueGeneration()
  trace('start')
  try {
    const agents = await loadWithRetries(request, { isCurrent }, async (attempt) => {
      if (getSyncedDirectoryConfig(directoryKey)) trace('syncConfigHit')
      const read = () => opencodeClient.listAgents(directoryKey)
      const [listed, areDefaultsRead] = await Promise.all([
        traceStartupStep('loadAgents:api', read, { ...traceData, attempt }),
        loadSessionDefaults(),
      ])
      // A failed read of the defaults matters only while the store has none from earlier. The
      // throw then fails the whole attempt, even though the agents arrived, since applyAgents
      // would choose without the defaults.
      if (!areDefaultsRead && !useConfigStore.getState().settingsDefaultsLoaded) {
        throw new Error('Session defaults are not available yet')
      }
      return listed
    })
    // An empty list is truthy and goes on; only a load without a result stops here, and it records
    // no error.
    if (!agents) return false
    // A held answer counts as success, but the store is not touched. A fresh load follows after
    // the delay, unless the runtime was switched by then.
    if (shouldHoldAnswer('agents', directoryKey, agents.length)) {
      trace('heldAgainstCache', { agents: agents.length })
      setTimeout(() => {
        if (runtime.isCurrent()) void loadAgents({ directory: directoryKey, source: cacheRetrySource, fresh: true })
      }, cacheRetryDelay)
      return true
    }
    applyAgents(directoryKey, agents)
    rememberLoadedCatalogue('agents', directoryKey, generation, { agents })
    lastErrors.delete(directoryKey)
    // Agents come also when OpenCode passes over what is written about them.
    void checkProjectConfig(directoryKey)
    trace('end', { durationMs: Math.round(performance.now() - start), agents: agents.length })
    return true
  } catch (error) {
    if (!isDecided(error)) console.error('[ConfigStore] Failed to load agents:', error)
    lastErrors.set(directoryKey, error instanceof Error ? error.message : String(error))
    // Awaited here, unlike after a success, so the check of the configuration files is over when
    // the caller gets false. It catches its own errors and cannot turn that false into a
    // rejection.
    await checkProjectConfig(directoryKey)
    trace('error', { error: String(error) })
    return false
  }
}

function applyAgents(directoryKey: string, agents: AgentRecord[]): void {
  const projectDefaults = getProjectDefaults(directoryKey)
  const state = useConfigStore.getState()
  // Judged from the store before the entry changes. It matters only for an empty list.
  const isUntouched = directoryKey === state.activeDirectoryKey && followsDefaults(state)
  changeDirectoryConfig(directoryKey, (entry) => {
    const listed = { agents, agentsLoaded: true, ...readOpenCodeDefaults(getSyncedDirectoryConfig(directoryKey)) }
    const hasVariant = entry.currentVariantSelection.override !== undefined
    // With agents listed, the selection is always derived again. With none, this happens only in
    // the active folder, if it follows the defaults and has no variant override. The new list is
    // laid over the entry first, so the choice is made from the new agents, and the agent name is
    // cleared last so that no derived name survives an empty list.
    const mayChoose = agents.length > 0 || (isUntouched && !hasVariant)
    return {
      ...listed,
      ...(mayChoose && rederiveSelection({ ...entry, ...listed }, projectDefaults)),
      ...(agents.length === 0 && { currentAgentName: undefined }),
    }
  })
}

/** Asks OpenCode before it says so: the agent may be so new that this window doesn't know it yet. */
export async function isAgentMissing(name: string | undefined, directory: string | null | undefined): Promise<boolean> {
  const isUnlisted = () => {
    const agents = selectAgentsForDirectory(useConfigStore.getState(), directory)
    // An empty list proves nothing about a name, so it does not count as missing.
    return name !== undefined && agents.length > 0 && !agents.some((agent) => agent.name === name)
  }
  if (!isUnlisted()) return false
  invalidateAgentCache(directory)
  await loadAgents({ directory, source: 'missingAgent', fresh: true })
  // Looks into the store again. After a failed load the earlier list is still there, and the
  // answer stays true.
  return isUnlisted()
}

/** The agents of the folder, or of the active one, changed: loads under way read them again. */
export function invalidateAgentCache(directory?: string | null): void {
  const directoryKey = directoryKeyOf(directory ?? useConfigStore.getState().activeDirectoryKey)
  if (!directoryKey) return
  const requestKey = requestKeyOf(directoryKey)
  // Has to be the key under which loadUntilSettled looks up the counter. The value is only
  // compared for equality, so any step up makes a running load read again.
  invalidations.set(requestKey, (invalidations.get(requestKey) ?? 0) + 1)
  markCatalogueOutdated('agents', directoryKey)
  opencodeClient.invalidateAgentList(directoryKey)
}
