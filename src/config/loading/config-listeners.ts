/*
 * Connects the configuration store to what happens elsewhere in the window: configuration notices,
 * folder changes, routing, and settings synced from outside. Importing the module in a browser
 * installs everything once, and the subscriptions are never taken back. A folder change first
 * fills empty lists from the cache and then activates the folder, so there can be something to
 * show while the loads run.
 */
import { opencodeClient } from '../../runtime/opencode/client'
import type { SettingsSyncedNotice } from '../../runtime/settings/setting-bindings'
import { recordStartupTrace } from '../../runtime/startup-trace'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { applyOpenCodeConfigDefaults } from '../choices/apply-defaults'
import { dropStaleAutoSelection } from '../choices/choose-agent'
import { loadSessionDefaults } from '../choices/session-defaults'
import { noticeConcernsScope, subscribeConfigChange } from '../config-changes'
import { useConfigStore } from '../config-store'
import { directoryKeyOf } from '../directory-key'
import { useRoutingStore } from '../models/routing-store'
import { subscribeDirectoryConfig } from '../opencode-configs'
import { activateDirectory } from './activate-directory'
import { hydrateFromCatalogCache } from './catalogue-freshness'
import { invalidateAgentCache, loadAgents } from './load-agents'

// What the configuration store follows, for as long as the page lives.

export function installConfigListeners(): void {
  // The subscription to folders below reports changes only, so the folder that is already active
  // is filled here.
  hydrateFromCatalogCache(useConfigStore.getState().activeDirectoryKey)

  subscribeConfigChange(async (notice) => {
    // Comes before the check of the scope, because a notice that doesn't concern agents also makes
    // the cached configuration outdated.
    opencodeClient.clearConfigCache()
    if (!noticeConcernsScope(notice, 'agents')) return
    invalidateAgentCache()
    await loadAgents({ source: 'configChange:agents' })
  })

  subscribeDirectoryConfig((directory, config) => applyOpenCodeConfigDefaults(directory, 'syncConfig', config))

  useDirectoryStore.subscribe(({ currentDirectory }, { currentDirectory: previous }) => {
    const directoryKey = directoryKeyOf(currentDirectory)
    // Compares normalised keys, so two spellings of one folder don't activate it again.
    if (directoryKey === directoryKeyOf(previous)) return
    recordStartupTrace('directoryStore:changed', { previous, next: currentDirectory })
    if (directoryKey) hydrateFromCatalogCache(directoryKey)
    // A new session that is being written stays where it is when a project is opened or closed, and so does what was chosen for it.
    const { open, directoryOverride } = useSessionUiStore.getState().newSessionDraft
    // With a draft open in /shop and the window moving to /blog, this is true and the manual model
    // is preserved.
    const isLeftBehind = open && directoryKeyOf(directoryOverride) !== directoryKey
    void activateDirectory(currentDirectory, { preserveManualModel: isLeftBehind })
  })

  useRoutingStore.subscribe(dropStaleAutoSelection)
  useUIStore.subscribe((state, previous) => {
    if (state.routingFeatureAvailable !== previous.routingFeatureAvailable) dropStaleAutoSelection()
  })
  useConfigStore.subscribe((state, previous) => {
    // Reacts only to the step from not loaded to loaded, not to each later change of the store.
    if (state.settingsDefaultsLoaded && !previous.settingsDefaultsLoaded) dropStaleAutoSelection()
  })
}

if (typeof window !== 'undefined') {
  installConfigListeners()
  // Another window may have changed what new sessions begin with. The start reads that by itself.
  window.addEventListener('morvalen:settings-synced', (event) => {
    if (!(event as CustomEvent<SettingsSyncedNotice>).detail.bootstrap) void loadSessionDefaults()
  })
}
