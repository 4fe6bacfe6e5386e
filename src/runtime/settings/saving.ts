import type { SettingsRecord } from '../../contract/settings'
import { confirmReceived, confirmSent, forgetConfirmed, withoutConfirmed } from './confirmed-settings'
import { isDeviceSeeded } from './device-seed'
import { forgetLoadedSettings } from './loading'
import { settingsJournal } from './mutation-journal'
import { reportSaveState } from './save-state'
import { announceSettings, applyDesktopUiPreferences, isSaveableSetting, withoutDeviceSettings } from './setting-bindings'
import { captureSettingsContext, isCurrentSettingsContext, isSameSettingsContext, type SettingsSyncContext } from './settings-context'
import { writeServerSettings, type ServerSettings } from './settings-server'
import { addSaveInFlight, getPendingSave, setPendingSave, type PendingSave, type SaveResult } from './unsaved-changes'

const collectingTime = 200

/** Collects changes that come shortly after one another; they are sent, and their callers answered, together. */
export function queueSettingsChanges(changes: SettingsRecord): Promise<SaveResult> {
  const context = captureSettingsContext()
  const left = getPendingSave()
  if (left && !isSameSettingsContext(left.context, context)) void flushPendingSettingsSave()

  const saveable: SettingsRecord = Object.fromEntries(
    Object.entries(changes).filter(([key, value]) => isSaveableSetting(key) && value !== undefined),
  )
  const revision = settingsJournal.record(saveable)
  const pending = getPendingSave()
  const unsaved = withoutConfirmed({ ...pending?.changes, ...saveable })
  const waiting = pending?.waiting ?? []
  if (Object.keys(unsaved).length === 0) {
    setPendingSave(null)
    for (const answer of waiting) answer({ ok: true })
    reportSaveState('saved')
    return Promise.resolve({ ok: true })
  }
  return new Promise((resolve) => {
    const timer = setTimeout(() => void flushPendingSettingsSave(), collectingTime)
    setPendingSave({ context, changes: unsaved, revision, timer, waiting: [...waiting, resolve] })
    reportSaveState('saving')
  })
}

/** Sends the collected changes now. `outlivesPage`: the page may be gone before the answer comes. */
export async function flushPendingSettingsSave({ outlivesPage = false } = {}): Promise<void> {
  const save = getPendingSave()
  if (!save) return
  setPendingSave(null)
  const ok = await send(save, outlivesPage)
  for (const answer of save.waiting) answer({ ok })
}

/** The request leaves before the first wait, since the window may move to another server right after. */
async function send({ context, changes, revision }: PendingSave, outlivesPage: boolean): Promise<boolean> {
  const isCurrent = () => isCurrentSettingsContext(context)
  if (!isCurrent()) {
    reportSaveState('saved')
    return true
  }
  const operation = settingsJournal.begin(revision)
  const leaveFlight = addSaveInFlight({ context, changes })
  confirmSent(changes)
  try {
    const answer = await writeServerSettings(changes, { outlivesPage, isCurrent })
    if (!isCurrent()) return false
    if (answer) adopt(answer, settingsJournal.reconcile(answer.record, operation), context)
    else forgetConfirmed(Object.keys(changes))
    reportSaveState(answer ? 'saved' : 'error')
    return answer !== null
  } finally {
    leaveFlight()
    settingsJournal.finish(operation)
  }
}

/** Other windows may have changed settings too: the answer is the whole record. */
function adopt(answer: ServerSettings, reconciled: SettingsRecord, { runtimeKey }: SettingsSyncContext): void {
  confirmReceived(answer, reconciled)
  forgetLoadedSettings()
  const record = isDeviceSeeded(runtimeKey) ? withoutDeviceSettings(reconciled) : reconciled
  try {
    applyDesktopUiPreferences(record)
  } catch (error) {
    console.warn('applyDesktopUiPreferences failed:', error)
  }
  announceSettings({ settings: record, bootstrap: false, adoptTheme: false })
}
