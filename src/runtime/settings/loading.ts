/*
 * Loads the settings record and keeps it for a short time. A caller gets the fresh cache, else the
 * load already running for its context, else a new one. Changes the user makes meanwhile are kept
 * by the journal and laid over the answer.
 */
import type { SettingsRecord } from '../../contract/settings'
import { confirmReceived } from './confirmed-settings'
import { settingsJournal } from './mutation-journal'
import { isCurrentSettingsContext, isSameSettingsContext, type SettingsSyncContext } from './settings-context'
import { readServerSettings } from './settings-server'
import { unsavedChanges } from './unsaved-changes'

const cacheDuration = 2_000

let cache: { context: SettingsSyncContext; record: SettingsRecord; time: number } | null = null
let running: { context: SettingsSyncContext; answer: Promise<SettingsRecord | null> } | null = null

/** The record of this server with the user's unsaved changes laid over it; null when there is none to be had. */
export function loadSettingsOf(context: SettingsSyncContext): Promise<SettingsRecord | null> {
  if (cache && isSameSettingsContext(cache.context, context) && Date.now() - cache.time < cacheDuration) {
    // Unsaved changes are read anew here, as they may be younger than the cached record.
    return Promise.resolve({ ...cache.record, ...unsavedChanges(context) })
  }
  if (running && isSameSettingsContext(running.context, context)) return running.answer
  const answer = load(context).finally(() => {
    // After forgetRunningLoad a newer load may stand here, which an older one must not clear.
    if (running?.answer === answer) running = null
  })
  running = { context, answer }
  return answer
}

async function load(context: SettingsSyncContext): Promise<SettingsRecord | null> {
  const operation = settingsJournal.begin()
  // The journal yields only changes made after begin, so those already unsaved are taken now, in
  // case they are saved before the answer comes.
  const unsavedAtStart = unsavedChanges(context)
  try {
    const answer = await readServerSettings(() => isCurrentSettingsContext(context))
    if (!answer || !isCurrentSettingsContext(context)) return null
    // An operation begun at revision 4 gets the change of revision 5 laid over the answer.
    const reconciled = settingsJournal.reconcile({ ...answer.record, ...unsavedAtStart }, operation)
    const record = { ...reconciled, ...unsavedChanges(context) }
    cache = { context, record, time: Date.now() }
    confirmReceived(answer, record)
    return record
  } finally {
    settingsJournal.finish(operation)
  }
}

/** The next load asks the server again. */
export function forgetLoadedSettings(): void {
  cache = null
}

export function forgetRunningLoad(): void {
  running = null
}
