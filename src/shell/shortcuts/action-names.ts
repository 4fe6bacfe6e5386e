import type { TranslationKey } from '../../i18n/translate'
import type { IconName } from '../../ui/icons/icon-sprite'
import type { FixedActionId, ShortcutAction, ShortcutActionId } from './actions'

// What an action is called, and its icon, wherever it is listed. Apart from its keys, which the first screen needs: that would bring all
// these texts and icons along.

/** Actions with fixed keys have no name. */
type NamedActionId = Exclude<ShortcutActionId, FixedActionId>

export function nameKeyOf(id: NamedActionId): TranslationKey {
  return id === 'toggle_source_board' ? 'sourceBoard.title' : `settings.morvalen.keyboardShortcuts.action.${id}.label`
}

export function getActionNameKey({ id, customizable }: ShortcutAction): TranslationKey | undefined {
  return customizable ? nameKeyOf(id as NamedActionId) : undefined
}

/** An icon for each action that the help or the command palette lists. */
export const actionIcons = {
  add_selection_to_chat: 'add',
  focus_input: 'text',
  open_timeline_dialog: 'time',
  new_chat: 'chat-new',
  switch_session_previous: 'arrow-left',
  switch_session_next: 'arrow-right',
  session_history_back: 'arrow-left',
  session_history_forward: 'arrow-right',
  rename_current_session: 'pencil',
  archive_current_session: 'archive',
  toggle_permission_auto_accept: 'shield-check',
  close_session_tab: 'close',
  open_draft_project_picker: 'folder',
  open_draft_worktree_picker: 'git-branch',
  open_session_list: 'list-unordered',
  new_chat_worktree: 'node-tree',
  new_mini_chat: 'window',
  expand_input: 'fullscreen',
  background_session_work: 'arrow-up-double',
  open_model_selector: 'ai-generate-2',
  cycle_agent: 'ai-agent',
  cycle_favorite_model_forward: 'star',
  cycle_favorite_model_backward: 'star',
  toggle_terminal: 'terminal-box',
  toggle_terminal_expanded: 'terminal-box',
  add_terminal_output: 'terminal-box',
  new_terminal: 'add',
  clear_terminal: 'delete-bin',
  previous_terminal: 'arrow-left',
  next_terminal: 'arrow-right',
  toggle_sidebar: 'layout-left',
  toggle_source_board: 'git-pull-request',
  toggle_prompt_navigator: 'list-unordered',
  switch_session_tab: 'layout-right',
  switch_context_surface: 'layout-right',
  toggle_services_menu: 'stack',
  search_files: 'file-search',
  open_command_palette: 'command',
  open_settings: 'settings-3',
  open_help: 'question',
  open_project_actions: 'play',
  cycle_theme: 'palette',
} as const satisfies { [Id in NamedActionId]?: IconName }

export type ListedActionId = keyof typeof actionIcons
