import type { SettingKey } from '../contract/settings'
import { captureRuntime } from '../runtime/runtime-guard'
import { forgetLoadedSettings, forgetRunningLoad } from '../runtime/settings/loading'
import { loadSettings, sendFailedSettings } from '../runtime/settings/settings-record'
import type { SettingsSyncedNotice } from '../runtime/settings/setting-bindings'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { syncSettings } from '../shell/preferences/settings-sync'
import { subscribeAppEvents } from '../sync/events/app-event-stream'
import { followStream } from '../sync/events/event-followers'
import { onReturnToWindow } from '../ui/after-paint'
import { subscribeChatDirectories } from './directories/chat-directories'
import { stayWithCurrentSession } from './current-session'
import { loadFoldersFromServer, reloadFoldersFromServer } from './folders/load-folders'
import { loadHomeDirectory } from './directories/load-home-directory'
import { useProjectsStore } from './projects/projects-store'
import { onStoredProjectsChanged, readStoredProjects } from './projects/stored-projects'
import { isProjectInUse, synchronizeFromSettings } from './projects/synchronize-projects'

// Keeps the projects, their session folders and the window's folder as the server has them, for as long as the page lives.

if (typeof window !== 'undefined') {
  window.addEventListener('morvalen:settings-synced', (event) => {
    const { settings, bootstrap } = (event as CustomEvent<SettingsSyncedNotice>).detail
    synchronizeFromSettings(settings, { adoptActiveProject: bootstrap && !isProjectInUse() })
    if (bootstrap) stayWithCurrentSession()
    // Settings are there, so the server answers this window.
    void loadFoldersFromServer()
  })
  window.addEventListener('morvalen:settings-sync-failed', () => useProjectsStore.setState({ serverSnapshotFailed: true }))

  // A window that slept may have missed a notice.
  onReturnToWindow(() => void refreshProjects())
  onStoredProjectsChanged(() => adoptIfKnown(readStoredProjects()))
}

followStream((change) => {
  if (change.type !== 'connected') return
  sendFailedSettings()
  void loadFoldersFromServer()
  if (change.eventsMissed) void refreshProjects()
})

/** Follows what other windows change. Answers how to stop. */
export function followOtherWindows(): () => void {
  const readSettings = createRepeatedReading(() => syncSettings({ bootstrap: false }))
  const readFolders = createRepeatedReading(reloadFoldersFromServer)
  const stops = [
    subscribeAppEvents((event) => {
      if (event.type === 'settings-changed' && event.keys.some((key) => !ownKeys.has(key))) readSettings()
      if (event.type === 'session-folders-changed') readFolders()
    }),
    followStream((change) => {
      if (change.type !== 'connected' || !change.eventsMissed) return
      readSettings()
      readFolders()
    }),
  ]
  return () => stops.forEach((stop) => stop())
}

/** Every window goes its own way in these. */
const ownKeys = new Set<string>(['activeProjectId', 'lastDirectory'] satisfies SettingKey[])

/** One reading at a time. What changes meanwhile asks for another one, because the answer may be older. */
function createRepeatedReading(read: () => Promise<unknown>): () => void {
  let isWanted = false
  let isReading = false
  return async () => {
    isWanted = true
    if (isReading) return
    isReading = true
    while (isWanted) {
      isWanted = false
      forgetLoadedSettings()
      forgetRunningLoad()
      await read().catch(() => {})
    }
    isReading = false
  }
}

async function refreshProjects(): Promise<void> {
  const runtime = captureRuntime()
  forgetLoadedSettings()
  const settings = await loadSettings().catch(() => null)
  if (settings && runtime.isCurrent()) adoptIfKnown(settings)
}

/** The first list comes with the settings as a whole: it also says which project is active. */
function adoptIfKnown(settings: { projects?: unknown; activeProjectId?: unknown }): void {
  if (useProjectsStore.getState().hasServerSnapshot) synchronizeFromSettings(settings, { adoptActiveProject: false })
}

subscribeChatDirectories(() => void loadHomeDirectory())
registerRuntimeReset('afterwards', () => void loadHomeDirectory())
