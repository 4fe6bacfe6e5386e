import type { TranslationKey } from '../../i18n/translate'
import { isDesktopShell } from '../../runtime/platform'
import { getActionNameKey } from '../../shell/shortcuts/action-names'
import {
  findShortcutAction, getPrefixShortcutBinding, getShortcutBinding, type PrefixShortcutActionId, type ShortcutActionId,
  type ShortcutOverrides,
} from '../../shell/shortcuts/actions'
import { isUnassignedShortcut } from '../../shell/shortcuts/binding'
import { isBrowserReservedBinding } from '../../shell/shortcuts/conflicts'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import type { IconName } from '../../ui/icons/icon-sprite'

// Which shortcuts the help lists, and where. An action shows while something in the window carries it out.

/** Without a text the action's own name stands there. */
type ActionRow = { action: ShortcutActionId; icon: IconName; textKey?: TranslationKey }

type FixedRow = { icon: IconName; textKey: TranslationKey } & (
  | { digitsOf: PrefixShortcutActionId; digits: string }
  /** Keys that no binding names, next to the action that they belong to. */
  | { keys: string; partOf: ShortcutActionId }
  /** The desktop shell listens to these itself. */
  | { desktopBinding: string }
)

type Section = { titleKey: TranslationKey; column: 'left' | 'right'; rows: readonly (ActionRow | FixedRow)[] }

const sections: readonly Section[] = [
  {
    titleKey: 'helpDialog.section.navigationCommands',
    column: 'left',
    rows: [
      { action: 'open_command_palette', textKey: 'helpDialog.item.openCommandPalette', icon: 'command' },
      { action: 'open_help', textKey: 'helpDialog.item.showKeyboardShortcuts', icon: 'question' },
      { action: 'toggle_sidebar', icon: 'layout-left' },
      { action: 'add_selection_to_chat', icon: 'add' },
      { action: 'cycle_agent', textKey: 'helpDialog.item.cycleAgent', icon: 'ai-agent' },
      { keys: 'Esc, Tab', partOf: 'cycle_agent', textKey: 'helpDialog.item.leaveChatInput', icon: 'text' },
      { action: 'open_model_selector', icon: 'ai-generate-2' },
      { keys: '↑↓', partOf: 'open_model_selector', textKey: 'helpDialog.item.navigateModels', icon: 'ai-generate-2' },
      { keys: '←→', partOf: 'open_model_selector', textKey: 'helpDialog.item.adjustThinkingMode', icon: 'brain-ai-3' },
      { action: 'cycle_thinking_variant', textKey: 'helpDialog.item.cycleThinkingVariant', icon: 'brain-ai-3' },
      { action: 'cycle_favorite_model_forward', icon: 'star' },
      { action: 'cycle_favorite_model_backward', icon: 'star' },
      { action: 'toggle_permission_auto_accept', icon: 'shield-check' },
      { action: 'expand_input', icon: 'fullscreen' },
      { desktopBinding: 'mod+shift+alt+n', textKey: 'helpDialog.item.newWindow', icon: 'window' },
    ],
  },
  {
    titleKey: 'helpDialog.section.sessionManagement',
    column: 'right',
    rows: [
      { action: 'new_chat', icon: 'chat-new' },
      { action: 'new_chat_worktree', textKey: 'helpDialog.item.createNewWorktreeDraft', icon: 'node-tree' },
      { action: 'open_draft_project_picker', icon: 'folder' },
      { action: 'open_draft_worktree_picker', icon: 'git-branch' },
      { action: 'open_session_list', icon: 'list-unordered' },
      { action: 'session_history_back', icon: 'arrow-left' },
      { action: 'session_history_forward', icon: 'arrow-right' },
      { action: 'rename_current_session', icon: 'pencil' },
      { action: 'archive_current_session', icon: 'archive' },
      { action: 'find_in_file', textKey: 'chat.search.placeholder', icon: 'search' },
      { action: 'open_timeline_dialog', icon: 'time' },
      { action: 'focus_input', icon: 'text' },
      { action: 'toggle_prompt_navigator', icon: 'list-unordered' },
      { action: 'abort_run', textKey: 'helpDialog.item.abortActiveRun', icon: 'close-circle' },
      { action: 'background_session_work', icon: 'arrow-up-double' },
    ],
  },
  {
    titleKey: 'helpDialog.section.panels',
    column: 'right',
    rows: [
      { action: 'search_files', icon: 'file-search' },
      { keys: 'Esc, Tab', partOf: 'save_file', textKey: 'helpDialog.item.leaveFileEditor', icon: 'text' },
      { action: 'toggle_terminal', icon: 'terminal-box' },
      { action: 'toggle_terminal_expanded', icon: 'terminal-box' },
      { action: 'add_terminal_output', icon: 'terminal-box' },
      { action: 'new_terminal', icon: 'add' },
      { action: 'clear_terminal', icon: 'delete-bin' },
      { action: 'previous_terminal', icon: 'arrow-left' },
      { action: 'next_terminal', icon: 'arrow-right' },
      { digitsOf: 'switch_context_surface', digits: '1...0', textKey: 'helpDialog.item.switchContextSurface', icon: 'layout-right' },
      { digitsOf: 'switch_session_tab', digits: '1...9', textKey: 'helpDialog.item.switchSessionTab', icon: 'layout-right' },
      { action: 'switch_session_previous', icon: 'arrow-left' },
      { action: 'switch_session_next', icon: 'arrow-right' },
      { action: 'close_session_tab', icon: 'close' },
    ],
  },
  {
    titleKey: 'helpDialog.section.interface',
    column: 'left',
    rows: [
      { action: 'cycle_theme', icon: 'palette' },
      { action: 'toggle_services_menu', icon: 'stack' },
      { action: 'toggle_source_board', icon: 'git-pull-request' },
      { action: 'open_project_actions', icon: 'play' },
      { action: 'open_settings', icon: 'settings-3' },
    ],
  },
]

