/*
 * Gathers the commands that the palette can offer now. Those of the window stand in one table,
 * made once when the module loads, so their checks and runs look up state when they are called and
 * not before. useCommands gives each of them the views and the translator, adds the terminal's
 * actions and what features have entered in the store, and sorts everything by one list of ids.
 * Whoever adds a command to the table should also name it in that list, or it comes behind the
 * named ones.
 */
import { useMemo } from 'react'
import { restartOpenCode } from '../../config/opencode/restart-opencode'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate, TranslationKey } from '../../i18n/translate'
import { copyTextToClipboard } from '../../runtime/clipboard'
import { isVSCodeWebView } from '../../runtime/platform'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { usePaletteCommands, type PaletteCommand } from '../../shell/palette-commands'
import { actionIcons, type ListedActionId, nameKeyOf } from '../../shell/shortcuts/action-names'
import { shortcutActionRegistry } from '../../shell/shortcuts/action-registry'
import { useUIStore } from '../../shell/ui-store'
import { useActionCommands } from '../../terminal/actions/use-action-commands'
import { toast } from '../../ui/toast'
import { useWindowViews, type WindowViews } from '../keys/window-views'

/**
 * Asks for the state at every call, because the table below outlives any single state and stands
 * outside of components, where hooks can't be used.
 */
const ui = () => useUIStore.getState()

/**
 * Differs from a palette command in the three fields that need something from a component: the
 * title is a key still to be translated, `isOffered` takes the views and `run` the translator.
 * useCommands fills these in.
 */
type WindowCommand = Omit<PaletteCommand, 'title' | 'isOffered' | 'run'> & {
  /**
   * The function form is for a name that depends on state; it is called each time the title is
   * translated.
   */
  titleKey: TranslationKey | (() => TranslationKey)
  /** Whether there is something that the command can do now; always, if it doesn't say. */
  isOffered?: (views: WindowViews) => boolean
  run: (t: Translate) => unknown
}

/** The name, icon and keys of an action that does the same. */
function looksLike(shortcutId: ListedActionId): Pick<WindowCommand, 'titleKey' | 'icon' | 'shortcutId'> {
  // Spread into a command, this sets just these three fields. The id, the check and the run stay
  // with the command itself, which may therefore do something other than invoke the action.
  return { titleKey: nameKeyOf(shortcutId), icon: actionIcons[shortcutId], shortcutId }
}

/** A command that runs an action. It is there as soon as somebody carries the action out. */
function actionCommand(id: string, shortcutId: ListedActionId): WindowCommand {
  // Both the check and the run go through the registry, so the command needs no knowledge of who
  // carries the action out. The spread lets a caller override single fields afterwards.
  return {
    id,
    ...looksLike(shortcutId),
    isOffered: () => shortcutActionRegistry.actionIds().includes(shortcutId),
    run: () => shortcutActionRegistry.invoke(shortcutId),
  }
}

const windowCommands: readonly WindowCommand[] = [
  actionCommand('new-session', 'new_chat'),
  actionCommand('new-mini-chat', 'new_mini_chat'),
  actionCommand('new-worktree', 'new_chat_worktree'),
  {
    id: 'new-worktree-dialog',
    titleKey: 'commandPalette.item.newWorktreeDialog',
    icon: 'git-branch',
    isOffered: (views) => views.hasDialog('isNewWorktreeDialogOpen'),
    run: () => ui().setNewWorktreeDialogOpen(true),
  },
  {
    ...actionCommand('toggle-sidebar', 'toggle_sidebar'),
    // Must stand behind the spread to replace the title from there; the icon, the keys and the run
    // of the action remain.
    titleKey: () => (ui().isMobile ? 'commandPalette.item.showSessionSwitcher' : nameKeyOf('toggle_sidebar')),
  },
  actionCommand('toggle-terminal', 'toggle_terminal'),
  {
    id: 'context-usage',
    titleKey: 'commandPalette.item.showContextUsage',
    icon: 'pie-chart',
    isOffered: (views) => views.hasSurface('context') && getChatDirectory() !== undefined,
    // The folder is read again, since the chat may have changed between the offer and the choice.
    run: () => ui().openContextOverview(getChatDirectory() ?? ''),
  },
  { ...actionCommand('cycle-theme', 'cycle_theme'), isSecondary: true },
  {
    id: 'open-settings',
    ...looksLike('open_settings'),
    // Asks the views, not the registry: the row has the look of an action, but the run below sets
    // the store directly.
    isOffered: (views) => views.has('settings'),
    run: () => ui().setSettingsDialogOpen(true),
  },
  {
    id: 'open-source-board',
    ...looksLike('toggle_source_board'),
    isSecondary: true,
    isOffered: (views) => !isVSCodeWebView() && views.hasPage('isSourceBoardOpen'),
    run: () => ui().setSourceBoardOpen(true),
  },
  {
    id: 'open-integrations',
    titleKey: 'integrationsCatalog.page.title',
    icon: 'puzzle',
    isSecondary: true,
    isOffered: (views) => views.hasPage('isIntegrationsCatalogOpen'),
    run: () => ui().setIntegrationsCatalogOpen(true),
  },
  {
    id: 'reload-ui',
    titleKey: 'commandPalette.item.reloadUi',
    icon: 'refresh',
    isSecondary: true,
    isOffered: () => !isVSCodeWebView(),
    run: () => window.location.reload(),
  },
  {
    id: 'copy-session-id',
    titleKey: 'commandPalette.item.copySessionId',
    icon: 'file-copy',
    isSecondary: true,
    // Matches the guard in copySessionId, so that the row shows only while there is an id to copy.
    isOffered: () => useSessionUiStore.getState().currentSessionId !== null,
    run: copySessionId,
  },
  {
    id: 'open-archive',
    titleKey: 'commandPalette.item.openArchive',
    icon: 'archive',
    isSecondary: true,
    isOffered: (views) => views.hasPage('isArchivePageOpen'),
    run: () => {
      ui().setSessionSwitcherOpen(false)
      ui().setArchivePageOpen(true)
    },
  },
  {
    id: 'open-usage',
    titleKey: 'commandPalette.item.openUsage',
    icon: 'bar-chart-2',
    isSecondary: true,
    isOffered: (views) => views.hasPage('isUsageStatsPageOpen'),
    run: () => {
      ui().setSessionSwitcherOpen(false)
      ui().setUsageStatsPageOpen(true)
    },
  },
  {
    id: 'restart-opencode',
    titleKey: 'commandPalette.item.restartOpenCode',
    icon: 'restart',
    isSecondary: true,
    isOffered: () => !isVSCodeWebView(),
    run: restartOpenCode,
  },
  {
    id: 'open-project-actions',
    ...looksLike('open_project_actions'),
    isSecondary: true,
    isOffered: (views) => views.hasDialog('isProjectActionsDialogOpen'),
    run: () => ui().setProjectActionsDialogOpen(true),
  },
]

