import type { SettingsRecord } from '../../contract/settings'
import { confirmReceived, confirmSent, forgetConfirmed, withoutConfirmed } from './confirmed-settings'
import { isDeviceSeeded } from './device-seed'
import { forgetLoadedSettings } from './loading'
import { settingsJournal } from './mutation-journal'
import { reportSaveState } from './save-state'
import { announceSettings, applySettings, isSaveableSetting, withoutDeviceSettings } from './setting-bindings'
import { captureSettingsContext, isCurrentSettingsContext, isSameSettingsContext, type SettingsSyncContext } from './settings-context'
import { writeServerSettings, type ServerSettings } from './settings-server'
import {
  addSaveInFlight,
  getPendingSave,
  hasFailedSettings,
  markFailedSettings,
  pendingChanges,
  setPendingSave,
  type PendingSave,
  type SaveResult,
} from './unsaved-changes'

const collectingTime = 200

/** Collects changes that come shortly after one another; they are sent together, with what could not be saved before. */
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
    for (const { answer } of waiting) answer({ ok: true })
    reportSaveState('saved')
    return Promise.resolve({ ok: true })
  }
  return new Promise((resolve) => {
    const timer = setTimeout(() => void flushPendingSettingsSave(), collectingTime)
    const caller = { keys: Object.keys(saveable), answer: resolve }
    setPendingSave({ context, changes: unsaved, revision, timer, waiting: [...waiting, caller] })
    reportSaveState('saving')
  })
}

/** Sends the collected changes now. `outlivesPage`: the page may be gone before the answer comes. */
export async function flushPendingSettingsSave({ outlivesPage = false } = {}): Promise<void> {
  const save = getPendingSave()
  if (!save) return
  setPendingSave(null)
  const notSaved = await send(save, outlivesPage)
  for (const { keys, answer } of save.waiting) answer({ ok: !keys.some((key) => key in notSaved) })
}

/** For when the server is back, and for the user's "Try again". */
export function sendFailedSettings(): void {
  if (!hasFailedSettings()) return
  reportSaveState('saving')
  void flushPendingSettingsSave()
}

/**
 * Answers what could not be saved. The request leaves before the first wait, since the window may move to another server right
 * after.
 */
async function send({ context, changes, revision }: PendingSave, outlivesPage: boolean): Promise<SettingsRecord> {
  const isCurrent = () => isCurrentSettingsContext(context)
  if (!isCurrent()) {
    reportSaveState('saved')
    return {}
  }
  const operation = settingsJournal.begin(revision)
  const leaveFlight = addSaveInFlight({ context, changes })
  confirmSent(changes)
  try {
    const { answer, notSaved } = await write(changes, { outlivesPage, isCurrent })
    if (!isCurrent()) return changes
    forgetConfirmed(Object.keys(notSaved))
    markFailedSettings(changes, notSaved)
    keepForNextSave(context, settingsJournal.reconcile(changes, operation), notSaved, revision)
    if (answer) adopt(answer, { ...settingsJournal.reconcile(answer.record, operation), ...pendingChanges(context) }, context)
    reportSaveState(hasFailedSettings() ? 'error' : 'saved')
    return notSaved
  } finally {
    leaveFlight()
    settingsJournal.finish(operation)
  }
}

type Written = { answer: ServerSettings | null; notSaved: SettingsRecord }

/** A server takes all changes of a request or none. One value that it refuses must not keep the others from being saved. */
async function write(changes: SettingsRecord, options: Parameters<typeof writeServerSettings>[1]): Promise<Written> {
  const answer = await writeServerSettings(changes, options)
  if (answer !== 'refused') return { answer, notSaved: answer ? {} : changes }
  const entries = Object.entries(changes)
  if (entries.length === 1) return { answer: null, notSaved: changes }
  const written: Written = { answer: null, notSaved: {} }
  for (const [key, value] of entries) {
    const one = await write({ [key]: value }, options)
    written.answer = one.answer ?? written.answer
    Object.assign(written.notSaved, one.notSaved)
  }
  return written
}

/** `newest`: the sent settings as the user has them by now. What is collected already is newer still. */
function keepForNextSave(context: SettingsSyncContext, newest: SettingsRecord, notSaved: SettingsRecord, revision: number): void {
  const kept = Object.fromEntries(Object.entries(newest).filter(([key]) => key in notSaved))
  if (Object.keys(kept).length === 0) return
  const pending = getPendingSave()
  setPendingSave({ context, revision, waiting: [], ...pending, changes: { ...kept, ...pending?.changes } })
}

/** Other windows may have changed settings too: the answer is the whole record. */
function adopt(answer: ServerSettings, reconciled: SettingsRecord, { runtimeKey }: SettingsSyncContext): void {
  confirmReceived(answer, reconciled)
  forgetLoadedSettings()
  const record = isDeviceSeeded(runtimeKey) ? withoutDeviceSettings(reconciled) : reconciled
  try {
    applySettings(record)
  } catch (error) {
    console.warn('applySettings failed:', error)
  }
  announceSettings({ settings: record, bootstrap: false, adoptTheme: false })
}
