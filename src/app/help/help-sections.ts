/*
 * Turns a fixed table of sections into the rows that the help can show right now. Each entry
 * passes through `describeRow`, which takes icon and text from `lookOf`, and the keys from the
 * action's binding or, for entries without an `action`, from `readFixedKeys`. Entries that come
 * back as null are dropped, then sections that have no rows left. The result is worked out anew on
 * each call from the usable actions, the overrides and whether this is the desktop shell.
 */
import type { TranslationKey } from '../../i18n/translate'
import { isDesktopShell } from '../../runtime/platform'
import { actionIcons, type ListedActionId, nameKeyOf } from '../../shell/shortcuts/action-names'
import {
  getPrefixShortcutBinding,
  getShortcutBinding,
  type PrefixShortcutActionId,
  type ShortcutActionId,
  type ShortcutOverrides,
} from '../../shell/shortcuts/actions'
import { isUnassignedShortcut } from '../../shell/shortcuts/binding'
import { isBrowserReservedBinding } from '../../shell/shortcuts/conflicts'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import type { IconName } from '../../ui/icons/icon-sprite'

// Which shortcuts the help lists, and where. An action shows while something in the window carries it out.

type Look = { icon: IconName; textKey: TranslationKey }

/** Keys that no binding names, or not alone. */
type FixedRow =
  | { digitsOf: PrefixShortcutActionId; digits: string }
  /** Next to the action that they belong to. */
  | ({ keys: string; partOf: ShortcutActionId } & Look)
  /** The desktop shell listens to these itself. */
  | ({ desktopBinding: string } & Look)

/** An action stands under its own name, or under a text that says more. */
type Row = ListedActionId | ({ action: ShortcutActionId } & Look) | FixedRow

type Section = { titleKey: TranslationKey; column: 'left' | 'right'; rows: readonly Row[] }

/**
 * Sections and rows come out in this order, so a `partOf` row must be written right after its
 * action to appear there. The action needs no row of its own: `save_file` is not listed and only
 * decides whether its keys show.
 */