/**
 * Takes the translator as an argument because it runs outside of any component. Either outcome of
 * the copying is told in a toast.
 */
async function copySessionId(t: Translate): Promise<void> {
  const { currentSessionId } = useSessionUiStore.getState()
  // The session may have been left since the row was offered; then nothing is copied and nothing
  // is said.
  if (!currentSessionId) return
  const { ok } = await copyTextToClipboard(currentSessionId)
  if (ok) toast.success(t('sessions.sidebar.session.copyId.success'))
  else toast.error(t('sessions.sidebar.session.copyId.error'))
}

/** The order in which commands are listed, whoever enters them. Those that are not named here come last. */
const listed = [
  'new-session',
  'new-mini-chat',
  'new-worktree',
  'new-worktree-dialog',
  'add-project',
  'toggle-sidebar',
  'toggle-terminal',
  'context-usage',
  'cycle-theme',
  'open-status',
  'open-settings',
  'open-source-board',
  'reload-ui',
  'pin-session',
  'copy-session-id',
  'open-multi-run',
  'open-archive',
  'open-notes',
  'open-todos',
  'restart-opencode',
  'toggle-memory-debug',
  'open-project-actions',
]

/**
 * An id that is not listed gets the length of the list, 22, where indexOf alone would say -1 and
 * put it first. So 'add-project' has place 4, while 'open-usage' and 'open-integrations' both have
 * 22.
 */
function placeOf({ id }: PaletteCommand): number {
  const place = listed.indexOf(id)
  return place < 0 ? listed.length : place
}

/** Everything that can be done now: by the window itself and by its features. */
export function useCommands(): readonly PaletteCommand[] {
  const { t } = useI18n()
  const views = useWindowViews()
  const entered = usePaletteCommands((state) => state.commands)
  const actions = useActionCommands()
  // The checks run in here, so they are asked again when one of the four dependencies changes, not
  // at every drawing.
  return useMemo(() => {
    const own = windowCommands
      .filter(({ isOffered }) => isOffered?.(views) ?? true)
      .map(({ titleKey, isOffered: _holds, run, ...command }): PaletteCommand => ({
        ...command,
        // The title is translated by whoever shows it, whereas the run below is bound to the
        // translator of this drawing; that is why `t` is a dependency.
        title: (translate) => translate(typeof titleKey === 'function' ? titleKey() : titleKey),
        run: () => run(t),
      }))
    // The store keeps lists under keys, and flattening makes them one. A command without a check
    // is always offered, here as above.
    const others = Object.values(entered)
      .flat()
      .filter(({ isOffered }) => isOffered?.() ?? true)
    // Sorting is stable, so commands with the same place keep this order: the window's own, then
    // actions, then those of features. The spread makes a new array, and sorting it in place
    // leaves the sources untouched.
    return [...own, ...actions, ...others].sort((one, other) => placeOf(one) - placeOf(other))
  }, [t, views, entered, actions])
}