export type HelpRow = {
  icon: IconName
  textKey: TranslationKey
  /** Null: the user gave the action none. */
  keys: string | null
  /** In a browser's tab these keys never reach the page. */
  isKeptByBrowser: boolean
}

export type HelpSection = { titleKey: TranslationKey; column: Section['column']; rows: readonly HelpRow[] }

/** `usable`: the actions that something carries out now. */
export function listHelpSections(usable: ReadonlySet<string>, overrides: ShortcutOverrides): HelpSection[] {
  return sections
    .map((section) => ({ ...section, rows: section.rows.flatMap((row) => describeRow(row, usable, overrides) ?? []) }))
    .filter(({ rows }) => rows.length > 0)
}

function describeRow(row: ActionRow | FixedRow, usable: ReadonlySet<string>, overrides: ShortcutOverrides): HelpRow | null {
  if (!('action' in row)) {
    const keys = readFixedKeys(row, usable, overrides)
    return keys ? { icon: row.icon, textKey: row.textKey, keys, isKeptByBrowser: false } : null
  }
  const { action, icon } = row
  const known = findShortcutAction(action)
  const textKey = row.textKey ?? (known && getActionNameKey(known))
  const binding = getShortcutBinding(action, overrides)
  if (!usable.has(action) || !textKey || binding === '') return null
  const keys = isUnassignedShortcut(binding) ? null : formatShortcutBinding(binding)
  return { icon, textKey, keys, isKeptByBrowser: isBrowserReservedBinding(binding) }
}

function readFixedKeys(row: FixedRow, usable: ReadonlySet<string>, overrides: ShortcutOverrides): string | null {
  if ('keys' in row) return usable.has(row.partOf) ? row.keys : null
  if ('desktopBinding' in row) return isDesktopShell() ? formatShortcutBinding(row.desktopBinding) : null
  const prefix = formatShortcutBinding(getPrefixShortcutBinding(row.digitsOf, overrides))
  return usable.has(row.digitsOf) && prefix ? `${prefix} + ${row.digits}` : null
}
