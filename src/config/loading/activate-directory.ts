import type { TranslationKey } from '../../i18n/translate'
import { recordStartupTrace } from '../../runtime/startup-trace'
import { notify } from '../../sessions/notify'
import { formatAgentLabel } from '../agent-labels'
import { withDefaultAgent } from '../choices/apply-defaults'
import { changeDirectoryConfig, getDirectoryConfig, useConfigStore } from '../config-store'
import type { DirectoryConfigEntry } from '../directory-config'
import { directoryKeyOf } from '../directory-key'
import { loadProviders } from '../models/load-providers'
import { isCatalogueFresh, isCatalogueRead, type CatalogueKind } from './catalogue-freshness'
import { isAgentMissing, loadAgents } from './load-agents'

type ActivateOptions = {
  /** The model and agent that the user chose go along to the new folder. */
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
  if (options.preserveManualModel) await leaveMissingAgent(directoryKey)
}

/** An agent that came along may be one that only the other checkout has. What takes its place may be allowed more. */
async function leaveMissingAgent(directoryKey: string): Promise<void> {
  const { currentAgentName: missing } = getDirectoryConfig(directoryKey)
  const isLeft = await isAgentMissing(missing, directoryKey)
  if (!isLeft || getDirectoryConfig(directoryKey).currentAgentName !== missing) return
  changeDirectoryConfig(directoryKey, (entry) => withDefaultAgent(entry, directoryKey))
  tellOtherAgent('chat.modelControls.agentNotHere', directoryKey)
}

/** The folder's agent has taken the place of the one that the user chose. */
export function tellOtherAgent(title: TranslationKey, directoryKey = useConfigStore.getState().activeDirectoryKey): void {
  const { agents, currentAgentName } = getDirectoryConfig(directoryKey)
  const agent = formatAgentLabel(agents, currentAgentName)
  notify('warning', title, { key: 'chat.modelControls.otherAgent', params: { agent } })
}

const traceNames = { providers: 'Providers', agents: 'Agents' }

/** Waits only for lists of which there is nothing to show yet, or which have changed: what is chosen by them would be out of date. */
async function refresh(
  kind: CatalogueKind,
  directory: string,
  isKnown: boolean,
  load: (options: { directory: string; source: string }) => Promise<unknown>,
): Promise<void> {
  if (!isKnown || !isCatalogueRead(kind, directory)) {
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
  if (preserveManualModel) changeDirectoryConfig(directoryKey, (entry) => carryOver(left, entry, directoryKey))
  useConfigStore.setState((state) => ({ ...getDirectoryConfig(directoryKey, state), activeDirectoryKey: directoryKey }))
}

/**
 * The user's agent and model with its variant; else at least the variant that they chose. Whoever chose no agent sees the default one, and
 * not what a session in the other folder used last.
 */
function carryOver(from: DirectoryConfigEntry, to: DirectoryConfigEntry, directoryKey: string): Partial<DirectoryConfigEntry> {
  const { currentAgentName, agentSelectionSource } = from
  const model = carryModel(from, to)
  if (agentSelectionSource === 'manual' && currentAgentName) return { ...model, currentAgentName, agentSelectionSource }
  return { ...model, ...withDefaultAgent({ ...to, ...model }, directoryKey) }
}

function carryModel(from: DirectoryConfigEntry, to: DirectoryConfigEntry): Partial<DirectoryConfigEntry> {
  const { currentProviderId, currentModelId, currentVariantSelection, selectionSource, agentSelectionSource } = from
  // A model that nobody chose may have come with the agent.
  if ((selectionSource === 'manual' || agentSelectionSource === 'manual') && currentProviderId && currentModelId) {
    return { currentProviderId, currentModelId, currentVariantSelection, selectionSource }
  }
  const { override } = currentVariantSelection
  if (override === undefined) return {}
  return { currentVariantSelection: { override, inherited: to.currentVariantSelection.inherited ?? to.currentVariant } }
}
