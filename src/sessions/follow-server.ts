import { captureRuntime } from '../runtime/runtime-guard'
import { forgetLoadedSettings } from '../runtime/settings/loading'
import { loadDesktopSettings } from '../runtime/settings/settings-record'
import type { SettingsSyncedNotice } from '../runtime/settings/setting-bindings'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { followStream } from '../sync/events/event-followers'
import { subscribeChatDirectories } from './directories/chat-directories'
import { stayWithCurrentSession } from './current-session'
import { loadFoldersFromServer, reloadFoldersFromServer } from './folders/load-folders'
import { loadHomeDirectory } from './directories/load-home-directory'
import { useProjectsStore } from './projects/projects-store'
import { useSessionUiStore } from './session-ui-store'
import { onStoredProjectsChanged, readStoredProjects } from './projects/stored-projects'
import { synchronizeFromSettings } from './projects/synchronize-projects'

// Keeps the projects, their session folders and the window's folder as the server has them, for as long as the page lives.

if (typeof window !== 'undefined') {
  window.addEventListener('morvalen:settings-synced', (event) => {
    const { settings, bootstrap } = (event as CustomEvent<SettingsSyncedNotice>).detail
    const isSessionShown = useSessionUiStore.getState().currentSessionId !== null
    synchronizeFromSettings(settings, { adoptActiveProject: bootstrap && !isSessionShown })
    if (bootstrap) stayWithCurrentSession()
    // Settings are there, so the server answers this window.
    void loadFoldersFromServer()
  })
  window.addEventListener('morvalen:settings-sync-failed', () => useProjectsStore.setState({ serverSnapshotFailed: true }))

  // No notice tells of projects that other windows open and close. Whoever comes back to this window sees them.
  window.addEventListener('focus', () => void refreshProjects())
  onStoredProjectsChanged(() => adoptIfKnown(readStoredProjects()))
}

followStream((change) => {
  if (change.type !== 'connected' || !change.eventsMissed) return
  void refreshProjects()
  void reloadFoldersFromServer()
})

async function refreshProjects(): Promise<void> {
  const runtime = captureRuntime()
  forgetLoadedSettings()
  const settings = await loadDesktopSettings().catch(() => null)
  if (settings && runtime.isCurrent()) adoptIfKnown(settings)
}

/** The first list comes with the settings as a whole: it also says which project is active. */
function adoptIfKnown(settings: { projects?: unknown; activeProjectId?: unknown }): void {
  if (useProjectsStore.getState().hasServerSnapshot) synchronizeFromSettings(settings, { adoptActiveProject: false })
}

subscribeChatDirectories(() => void loadHomeDirectory())
registerRuntimeReset('afterwards', () => void loadHomeDirectory())
