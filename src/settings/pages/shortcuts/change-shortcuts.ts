import type { ShortcutOverrides } from '../../../shell/shortcuts/actions'
import { findShortcutAction, getShortcutBinding } from '../../../shell/shortcuts/actions'
import { normalizeShortcutBinding, unassignedShortcutBinding } from '../../../shell/shortcuts/binding'
import { findShortcutConflicts } from '../../../shell/shortcuts/conflicts'
import { useUIStore } from '../../../shell/ui-store'
import { changeSetting } from '../../../kit/preferences/setting-values'

/** Gives an action its keys. Another one that had them has none then. */
export function assignShortcut(overrides: ShortcutOverrides, id: string, binding: string): ShortcutOverrides {
  const losers = findShortcutConflicts(id, binding, overrides).filter(({ kind }) => kind === 'exact')
  const next = { ...overrides, [id]: binding, ...Object.fromEntries(losers.map(({ action }) => [action.id, unassignedShortcutBinding])) }
  // Keys that an action has anyway are no choice of the user's.
  if (isDefault(id, binding)) delete next[id]
  return next
}

function isDefault(id: string, binding: string): boolean {
  return normalizeShortcutBinding(binding) === normalizeShortcutBinding(findShortcutAction(id)?.defaultBinding ?? '')
}

export function isChanged(id: string, overrides: ShortcutOverrides): boolean {
  return !isDefault(id, getShortcutBinding(id, overrides))
}

/** The shortcuts hold from the next key press on, here and in every other window. */
export function saveShortcuts(change: (overrides: ShortcutOverrides) => ShortcutOverrides): void {
  changeSetting('shortcutOverrides', { ...change(useUIStore.getState().shortcutOverrides) })
}