const sections: readonly Section[] = [
  {
    titleKey: 'helpDialog.section.navigationCommands',
    column: 'left',
    rows: [
      'open_command_palette',
      'open_help',
      'toggle_sidebar',
      'add_selection_to_chat',
      { action: 'cycle_agent', textKey: 'helpDialog.item.cycleAgent', icon: 'ai-agent' },
      { keys: 'Esc, Tab', partOf: 'cycle_agent', textKey: 'helpDialog.item.leaveChatInput', icon: 'text' },
      'open_model_selector',
      { keys: '↑↓', partOf: 'open_model_selector', textKey: 'helpDialog.item.navigateModels', icon: 'ai-generate-2' },
      { keys: '←→', partOf: 'open_model_selector', textKey: 'helpDialog.item.adjustThinkingMode', icon: 'brain-ai-3' },
      { action: 'cycle_thinking_variant', textKey: 'helpDialog.item.cycleThinkingVariant', icon: 'brain-ai-3' },
      'cycle_favorite_model_forward',
      'cycle_favorite_model_backward',
      'toggle_permission_auto_accept',
      'expand_input',
      { desktopBinding: 'mod+shift+alt+n', textKey: 'helpDialog.item.newWindow', icon: 'window' },
    ],
  },
  {
    titleKey: 'helpDialog.section.sessionManagement',
    column: 'right',
    rows: [
      'new_chat',
      'new_chat_worktree',
      'open_draft_project_picker',
      'open_draft_worktree_picker',
      'open_session_list',
      'session_history_back',
      'session_history_forward',
      'rename_current_session',
      'archive_current_session',
      { action: 'find_in_file', textKey: 'chat.search.placeholder', icon: 'search' },
      'open_timeline_dialog',
      'focus_input',
      'toggle_prompt_navigator',
      { action: 'abort_run', textKey: 'helpDialog.item.abortActiveRun', icon: 'close-circle' },
      'background_session_work',
    ],
  },
  {
    titleKey: 'helpDialog.section.panels',
    column: 'right',
    rows: [
      'search_files',
      { keys: 'Esc, Tab', partOf: 'save_file', textKey: 'helpDialog.item.leaveFileEditor', icon: 'text' },
      'toggle_terminal',
      'toggle_terminal_expanded',
      'add_terminal_output',
      'new_terminal',
      'clear_terminal',
      'previous_terminal',
      'next_terminal',
      { digitsOf: 'switch_context_surface', digits: '1...0' },
      { digitsOf: 'switch_session_tab', digits: '1...9' },
      'switch_session_previous',
      'switch_session_next',
      'close_session_tab',
    ],
  },
  {
    titleKey: 'helpDialog.section.interface',
    column: 'left',
    rows: ['cycle_theme', 'toggle_services_menu', 'toggle_source_board', 'open_project_actions', 'open_settings'],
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

/**
 * As `listHelpSections` returns it, `rows` has at least one entry.
 */
export type HelpSection = { titleKey: TranslationKey; column: Section['column']; rows: readonly HelpRow[] }

/** `usable`: the actions that something carries out now. */
export function listHelpSections(usable: ReadonlySet<string>, overrides: ShortcutOverrides): HelpSection[] {
  // The filter must come second, as a section is known to be empty only once its null rows are
  // gone. The spread makes new sections, so the shared table stays as it is.
  return sections
    .map((section) => ({ ...section, rows: section.rows.flatMap((row) => describeRow(row, usable, overrides) ?? []) }))
    .filter(({ rows }) => rows.length > 0)
}

/**
 * Null means no row at all. A row whose `keys` are null is still listed, for an action whose keys
 * the user took away.
 */
function describeRow(row: Row, usable: ReadonlySet<string>, overrides: ShortcutOverrides): HelpRow | null {
  const { icon, textKey } = lookOf(row)
  // Plain action names are strings, and `in` throws on a string, so the type is checked first.
  if (typeof row === 'object' && !('action' in row)) {
    const keys = readFixedKeys(row, usable, overrides)
    return keys ? { icon, textKey, keys, isKeptByBrowser: false } : null
  }
  const action = typeof row === 'string' ? row : row.action
  const binding = getShortcutBinding(action, overrides)
  // An empty binding hides the action even if it is usable, while the unassigned one passes on to
  // the next line and keeps its row.
  if (!usable.has(action) || binding === '') return null
  const keys = isUnassignedShortcut(binding) ? null : formatShortcutBinding(binding)
  // Asks about the raw binding, not the formatted label: `mod+n` gives true, `mod+alt+n` false.
  return { icon, textKey, keys, isKeptByBrowser: isBrowserReservedBinding(binding) }
}

/**
 * Entries with a `textKey` are returned whole, so the caller picks out the two fields it needs.
 */
function lookOf(row: Row): Look {
  if (typeof row === 'object' && 'textKey' in row) return row
  // Only a plain name or a `digitsOf` entry gets here, as the other kinds have a text of their
  // own.
  const action = typeof row === 'string' ? row : row.digitsOf
  return { icon: actionIcons[action], textKey: nameKeyOf(action) }
}

function readFixedKeys(row: FixedRow, usable: ReadonlySet<string>, overrides: ShortcutOverrides): string | null {
  if ('keys' in row) return usable.has(row.partOf) ? row.keys : null
  // `usable` is not asked here, since no action of the page stands behind these keys.
  if ('desktopBinding' in row) return isDesktopShell() ? formatShortcutBinding(row.desktopBinding) : null
  const prefix = formatShortcutBinding(getPrefixShortcutBinding(row.digitsOf, overrides))
  // With the prefix `mod+shift` and the digits `1...0` this reads `Ctrl+Shift + 1...0`. An empty
  // prefix gives no row, as digits alone would mislead.
  return usable.has(row.digitsOf) && prefix ? `${prefix} + ${row.digits}` : null
}
