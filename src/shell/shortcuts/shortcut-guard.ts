import { flushSync } from 'react-dom'
import { closeMenus } from '../../ui/popups/open-menu-tracking'
import { type UIState, useUIStore } from '../ui-store'
import type { ShortcutActionId } from './actions'

const openLayers = '[data-open]:is([role="dialog"], [data-slot="dropdown-menu-content"], [data-slot="select-content"])'

/** Whether a dialog, menu, popover or palette is open. What is pressed then is not for the chat behind it. */
export function isShortcutGuardActive(): boolean {
  return document.querySelector(openLayers) !== null
}

/** The palette would lie over what these open. It goes, as when the same is chosen in there. */
const actionsThatLeavePalette = new Set<string>([
  'focus_input',
  'find_in_file',
  'search_files',
  'new_chat',
  'new_chat_worktree',
  'toggle_sidebar',
  'toggle_terminal',
  'toggle_terminal_expanded',
  'toggle_source_board',
  'open_project_actions',
  'open_settings',
  'open_help',
] satisfies ShortcutActionId[])

/** These actions lead to something else than what the open menu offers. */
const actionsThatLeaveMenus = new Set<string>(['open_command_palette', 'open_settings', 'open_help'] satisfies ShortcutActionId[])

/** What these do shows over everything else, or is for a text that is selected there. */
const actionsInFront = new Set<string>(['open_settings', 'open_help', 'cycle_theme', 'add_selection_to_chat'] satisfies ShortcutActionId[])

/** What these do closes the named dialogs, or takes their place. */
const dialogsThatGo: { [Id in ShortcutActionId]?: (keyof UIState)[] } = {
  open_command_palette: ['isCommandPaletteOpen', 'isSettingsDialogOpen', 'isHelpDialogOpen', 'isSessionSwitcherOpen'],
  open_project_actions: ['isProjectActionsDialogOpen'],
  toggle_sidebar: ['isSessionSwitcherOpen'],
  new_chat: ['isSessionSwitcherOpen'],
}

/** Takes the palette away from what the action opens. Answers whether the user will see what it does: behind a dialog nobody does. */
export function makeRoomForAction(id: string): boolean {
  const state = useUIStore.getState()
  // At once, also when a choice in it has just closed it: its keys and its focus go with it.
  if (actionsThatLeavePalette.has(id)) flushSync(() => state.setCommandPaletteOpen(false))
  if (actionsThatLeaveMenus.has(id)) flushSync(closeMenus)
  if (actionsInFront.has(id) || !isShortcutGuardActive()) return true
  // Something that is asked on top of them stays.
  const isAlone = document.querySelectorAll(openLayers).length === 1
  return isAlone && (dialogsThatGo[id as ShortcutActionId]?.some((dialog) => state[dialog] === true) ?? false)
}
