import { create } from 'zustand'
import type { SettingsItem } from '../../../shell/settings-pages'
import { listCustomizableShortcutActions } from '../../../shell/shortcuts/actions'

/** What the page's own search narrows it down to. */
export const useShortcutQuery = create(() => '')

const showAll = () => useShortcutQuery.setState('', true)

export const allShortcutsItem = 'shortcuts.keyboard-shortcuts'
export const shortcutItem = (actionId: string) => `shortcuts.${actionId}`

export function listShortcutItems(): SettingsItem[] {
  const keywords = 'keyboard shortcuts hotkeys key bindings'
  const ofActions = listCustomizableShortcutActions().flatMap(({ id, settingsLabelKey }) => {
    return settingsLabelKey ? [{ id: shortcutItem(id), titleKey: settingsLabelKey, keywords, prepare: showAll }] : []
  })
  return [{ id: allShortcutsItem, titleKey: 'settings.morvalen.keyboardShortcuts.all', keywords }, ...ofActions]
}
