import { about } from './settings/about'
import { agent } from './settings/agent'
import { appearance } from './settings/appearance'
import { behavior } from './settings/behavior'
import { chat } from './settings/chat'
import { general } from './settings/general'
import { itemKit } from './settings/item-kit'
import { magicPrompts } from './settings/magic-prompts'
import { mcp } from './settings/mcp'
import { notifications } from './settings/notifications'
import { opencodeProgram } from './settings/opencode-program'
import { plugins } from './settings/plugins'
import { projects } from './settings/projects'
import { providers } from './settings/providers'
import { retention } from './settings/retention'
import { routing } from './settings/routing'
import { screen } from './settings/screen'
import { searchIndex } from './settings/search-index'
import { sessions } from './settings/sessions'
import { skillsCatalog } from './settings/skills-catalog'
import { themeImport } from './settings/theme-import'
import { variablesCommand } from './settings/variables-command'
import { webSearch } from './settings/web-search'

export const settings = {
  ...about,
  ...agent,
  ...appearance,
  ...behavior,
  ...chat,
  ...general,
  ...itemKit,
  ...magicPrompts,
  ...mcp,
  ...notifications,
  ...opencodeProgram,
  ...plugins,
  ...projects,
  ...providers,
  ...retention,
  ...routing,
  ...screen,
  ...searchIndex,
  ...sessions,
  ...skillsCatalog,
  ...themeImport,
  ...variablesCommand,
  ...webSearch,
  'settings.common.infoAria': 'More information',

  'settings.morvalen.keyboardShortcuts.unassigned': 'Not set',
  'settings.morvalen.keyboardShortcuts.category.session': 'Sessions and messages',
  'settings.morvalen.keyboardShortcuts.category.models': 'Models and agents',
  'settings.morvalen.keyboardShortcuts.category.panels': 'Panels',
  'settings.morvalen.keyboardShortcuts.category.navigation': 'Files',
  'settings.morvalen.keyboardShortcuts.category.application': 'Application',
  'settings.morvalen.keyboardShortcuts.category.desktop': 'Everywhere on this computer',

  'settings.morvalen.keyboardShortcuts.action.add_selection_to_chat.label': 'Add selection to message',
  'settings.morvalen.keyboardShortcuts.action.focus_input.label': 'Go to message field',
  'settings.morvalen.keyboardShortcuts.action.open_timeline_dialog.label': 'Show timeline',
  'settings.morvalen.keyboardShortcuts.action.new_chat.label': 'New session',
  'settings.morvalen.keyboardShortcuts.action.switch_session_previous.label': 'Previous session',
  'settings.morvalen.keyboardShortcuts.action.switch_session_next.label': 'Next session',
  'settings.morvalen.keyboardShortcuts.action.session_history_back.label': 'Back to last session',
  'settings.morvalen.keyboardShortcuts.action.session_history_forward.label': 'Forward again',
  'settings.morvalen.keyboardShortcuts.action.rename_current_session.label': 'Rename session',
  'settings.morvalen.keyboardShortcuts.action.archive_current_session.label': 'Archive session',
  'settings.morvalen.keyboardShortcuts.action.toggle_permission_auto_accept.label': 'Change permission mode',
  'settings.morvalen.keyboardShortcuts.action.close_session_tab.label': 'Close tab',
  'settings.morvalen.keyboardShortcuts.action.open_draft_project_picker.label': 'Choose project for new session',
  'settings.morvalen.keyboardShortcuts.action.open_draft_worktree_picker.label': 'Choose branch for new session',
  'settings.morvalen.keyboardShortcuts.action.open_session_list.label': 'Find a session',
  'settings.morvalen.keyboardShortcuts.action.new_chat_worktree.label': 'New session in a worktree',
  'settings.morvalen.keyboardShortcuts.action.new_mini_chat.label': 'New mini chat',
  'settings.morvalen.keyboardShortcuts.action.expand_input.label': 'Enlarge message field',
  'settings.morvalen.keyboardShortcuts.action.toggle_dictation.label': 'Start or stop dictation',
  'settings.morvalen.keyboardShortcuts.action.readback_once.label': 'Send and have it read back first',
  'settings.morvalen.keyboardShortcuts.action.background_session_work.label': 'Move work to the background',

  'settings.morvalen.keyboardShortcuts.action.open_model_selector.label': 'Choose model',
  'settings.morvalen.keyboardShortcuts.action.cycle_agent.label': 'Next agent',
  'settings.morvalen.keyboardShortcuts.action.cycle_favorite_model_forward.label': 'Next favorite model',
  'settings.morvalen.keyboardShortcuts.action.cycle_favorite_model_backward.label': 'Previous favorite model',

  'settings.morvalen.keyboardShortcuts.action.toggle_terminal.label': 'Show or hide terminal',
  'settings.morvalen.keyboardShortcuts.action.toggle_terminal_expanded.label': 'Enlarge terminal',
  'settings.morvalen.keyboardShortcuts.action.toggle_sidebar.label': 'Show or hide sidebar',
  'settings.morvalen.keyboardShortcuts.action.toggle_source_board.label': 'Show or hide source board',
  'settings.morvalen.keyboardShortcuts.action.toggle_prompt_navigator.label': 'Show or hide prompt navigator',
  'settings.morvalen.keyboardShortcuts.action.switch_session_tab.label': 'Go to tab',
  'settings.morvalen.keyboardShortcuts.action.switch_context_surface.label': 'Go to panel',
  'settings.morvalen.keyboardShortcuts.action.toggle_services_menu.label': 'Show or hide services',

  'settings.morvalen.keyboardShortcuts.action.open_go_to_line.label': 'Go to line',
  'settings.morvalen.keyboardShortcuts.action.open_document_symbols.label': 'Go to symbol',

  'settings.morvalen.keyboardShortcuts.action.open_command_palette.label': 'Command palette',
  'settings.morvalen.keyboardShortcuts.action.open_settings.label': 'Settings',
  'settings.morvalen.keyboardShortcuts.action.open_help.label': 'Keyboard shortcuts',
  'settings.morvalen.keyboardShortcuts.action.open_project_actions.label': 'Project actions',
  'settings.morvalen.keyboardShortcuts.action.cycle_theme.label': 'Change between light and dark',

  'settings.morvalen.keyboardShortcuts.action.mini_chat_global.label': 'Open mini chat',
  'settings.morvalen.keyboardShortcuts.action.quake_mode_global.label': 'Drop down the window',

  'settings.morvalen.opencodeCli.actions.restartingOpenCode': 'Restarting OpenCode…',
  'settings.morvalen.opencodeCli.actions.restart': 'Restart',
  'settings.morvalen.opencodeCli.restart.question': 'Restart OpenCode?',
  'settings.morvalen.opencodeCli.restart.atWork.one': 'A session is at work. It will be stopped.',
  'settings.morvalen.opencodeCli.restart.atWork.many': '{count} sessions are at work. They will be stopped.',
  'settings.morvalen.opencodeCli.restart.external': 'This OpenCode was not started by Morvalen. Restart it yourself to apply the changes.',
  'settings.morvalen.opencodeCli.restart.restartFailed': 'OpenCode could not be restarted',
  'settings.commands.agentSelector.notSelected': 'Not selected',
} as const
