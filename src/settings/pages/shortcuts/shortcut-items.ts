/*
 * Offers the shortcuts page and its named actions as settings items, and holds the text of the
 * page's search. An item for an action clears that search first, as its row might be filtered out
 * otherwise.
 */
import { create } from 'zustand'
import type { SettingsItem } from '../../../shell/settings-pages'
import { getActionNameKey } from '../../../shell/shortcuts/action-names'
import { listCustomizableShortcutActions } from './customizable-actions'

/** What the page's own search narrows it down to. */
export const useShortcutQuery = create(() => '')

/**
 * The state is a bare string, so `true` replaces it instead of merging.
 */
const showAll = () => useShortcutQuery.setState('', true)

export const allShortcutsItem = 'shortcuts.keyboard-shortcuts'
export const shortcutItem = (actionId: string) => `shortcuts.${actionId}`

export function listShortcutItems(): SettingsItem[] {
  const keywords = 'keyboard shortcuts hotkeys keybindings'
  const ofActions = listCustomizableShortcutActions().flatMap((action) => {
    const titleKey = getActionNameKey(action)
    return titleKey ? [{ id: shortcutItem(action.id), titleKey, keywords, prepare: showAll }] : []
  })
  return [{ id: allShortcutsItem, titleKey: 'settings.morvalen.keyboardShortcuts.all', keywords: `${keywords} reset` }, ...ofActions]
}
