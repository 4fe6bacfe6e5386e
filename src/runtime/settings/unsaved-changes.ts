import type { SettingsRecord } from '../../contract/settings'
import { isSameSettingsContext, type SettingsSyncContext } from './settings-context'

export type SaveResult = { ok: boolean }

/** Changes that wait for more of them before they are sent together. */
export type PendingSave = {
  context: SettingsSyncContext
  changes: SettingsRecord
  /** The journal's revision of the newest change among them. */
  revision: number
  timer: ReturnType<typeof setTimeout>
  waiting: ((result: SaveResult) => void)[]
}

export type SaveInFlight = { context: SettingsSyncContext; changes: SettingsRecord }

let pending: PendingSave | null = null
const inFlight = new Set<SaveInFlight>()

export function getPendingSave(): PendingSave | null {
  return pending
}

/** Takes the old set's timer along, so that it can't fire any more. */
export function setPendingSave(next: PendingSave | null): void {
  clearTimeout(pending?.timer)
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
