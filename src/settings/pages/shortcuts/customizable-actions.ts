import {
  listShortcutActions,
  listUsableShortcutActions,
  type ShortcutAction,
  type ShortcutActionId,
} from '../../../shell/shortcuts/actions'

/** The chat, its parts and the terminal carry these out. Keys can be chosen for them also while they are not on screen. */
const actionsOfViews = new Set<ShortcutActionId>([
  'focus_input',
  'expand_input',
  'readback_once',
  'open_model_selector',
  'cycle_agent',
  'cycle_favorite_model_forward',
  'cycle_favorite_model_backward',
  'toggle_permission_auto_accept',
  'open_draft_project_picker',
  'open_draft_worktree_picker',
  'open_timeline_dialog',
  'toggle_prompt_navigator',
  'background_session_work',
  'open_session_list',
  'switch_session_previous',
  'switch_session_next',
  'session_history_back',
  'session_history_forward',
  'rename_current_session',
  'archive_current_session',
  'switch_context_surface',
  'add_terminal_output',
  'new_terminal',
  'clear_terminal',
  'previous_terminal',
  'next_terminal',
])

/** The actions that the user may choose keys for, as far as there is something in this window that carries them out. */
export function listCustomizableShortcutActions(): ShortcutAction[] {
  const usable = new Set(listUsableShortcutActions())
  return listShortcutActions().filter((action) => action.customizable && (usable.has(action) || actionsOfViews.has(action.id)))
}
