import { isRecord } from '../../lib/is-record'
import { onRuntimeEndpointChanged, onRuntimeEndpointWillChange, type RuntimeSwitchNotice } from '../endpoint'
import { readHostGlobal } from '../host-globals'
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
  if (isPhoneShell()) followPhoneApp(flushForGood).catch(() => {})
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

type PhoneApp = { addListener(event: 'appStateChange', handler: (state: { isActive: boolean }) => void): unknown }

/** A phone may end an application in the background without telling its page. */
async function followPhoneApp(onLeave: () => void): Promise<void> {
  const capacitor = readHostGlobal('Capacitor')
  const plugins = isRecord(capacitor) && isRecord(capacitor.Plugins) ? capacitor.Plugins : {}
  const app = plugins.App as PhoneApp | undefined
  await app?.addListener('appStateChange', ({ isActive }) => {
    if (!isActive) onLeave()
  })
}
