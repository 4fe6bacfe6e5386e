import type { SettingKey, SettingsRecord } from '../../contract/settings'
import { isSameSettingsContext, type SettingsSyncContext } from './settings-context'

export type SaveResult = { ok: boolean }

type WaitingCaller = { keys: readonly string[]; answer: (result: SaveResult) => void }

/** Changes that wait for more of them before they are sent together. */
export type PendingSave = {
  context: SettingsSyncContext
  changes: SettingsRecord
  /** The journal's revision of the newest change among them. */
  revision: number
  /** Left out: all of them have failed before, and wait for the next change or for the server to come back. */
  timer?: ReturnType<typeof setTimeout>
  waiting: WaitingCaller[]
}

export type SaveInFlight = { context: SettingsSyncContext; changes: SettingsRecord }

let pending: PendingSave | null = null
const inFlight = new Set<SaveInFlight>()

export function getPendingSave(): PendingSave | null {
  return pending
}

/** Takes the old set's timer along, so that it can't fire any more. */
export function setPendingSave(next: PendingSave | null): void {
  if (pending?.timer !== next?.timer) clearTimeout(pending?.timer)
  pending = next
}

export function addSaveInFlight(save: SaveInFlight): () => void {
  inFlight.add(save)
  return () => inFlight.delete(save)
}

/** What waits to be sent to this server. */
export function pendingChanges(context: SettingsSyncContext): SettingsRecord {
  return pending && isSameSettingsContext(pending.context, context) ? pending.changes : {}
}

/** All changes that an answer of this server may not know yet, the newest on top. */
export function unsavedChanges(context: SettingsSyncContext): SettingsRecord {
  const sent = [...inFlight].filter((save) => isSameSettingsContext(save.context, context)).map((save) => save.changes)
  return Object.assign({}, ...sent, pendingChanges(context)) as SettingsRecord
}

// ---- what the server did not take

const failed = new Set<string>()

/** Whether the last save of one of these settings failed. Without keys: of any. They are kept, and sent again. */
export function hasFailedSettings(keys?: readonly SettingKey[]): boolean {
  return keys ? keys.some((key) => failed.has(key)) : failed.size > 0
}

export function markFailedSettings(sent: SettingsRecord, notSaved: SettingsRecord): void {
  for (const key of Object.keys(sent)) {
    if (key in notSaved) failed.add(key)
    else failed.delete(key)
  }
}

export function forgetFailedSettings(): void {
  failed.clear()
}
