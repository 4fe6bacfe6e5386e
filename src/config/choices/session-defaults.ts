/*
 * Brings the user's settings for new sessions into the configuration store and, while no session
 * is open and neither agent nor model was picked by hand, moves the window's agent and model to
 * them. Loading notes the runtime and the store's state, waits for the record, publishes it and
 * only then follows it, because following reads the defaults back out of the store. A record that
 * arrives after the server has changed is dropped.
 */
import type { SettingsRecord } from '../../contract/settings'
import { captureRuntime, type RuntimeGuard } from '../../runtime/runtime-guard'
import { loadSettings } from '../../runtime/settings/settings-record'
import { recordStartupTrace } from '../../runtime/startup-trace'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { applyDefaultModelAgentSelection, readSessionBeginning } from './apply-defaults'
import { changeDirectoryConfig, useConfigStore, type ConfigState, type SettingsFields } from '../config-store'
import { getProjectDefaults } from './project-defaults'

/** Reads what the user set for new sessions. Answers false when the settings can't be had; the store then stays as it is. */
export async function loadSessionDefaults(): Promise<boolean> {
  const runtime = captureRuntime()
  // Taken ahead of the wait, so that toSessionDefaults can tell a default edited meanwhile from
  // one left alone.
  const before = useConfigStore.getState()
  const record = await readSessionDefaults(runtime)
  if (!record || !runtime.isCurrent()) return false

  useConfigStore.setState((state) => ({
    ...toSessionDefaults(record, before, state),
    configRuntimeKey: runtime.runtimeKey,
    settingsDefaultsLoaded: true,
  }))
  if (followsDefaults(useConfigStore.getState())) followSessionDefaults()
  recordStartupTrace('config.defaults:published')
  return true
}

function followSessionDefaults(): void {
  const state = useConfigStore.getState()
  const { activeDirectoryKey, agents, settingsDefaultAgent, settingsDefaultModel, currentVariantSelection } = state
  const projectDefaults = getProjectDefaults(activeDirectoryKey)
  // Without agents there is no beginning to read; the agent then comes from the project's default,
  // or failing that from the user's.
  const beginning = agents.length > 0 ? readSessionBeginning(activeDirectoryKey).agentName : undefined
  const currentAgentName = beginning ?? projectDefaults.projectDefaultAgent ?? settingsDefaultAgent
  const isOtherAgent = currentAgentName !== undefined && currentAgentName !== state.currentAgentName
  if (isOtherAgent) changeDirectoryConfig(activeDirectoryKey, { currentAgentName })
  // Another agent may bring its own model.
  const mayBringModel = projectDefaults.projectDefaultModel || settingsDefaultModel || (isOtherAgent && beginning)
  // An override of null is a choice as well, so only undefined lets the defaults in. With no
  // default model and no new agent from the beginning, the present model stays.
  if (mayBringModel && currentVariantSelection.override === undefined) applyDefaultModelAgentSelection(projectDefaults)
}

/** No session is open, and the user has chosen neither agent nor model for the next one. */
export function followsDefaults({ selectionSource, agentSelectionSource }: ConfigState): boolean {
  return !useSessionUiStore.getState().currentSessionId && selectionSource === 'auto' && agentSelectionSource === 'auto'
}

/**
 * A failed read is traced and ends as null, so the caller answers false instead of throwing.
 */
async function readSessionDefaults(runtime: RuntimeGuard): Promise<SettingsRecord | null> {
  const start = performance.now()
  recordStartupTrace('config.defaults:start')
  let record: SettingsRecord | null = null
  let source = 'settings'
  try {
    record = await loadSettings()
    if (!record) source = 'settings-unavailable'
  } catch (error) {
    source = 'error'
    recordStartupTrace('config.defaults:error', { error: String(error) })
  }
  // Outranks success and error alike: only the source 'settings' hands the record on.
  if (!runtime.isCurrent()) source = 'stale'
  recordStartupTrace('config.defaults:end', {
    source,
    durationMs: Math.round(performance.now() - start),
    hasDefaultModel: Boolean(record?.defaultModel),
    hasDefaultAgent: Boolean(record?.defaultAgent),
  })
  return source === 'settings' ? record : null
}

/** What the user changed in this window while the record was on its way stays. */
function toSessionDefaults(record: SettingsRecord, before: ConfigState, now: ConfigState): SettingsFields {
  type UserDefault = 'settingsDefaultModel' | 'settingsDefaultVariant' | 'settingsDefaultAgent'
  // Compares the store before and after the wait. If the default agent was 'plan' and is 'build'
  // by now, 'build' stays whatever the record says; clearing it counts as an edit too. If it is
  // unchanged, ' plan ' from the record becomes 'plan', and blank text becomes undefined.
  const keepEdit = (field: UserDefault, read: string | undefined) => (now[field] === before[field] ? read?.trim() || undefined : now[field])
  return {
    settingsDefaultModel: keepEdit('settingsDefaultModel', record.defaultModel),
    settingsDefaultVariant: keepEdit('settingsDefaultVariant', record.defaultVariant),
    settingsDefaultAgent: keepEdit('settingsDefaultAgent', record.defaultAgent),
    settingsGitmojiEnabled: record.gitmojiEnabled ?? false,
    settingsDefaultFileViewerPreview: record.defaultFileViewerPreview ?? true,
    settingsMessageStreamTransport: record.messageStreamTransport ?? now.settingsMessageStreamTransport,
  }
}
