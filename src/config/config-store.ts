import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { ConfigFault } from '../contract/config'
import { settings, type SettingValue } from '../contract/settings'
import { getRuntimeKey, isTransientRuntimeKey } from '../runtime/endpoint'
import { registerSettingBinding } from '../runtime/settings/settings-record'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { createSetters, type Setters } from '../shell/ui-state/ui-setters'
import { createWindowStorage } from '../shell/window-storage'
import { keepIfSame } from '../sync/same-content'
import { blankDirectoryConfig, directoryConfigFields, effectiveVariant, type DirectoryConfigEntry } from './directory-config'
import { joinPairs } from './join-pairs'
import type { ModelMetadata } from './models/model-metadata'
import { pickStoredChoices, readStoredChoices, type StoredChoices } from './choices/stored-choices'

// The one place that knows what OpenCode offers in each folder and what the next prompt will use. Here are the state and
// plain setters. What happens with it stands in files of its own:
//   load-providers, load-agents       read the catalogue of a folder
//   activate-directory                moves the store to another folder
//   choose-model, choose-agent        what the user picks
//   default-selection                 the rules for what nobody picked
//   connection-check, initialize-app  the start of a window

export type InitFailure = {
  step: 'openCodeUnavailable' | 'serverUnreachable' | 'loadAgents' | 'unexpected'
  message: string | null
}

type ConnectionState = {
  /** OpenCode was healthy when last asked. */
  isConnected: boolean
  /** OpenCode was healthy at least once in this window. */
  hasEverConnected: boolean
  connectionPhase: 'connecting' | 'reconnecting' | 'connected'
  lastDisconnectReason: 'health_check_unhealthy' | 'health_check_failed' | 'init_error' | null
  /** The start of the window is over. */
  isInitialized: boolean
  lastInitFailure: InitFailure | null
}

type Catalogue = {
  /** Empty: no folder. The fields of this folder's entry also stand at the top of the state. */
  activeDirectoryKey: string
  /** By folder. Write it with `changeDirectoryConfig`, which keeps the two alike. */
  directoryScoped: Record<string, DirectoryConfigEntry>
  /** Facts about models, by "provider/model". */
  modelsMetadata: ReadonlyMap<string, ModelMetadata>
  /** By folder: the file that OpenCode can't use. */
  projectConfigErrors: Record<string, ConfigFault>
}

/** Copies from the settings record that `loadSessionDefaults` brings. */
export type SettingsFields = {
  /** "provider/model" */
  settingsDefaultModel: string | undefined
  settingsDefaultVariant: string | undefined
  settingsDefaultAgent: string | undefined
  settingsGitmojiEnabled: boolean
  settingsDefaultFileViewerPreview: boolean
  settingsMessageStreamTransport: SettingValue<'messageStreamTransport'>
}

type SettingsReading = {
  /** The server whose settings were read last. */
  configRuntimeKey: string
  settingsDefaultsLoaded: boolean
}

/** The settings of dictation and speech output. They have the names and defaults of the settings record, and follow it by themselves. */
const voiceSettingKeys = [
  'dictationEnabled',
  'sttProvider',
  'sttServerUrl',
  'sttModel',
  'sttLocalModel',
  'sttLanguage',
  'voiceProvider',
  'speechRate',
  'speechPitch',
  'speechVolume',
  'browserVoice',
  'openaiVoice',
  'sayVoice',
  'openaiCompatibleUrl',
  'openaiCompatibleVoice',
  'openaiCompatibleTtsModel',
  'localTtsModelId',
  'localTtsVoiceId',
  'ttsInputMode',
  'ttsChunkedMode',
  'ttsFollowTextLanguage',
  'showMessageTTSButtons',
] as const
type VoiceSettingKey = (typeof voiceSettingKeys)[number]
type VoiceSettings = { [Key in VoiceSettingKey]: SettingValue<Key> }

type Fields = DirectoryConfigEntry & ConnectionState & Catalogue & SettingsFields & SettingsReading & VoiceSettings
export type ConfigState = Fields & Setters<SettingsFields & VoiceSettings>

const initialSettings: SettingsFields = {
  settingsDefaultModel: undefined,
  settingsDefaultVariant: undefined,
  settingsDefaultAgent: undefined,
  settingsGitmojiEnabled: settings.gitmojiEnabled.initial,
  settingsDefaultFileViewerPreview: settings.defaultFileViewerPreview.initial,
  settingsMessageStreamTransport: settings.messageStreamTransport.initial,
}

const initialVoice = Object.fromEntries(voiceSettingKeys.map((key) => [key, settings[key].initial])) as VoiceSettings

const initialFields: Fields = {
  ...blankDirectoryConfig,
  ...initialSettings,
  ...initialVoice,
  activeDirectoryKey: '',
  directoryScoped: {},
  modelsMetadata: new Map(),
  projectConfigErrors: {},
  configRuntimeKey: '',
  settingsDefaultsLoaded: false,
  isConnected: false,
  hasEverConnected: false,
  connectionPhase: 'connecting',
  lastDisconnectReason: null,
  isInitialized: false,
  lastInitFailure: null,
}

const storage = createWindowStorage<StoredChoices>({ directories: joinPairs })

