/*
 * Loads the providers and models of a folder into the config store and picks the folder's current
 * model from them. A load reads the catalogue, then either holds the answer back and asks again
 * later, or applies it and remembers it for the next start of the freshness checks. If it fails,
 * the known list stays, the user's default model may be chosen from it, and one later retry is
 * planned. Timers check the runtime before they load, so none acts for a server that was left.
 * Invalidating empties the lists but starts no load.
 */
import { opencodeClient } from '../../runtime/opencode/client'
import type { ProviderCatalog } from '../../runtime/opencode/configuration'
import { isDecided } from '../../runtime/opencode/errors'
import { traceStartupStep } from '../../runtime/startup-trace'
import { inheritVariant, readDefaultModel, readFallbackPreferences } from '../choices/apply-defaults'
import { changeDirectoryConfig, getDirectoryConfig, useConfigStore } from '../config-store'
import { isModelAvailable, resolveProviderSelection, selectDefaultModel } from '../choices/default-selection'
import type { DirectoryConfigEntry } from '../directory-config'
import { directoryKeyOf } from '../directory-key'
import {
  cacheRetryDelay,
  cacheRetrySource,
  countModels,
  getCatalogueGeneration,
  markCatalogueOutdated,
  rememberLoadedCatalogue,
  shouldHoldAnswer,
} from '../loading/catalogue-freshness'
import { describeRequest, loadWithRetries, shareLoad, type CatalogueRequest, type LoadOptions } from '../loading/catalogue-load'
import { ensureModelCatalogue } from './model-catalogue'
import { addListedModels } from './model-metadata'
import { findModel, joinProvidersAndModels } from './provider-records'

const running = new Map<string, Promise<void>>()
/**
 * Marks a load that `scheduleRetry` began. If that one fails too, no further retry follows.
 */
const retrySource = 'loadProviders:retry'
const retryDelay = 5_000

/** Reads the providers and models of a folder, and makes its automatic choice anew. Never fails: what was known stays. */
export async function loadProviders(options: LoadOptions = {}): Promise<void> {
  const request = describeRequest('loadProviders', options)
  if (!request) return
  return shareLoad(running, request, options, () => load(request, options.fresh))
}

async function load(request: CatalogueRequest, fresh = false): Promise<void> {
  const { directoryKey, source, runtime, trace, traceData } = request
  const start = performance.now()
  // Read before the request, so that the answer is remembered under the generation it was asked
  // in, even if the catalogue is marked outdated meanwhile.
  const generation = getCatalogueGeneration()
  trace('start')
  try {
    const catalogue = await loadWithRetries(request, runtime, (attempt) => {
      // Not awaited: the providers don't wait for the model catalogue.
      void ensureModelCatalogue()
      const read = () => opencodeClient.getProvidersForConfig(directoryKey, { fresh })
      return traceStartupStep('loadProviders:api', read, { ...traceData, attempt })
    })
    // Without a catalogue the load ends quietly: the store stays as it is, and no retry is
    // planned.
    if (!catalogue) return
    // Has to be read before `applyProviders`, as the comparison below needs the former objects.
    const before = getDirectoryConfig(directoryKey)
    const listed = readCatalogue(catalogue)
    // A held answer never reaches the store. The later load asks with `fresh`, and its source
    // tells it apart from an ordinary one.
    if (shouldHoldAnswer('providers', directoryKey, countModels(listed.providers))) {
      trace('heldAgainstCache', { providers: listed.providers.length })
      setTimeout(() => {
        if (runtime.isCurrent()) void loadProviders({ directory: directoryKey, source: cacheRetrySource, fresh: true })
      }, cacheRetryDelay)
      return
    }
    applyProviders(directoryKey, listed)
    const { providers, defaultProviders } = getDirectoryConfig(directoryKey)
    // Compares by identity what the store held before and holds now. A load that follows a held
    // answer counts as new in any case.
    const isNew = providers !== before.providers || defaultProviders !== before.defaultProviders || source === cacheRetrySource
    rememberLoadedCatalogue('providers', directoryKey, generation, isNew ? { providers, defaultProviders } : undefined)
    trace('end', {
      durationMs: Math.round(performance.now() - start),
      providers: providers.length,
      models: countModels(providers),
    })
  } catch (error) {
    // A decided error is only kept out of the console; the trace, the default model and the retry
    // follow all the same.
    if (!isDecided(error)) console.error('[ConfigStore] Failed to load providers:', error)
    trace('error', { error: String(error) })
    selectDefaultModelAfterFailure(directoryKey)
    if (source !== retrySource) scheduleRetry(request)
  }
}

type ListedProviders = Pick<DirectoryConfigEntry, 'providers' | 'defaultProviders'>

