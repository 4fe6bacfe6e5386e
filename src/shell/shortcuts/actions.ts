import { isRightToLeft } from '../../i18n/translate-now'
import { shortcutActionRegistry } from './action-registry'
import { unassignedShortcutBinding } from './binding'

// Everything that can be done with a shortcut. Who does it enters a handler under the action's name (use-shortcut-actions.ts).

const defaultBindings = {
  session: {
    add_selection_to_chat: 'mod+l',
    focus_input: 'mod+i',
    open_timeline_dialog: 'mod+k t',
    new_chat: 'mod+n',
    switch_session_previous: 'mod+alt+arrowleft',
    switch_session_next: 'mod+alt+arrowright',
    session_history_back: 'mod+[',
    session_history_forward: 'mod+]',
    rename_current_session: 'mod+k r',
    archive_current_session: 'mod+k backspace',
    toggle_permission_auto_accept: 'mod+k a',
    close_session_tab: 'alt+w',
    open_draft_project_picker: 'mod+k p',
    open_draft_worktree_picker: 'mod+k g',
    open_session_list: 'mod+k l',
    new_chat_worktree: 'mod+shift+n',
    new_mini_chat: 'mod+alt+n',
    expand_input: 'mod+shift+e',
    toggle_dictation: 'mod+alt+v',
    readback_once: 'mod+shift+enter',
    abort_run: 'escape',
    background_session_work: 'mod+shift+b',
  },
  models: {
    open_model_selector: 'mod+shift+m',
    cycle_thinking_variant: 'mod+shift+t',
    cycle_agent: 'tab',
    cycle_favorite_model_forward: 'ctrl+alt+]',
    cycle_favorite_model_backward: 'ctrl+alt+[',
  },
  panels: {
    toggle_terminal: 'mod+j',
    toggle_terminal_expanded: 'mod+shift+j',
    add_terminal_output: 'mod+shift+l',
    new_terminal: 'alt+shift+t',
    clear_terminal: 'alt+shift+k',
    previous_terminal: 'alt+shift+arrowleft',
    next_terminal: 'alt+shift+arrowright',
    toggle_sidebar: 'mod+b',
    toggle_source_board: 'mod+k b',
    toggle_prompt_navigator: 'mod+k n',
    switch_session_tab: 'mod',
    switch_context_surface: 'mod+alt',
    toggle_services_menu: 'mod+k i',
    search_files: 'mod+shift+f',
  },
  /** These act on the file that is shown. */
  navigation: {
    save_file: 'mod+s',
    find_in_file: 'mod+f',
    open_go_to_line: 'alt+g',
    open_document_symbols: 'mod+shift+o',
    comment_on_lines: 'mod+alt+m',
  },
  application: {
    open_command_palette: 'mod+p',
    open_settings: 'mod+comma',
    open_help: 'mod+k h',
    open_project_actions: 'mod+alt+r',
    cycle_theme: 'mod+k c',
  },
  /** These work everywhere in the system. The desktop shell takes them up once they are bound. */
  desktop: {
    mini_chat_global: unassignedShortcutBinding,
    quake_mode_global: unassignedShortcutBinding,
  },
} as const

type Categories = typeof defaultBindings
export type ShortcutCategory = keyof Categories
export type ShortcutActionId = { [Category in ShortcutCategory]: keyof Categories[Category] }[ShortcutCategory]

const fixedActions = ['abort_run', 'cycle_thinking_variant', 'save_file', 'find_in_file'] as const
const prefixStyleActions = ['switch_session_tab', 'switch_context_surface'] as const

export type FixedActionId = (typeof fixedActions)[number]
export type PrefixShortcutActionId = (typeof prefixStyleActions)[number]

export type ShortcutAction = {
  id: ShortcutActionId
  category: ShortcutCategory
  defaultBinding: string
  /** Whether the user may choose other keys. */
  customizable: boolean
  /** The binding has only modifiers, and takes a digit with them. */
  prefixStyle?: true
}

/** The categories in the order in which they are listed, each with its actions. */
export const shortcutActionTable: readonly { category: ShortcutCategory; actions: readonly ShortcutAction[] }[] = Object.entries(
  defaultBindings,
).map(([category, bindings]) => ({
  category: category as ShortcutCategory,
  actions: Object.entries(bindings).map(([id, binding]) => createAction(id as ShortcutActionId, category as ShortcutCategory, binding)),
}))

function createAction(id: ShortcutActionId, category: ShortcutCategory, binding: string): ShortcutAction {
  return {
    id,
    category,
    // An arrow leads where it points: the next tab is on the left where one reads from right to left.
    get defaultBinding() {
      return isRightToLeft() ? binding.replace(/left|right/, (side) => (side === 'left' ? 'right' : 'left')) : binding
    },
    customizable: !isOneOf(fixedActions, id),
    ...(isOneOf(prefixStyleActions, id) && { prefixStyle: true }),
  }
}

function isOneOf<Id extends string>(ids: readonly Id[], id: string): id is Id {
  return (ids as readonly string[]).includes(id)
}

const actions = shortcutActionTable.flatMap((category) => category.actions)
const actionsById = new Map<string, ShortcutAction>(actions.map((action) => [action.id, action]))

export function listShortcutActions(): readonly ShortcutAction[] {
  return actions
}

/** The actions that something in this window carries out at the moment. */
export function listUsableShortcutActions(): ShortcutAction[] {
  const handled = new Set(shortcutActionRegistry.actionIds())
  return actions.filter(({ id }) => handled.has(id))
}

export function findShortcutAction(id: string): ShortcutAction | undefined {
  return actionsById.get(id)
}

/** The bindings the user chose, by action. */
export type ShortcutOverrides = Readonly<Record<string, string>>

/** The binding of an action as it is now; empty for an unknown one. */
export function getShortcutBinding(id: string, overrides: ShortcutOverrides): string {
  return overrides[id] ?? findShortcutAction(id)?.defaultBinding ?? ''
}

/** The modifiers that make a digit one of these actions. */
export function getPrefixShortcutBinding(id: PrefixShortcutActionId, overrides: ShortcutOverrides): string {
  return getShortcutBinding(id, overrides)
}