export const useConfigStore = create<ConfigState>()(
  persist<ConfigState, [], [], StoredChoices>(
    (set) => ({
      ...initialFields,
      ...createSetters<SettingsFields & VoiceSettings>({ ...initialSettings, ...initialVoice }, set),
    }),
    {
      name: 'config-store',
      version: 1,
      storage,
      partialize: pickStoredChoices,
      merge: (stored, initial) => ({ ...initial, ...readStoredChoices(stored, getRuntimeKey()) }),
      onRehydrateStorage: () => (state) => state && storage.markSaved(pickStoredChoices(state)),
    },
  ),
)

// ---- the entries of the folders

export function getDirectoryConfig(key: string, state: Fields = useConfigStore.getState()): DirectoryConfigEntry {
  const entry = state.directoryScoped[key]
  if (entry) return entry
  return key === state.activeDirectoryKey ? pickDirectoryConfig(state) : blankDirectoryConfig
}

function pickDirectoryConfig(state: Fields): DirectoryConfigEntry {
  return Object.fromEntries(directoryConfigFields.map((field) => [field, state[field]])) as DirectoryConfigEntry
}

/** The variant in force follows by itself. */
type ChangedFields = Partial<Omit<DirectoryConfigEntry, 'currentVariant'>>
type DirectoryConfigChange = ChangedFields | ((entry: DirectoryConfigEntry) => ChangedFields)

/** The only way to change what is known of a folder or chosen in it. What stays the same keeps its identity. */
export function changeDirectoryConfig(key: string, change: DirectoryConfigChange): void {
  const changes = withDirectoryConfig(useConfigStore.getState(), key, change)
  if (Object.keys(changes).length > 0) useConfigStore.setState(changes)
}

/** The same as a part of a larger update; empty when nothing changes. */
export function withDirectoryConfig(state: ConfigState, key: string, change: DirectoryConfigChange): Partial<ConfigState> {
  const entry = getDirectoryConfig(key, state)
  const wanted = typeof change === 'function' ? change(entry) : change
  const { currentVariantSelection: variant } = wanted
  const changed = Object.entries({ ...wanted, ...(variant && { currentVariant: effectiveVariant(variant) }) })
    .map(([field, value]) => [field, keepIfSame<unknown>(entry[field as keyof DirectoryConfigEntry], value)] as const)
    .filter(([field, value]) => value !== entry[field as keyof DirectoryConfigEntry])
  if (changed.length === 0) return {}

  const changes = Object.fromEntries(changed) as Partial<DirectoryConfigEntry>
  const { [key]: _replaced, ...others } = state.directoryScoped
  // The entry that changed last stands last: the oldest ones are not kept over a reload.
  const directoryScoped = { ...others, [key]: { ...entry, ...changes } }
  return key === state.activeDirectoryKey ? { ...changes, directoryScoped } : { directoryScoped }
}

/** For a folder that is gone. Without this, each worktree that was tried would leave its list of models behind. */
export function forgetDirectoryConfig(key: string): void {
  const { directoryScoped, activeDirectoryKey } = useConfigStore.getState()
  if (key === activeDirectoryKey || !(key in directoryScoped)) return
  const { [key]: _gone, ...others } = directoryScoped
  useConfigStore.setState({ directoryScoped: others })
}

// ---- settings and servers

for (const key of voiceSettingKeys) {
  registerSettingBinding(key, {
    read: () => useConfigStore.getState()[key],
    write: (value) => useConfigStore.setState({ [key]: value }),
  })
}

registerSettingBinding('messageStreamTransport', {
  read: () => useConfigStore.getState().settingsMessageStreamTransport,
  write: (settingsMessageStreamTransport) => useConfigStore.setState({ settingsMessageStreamTransport }),
})

/** By server, what was chosen in its folders: two machines may well have folders of the same path. */
const choicesByServer = new Map<string, Record<string, DirectoryConfigEntry>>()

/** Choices wait for the window to come back; what the old server offered must not show as the new one's. */
registerRuntimeReset('config', ({ runtimeKey, previousRuntimeKey }) => {
  const { directoryScoped: held, activeDirectoryKey, configRuntimeKey } = useConfigStore.getState()
  const catalogue = { providers: [], providersLoaded: false, defaultProviders: {}, agents: [], agentsLoaded: false }
  const choices = Object.fromEntries(Object.entries(held).map(([key, entry]) => [key, { ...entry, ...catalogue }]))
  const owner = configRuntimeKey || previousRuntimeKey
  // Between two servers there is nothing to choose.
  const isSameServer = owner === runtimeKey || isTransientRuntimeKey(runtimeKey)
  if (!isSameServer) choicesByServer.set(owner, choices)
  const directoryScoped = isSameServer ? choices : (choicesByServer.get(runtimeKey) ?? {})
  useConfigStore.setState({
    ...(directoryScoped[activeDirectoryKey] ?? blankDirectoryConfig),
    directoryScoped,
    configRuntimeKey: isSameServer ? configRuntimeKey : runtimeKey,
    projectConfigErrors: {},
    // Until they are read, nothing is chosen by the old server's defaults, nor saved to the new one's.
    settingsDefaultsLoaded: false,
    isConnected: false,
    isInitialized: false,
    connectionPhase: 'connecting',
    lastDisconnectReason: null,
  })
})