function readCatalogue({ providers, models, default: preset }: ProviderCatalog): ListedProviders {
  const joined = joinProvidersAndModels({ providers, models })
  // Searches only the preset's own provider, since two providers can list the same model id. A
  // preset that isn't listed leaves the defaults empty.
  const model =
    preset &&
    findModel(
      models.filter((one) => one.providerID === preset.providerID),
      preset.id,
    )
  return { providers: joined, defaultProviders: model ? { [model.providerID]: model.id } : {} }
}

function applyProviders(directoryKey: string, { providers, defaultProviders }: ListedProviders): void {
  const { settingsDefaultsLoaded } = useConfigStore.getState()
  const defaultModel = readDefaultModel(directoryKey)
  changeDirectoryConfig(directoryKey, (entry) => {
    // Only a choice made by hand is to be preserved. Until the settings are loaded no fallback is
    // allowed, because the user's default may not be known yet.
    const selection = resolveProviderSelection({
      ...defaultModel,
      providers,
      current: { providerId: entry.currentProviderId, modelId: entry.currentModelId, variant: entry.currentVariant },
      preserveCurrent: entry.selectionSource === 'manual',
      allowFallback: settingsDefaultsLoaded,
      fallbackPreferences: readFallbackPreferences(defaultProviders),
    })
    // Without a selection the current ids become empty texts. `selectedProviderId` is kept if
    // there is one; otherwise it takes the selection's provider, then the first listed.
    return {
      providers,
      providersLoaded: true,
      defaultProviders,
      currentProviderId: selection?.providerId ?? '',
      currentModelId: selection?.modelId ?? '',
      currentVariantSelection: inheritVariant(entry, selection?.variant, entry.selectionSource),
      selectedProviderId: entry.selectedProviderId || selection?.providerId || providers[0]?.id || '',
    }
  })
  const { modelsMetadata } = useConfigStore.getState()
  const metadata = addListedModels(modelsMetadata, providers)
  // The same object back means that nothing was added, and skipping the write spares the store's
  // subscribers an update.
  if (metadata !== modelsMetadata) useConfigStore.setState({ modelsMetadata: metadata })
}

/** OpenCode does not answer, but the list of an earlier time has the user's default model. */
function selectDefaultModelAfterFailure(directoryKey: string): void {
  const { activeDirectoryKey, settingsDefaultModel, settingsDefaultVariant } = useConfigStore.getState()
  // Other folders get no emergency choice.
  if (directoryKey !== activeDirectoryKey) return
  changeDirectoryConfig(directoryKey, (entry) => {
    const defaults = { defaultModel: settingsDefaultModel, defaultVariant: settingsDefaultVariant }
    const model = selectDefaultModel(entry.providers, defaults)
    const hasModel = entry.currentProviderId || entry.currentModelId
    // One of the two ids is enough to count as a choice, which is left alone. An empty change also
    // results if the default isn't in the known list, as after `invalidateProviderCache`.
    if (hasModel || !model || !isModelAvailable(entry.providers, model.providerId, model.modelId)) return {}
    return {
      currentProviderId: model.providerId,
      currentModelId: model.modelId,
      currentVariantSelection: inheritVariant(entry, model.variant, 'auto'),
      selectedProviderId: entry.selectedProviderId || model.providerId,
    }
  })
}

function scheduleRetry({ directoryKey, runtime }: CatalogueRequest): void {
  // Asked now and again after the delay: in those 5 seconds the server or folder may change, or
  // another load may succeed.
  const isWanted = () => {
    const { activeDirectoryKey } = useConfigStore.getState()
    return runtime.isCurrent() && activeDirectoryKey === directoryKey && !getDirectoryConfig(directoryKey).providersLoaded
  }
  if (!isWanted()) return
  setTimeout(() => {
    if (isWanted()) void loadProviders({ directory: directoryKey, source: retrySource })
  }, retryDelay)
}

/** Forgets the providers of a folder, or of all, so that the next load brings them anew. Choices stay. */
export function invalidateProviderCache(directory?: string | null): void {
  // No key means all folders.
  const directoryKey = directoryKeyOf(directory)
  markCatalogueOutdated('providers', directoryKey ?? undefined)
  const { activeDirectoryKey, directoryScoped } = useConfigStore.getState()
  // The active folder may also be among the scoped ones; the set keeps it from being cleared
  // twice.
  for (const key of directoryKey ? [directoryKey] : new Set([activeDirectoryKey, ...Object.keys(directoryScoped)])) {
    // The current ids aren't part of the change, so the choice outlasts the empty list.
    changeDirectoryConfig(key, { providers: [], providersLoaded: false, defaultProviders: {} })
  }
}
