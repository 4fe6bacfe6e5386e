import { recordStartupTrace } from '../../runtime/startup-trace'
import { changeDirectoryConfig, getDirectoryConfig, useConfigStore } from '../config-store'
import type { DirectoryConfigEntry } from '../directory-config'
import { directoryKeyOf } from '../directory-key'
import { loadProviders } from '../models/load-providers'
import { isCatalogueFresh, type CatalogueKind } from './catalogue-freshness'
import { loadAgents } from './load-agents'

type ActivateOptions = {
  /** The model that the user chose goes along to the new folder. */
  preserveManualModel?: boolean
}

/** Moves the store to another folder: shows what is known there at once, and reads what is missing or old. */
export async function activateDirectory(directory: string | null | undefined, options: ActivateOptions = {}): Promise<void> {
  const directoryKey = directoryKeyOf(directory)
  if (!directoryKey) {
    recordStartupTrace('activateDirectory:skippedUnknownDirectory', { directory })
    return
  }
  makeDirectoryActive(directoryKey, options)
  const { isConnected, providers, agents } = useConfigStore.getState()
  if (!isConnected) return
  await Promise.all([
    refresh('providers', directoryKey, providers.length > 0, loadProviders),
    refresh('agents', directoryKey, agents.length > 0, loadAgents),
  ])
}

const traceNames = { providers: 'Providers', agents: 'Agents' }

/** Waits only for lists of which there is nothing to show yet. */
async function refresh(
  kind: CatalogueKind,
  directory: string,
  isKnown: boolean,
  load: (options: { directory: string; source: string }) => Promise<unknown>,
): Promise<void> {
  if (!isKnown) {
    await load({ directory, source: 'activateDirectory' })
  } else if (isCatalogueFresh(kind, directory)) {
    recordStartupTrace(`activateDirectory:${kind}Fresh`, { directory })
  } else {
    recordStartupTrace(`activateDirectory:refresh${traceNames[kind]}Background`, { directory })
    void load({ directory, source: 'activateDirectory:refresh' })
  }
}

/** Brings the folder's entry to the top of the state, without asking anybody. */
export function makeDirectoryActive(directoryKey: string, { preserveManualModel = false }: ActivateOptions = {}): void {
  const left = useConfigStore.getState()
  if (left.activeDirectoryKey === directoryKey) return
  if (preserveManualModel) changeDirectoryConfig(directoryKey, (entry) => carryOver(left, entry))
  useConfigStore.setState((state) => ({ ...getDirectoryConfig(directoryKey, state), activeDirectoryKey: directoryKey }))
}

/** The user's model with its variant; else at least the variant that they chose. */
function carryOver(from: DirectoryConfigEntry, to: DirectoryConfigEntry): Partial<DirectoryConfigEntry> {
  const { currentProviderId, currentModelId, currentVariantSelection, selectionSource } = from
  if (selectionSource === 'manual' && currentProviderId && currentModelId) {
    return { currentProviderId, currentModelId, currentVariantSelection, selectionSource }
  }
  const { override } = currentVariantSelection
  if (override === undefined) return {}
  return { currentVariantSelection: { override, inherited: to.currentVariantSelection.inherited ?? to.currentVariant } }
}
