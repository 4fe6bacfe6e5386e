import { onRuntimeEndpointChanged, onRuntimeEndpointWillChange, type RuntimeSwitchNotice } from '../endpoint'
import { followPhone } from '../phone-plugins'
import { isPhoneShell } from '../platform'
import { registerPageHideFlush } from '../storage'
import { forgetConfirmed } from './confirmed-settings'
import { forgetLoadedSettings, forgetRunningLoad } from './loading'
import { settingsJournal } from './mutation-journal'
import { reportSaveState } from './save-state'
import { flushPendingSettingsSave, sendFailedSettings } from './saving'
import { endSettingsGeneration } from './settings-context'
import { forgetFailedSettings } from './unsaved-changes'

let isInstalled = false

/** Saves what is pending when the window leaves its server or the page goes away. Called by whoever uses the record first. */
export function installSettingsLifecycle(): void {
  if (isInstalled || typeof window === 'undefined') return
  isInstalled = true
  onRuntimeEndpointWillChange((notice) => {
    if (isOtherServer(notice)) void flushPendingSettingsSave()
  })
  onRuntimeEndpointChanged((notice) => {
    if (isOtherServer(notice)) startAnew()
  })
  const flushForGood = () => void flushPendingSettingsSave({ outlivesPage: true })
  registerPageHideFlush(flushForGood)
  window.addEventListener('online', sendFailedSettings)
  // A phone may end an application in the background without telling its page.
  if (isPhoneShell()) followPhone<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => isActive || flushForGood())
}

function isOtherServer({ runtimeKey, previousRuntimeKey }: RuntimeSwitchNotice): boolean {
  return runtimeKey !== previousRuntimeKey
}

function startAnew(): void {
  endSettingsGeneration()
  settingsJournal.reset()
  forgetLoadedSettings()
  forgetRunningLoad()
  forgetConfirmed()
  forgetFailedSettings()
  reportSaveState('saved')
}
