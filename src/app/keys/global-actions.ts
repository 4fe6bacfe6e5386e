import { copyText } from '../../ui/copy-text'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { isUnpinnableSession } from '../../sessions/lists/pinned-sessions-store'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { askForFocusAfterPress } from '../../shell/awaited-focus'
import { contextPanelDirectoryKey, isSurfaceShown } from '../../shell/context-panel/context-panel'
import type { ContextSurfaceMode } from '../../shell/context-panel/context-surfaces'
import { runPaletteCommand } from '../../shell/palette-commands'
import { shortcutActionRegistry } from '../../shell/shortcuts/action-registry'
import type { ShortcutActionId } from '../../shell/shortcuts/actions'
import { openInSight } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { setThemeMode } from '../../theme/theme-choices'
import { isTextEntryTarget } from '../../ui/text-entry'
import { chooseSession } from '../../sidebar/rows/session-actions'
import { openProject } from '../palette/open-place'
import { awaitChatFolder } from '../panels/await-chat-folder'
import { readZone } from '../panels/zones/zone-view'
import { readSelectedText } from './selected-text'
import { readWindowViews } from './window-views'

// Hosts with menus of their own ask for actions by name. A name means here what the same control or shortcut does in the
// window, and nothing while the window has no such thing. Such a menu can be used over settings and dialogs, too.

const ui = () => useUIStore.getState()

function shortcut(id: ShortcutActionId): () => void {
  return () => void shortcutActionRegistry.invoke(id)
}

/** What these do shows above everything else, or is about what is there. */
const actionsInFront: Record<string, () => unknown> = {
  about: () => readWindowViews().hasDialog('isAboutDialogOpen') && ui().setAboutDialogOpen(true),
  settings: () => readWindowViews().has('settings') && ui().setSettingsDialogOpen(true),
  'command-palette': shortcut('open_command_palette'),
  // The palette finds files, too.
  'quick-open': () => ui().isCommandPaletteOpen || shortcut('open_command_palette')(),
  'help-dialog': shortcut('open_help'),
  'add-selection-to-chat': shortcut('add_selection_to_chat'),

  copy: copySelection,
  'theme-light': () => setThemeMode('light'),
  'theme-dark': () => setThemeMode('dark'),
  'theme-system': () => setThemeMode('system'),
  'download-logs': () => readWindowViews().hasDialog('isOpenCodeStatusDialogOpen') && ui().setOpenCodeStatusDialogOpen(true),
  'toggle-memory-debug': () => runPaletteCommand('toggle-memory-debug'),
}

/** What lies over the page closes first: a command that is typed into a terminal below would run unseen. */
const actionsInPage: Record<string, () => unknown> = {
  'toggle-sidebar': shortcut('toggle_sidebar'),

  'new-session': shortcut('new_chat'),
  'new-worktree-session': shortcut('new_chat_worktree'),
  'go-back': shortcut('session_history_back'),
  'go-forward': shortcut('session_history_forward'),
  'previous-session': () => stepSession(-1),
  'next-session': () => stepSession(1),
  'previous-project': () => stepProject(-1),
  'next-project': () => stepProject(1),
  'change-workspace': () => runPaletteCommand('add-project'),

  'toggle-right-sidebar': toggleRightZone,
  'open-right-sidebar-git': () => toggleOfferedSurface('git'),
  'open-right-sidebar-files': () => toggleOfferedSurface('file'),
  'toggle-terminal': shortcut('toggle_terminal'),
  'toggle-terminal-expanded': shortcut('toggle_terminal_expanded'),
}

/** Settings hide what these would close: whoever asks for it there wants to see it. */
const isOpenBehindSettings: Record<string, () => boolean> = {
  'toggle-sidebar': () => ui().isSidebarOpen && !ui().isMobile,
  'toggle-right-sidebar': () => readZone(getChatDirectory() ?? '', 'right').isOpen,
  'open-right-sidebar-git': () => returnToSurface('git'),
  'open-right-sidebar-files': () => returnToSurface('file'),
  'toggle-terminal': () => returnToSurface('terminal'),
}

/** Does what the menu of a host asks for. */
export function performGlobalAction(event: Event): void {
  const name = (event as CustomEvent<unknown>).detail
  if (typeof name !== 'string') return
  if (Object.hasOwn(actionsInFront, name)) actionsInFront[name]!()
  else if (Object.hasOwn(actionsInPage, name)) {
    const wasHidden = ui().isSettingsDialogOpen
    void openInSight(() => (wasHidden && isOpenBehindSettings[name]?.()) || actionsInPage[name]!())
  }
}

// ---- sessions and projects

/** From the last one the step leads to the first. Null: there is none. */
function stepThrough<Item extends { id: string }>(items: readonly Item[], currentId: string | null, delta: 1 | -1): Item | null {
  const place = items.findIndex(({ id }) => id === currentId)
  if (place < 0) return items.at(delta === 1 ? 0 : -1) ?? null
  return items[(place + delta + items.length) % items.length] ?? null
}

function stepSession(delta: 1 | -1): void {
  const sessions = useGlobalSessions.getState().activeSessions.filter((session) => !isUnpinnableSession(session))
  const target = stepThrough(sessions, useSessionUiStore.getState().currentSessionId, delta)
  if (target) chooseSession(target)
}

function stepProject(delta: 1 | -1): void {
  const { projects, activeProjectId } = useProjectsStore.getState()
  const target = stepThrough(projects, activeProjectId, delta)
  if (target) openProject(target)
}

// ---- panels

function toggleOfferedSurface(mode: ContextSurfaceMode): void {
  const directory = getChatDirectory()
  if (!directory || !readWindowViews().hasSurface(mode)) return
  if (!awaitChatFolder(mode, (found) => ui().showContextSurface(found, mode))) ui().toggleContextSurface(directory, mode)
}

function returnToSurface(mode: ContextSurfaceMode): boolean {
  const panel = ui().contextPanelByDirectory[contextPanelDirectoryKey(getChatDirectory() ?? '')]
  const isShown = isSurfaceShown(panel, ui().contextSurfaceZones, mode)
  if (isShown) askForFocusAfterPress(mode)
  return isShown
}

/** Closes what is open on the right, else brings back what was there last. */
function toggleRightZone(): void {
  const directory = getChatDirectory()
  if (!directory) return
  const { isOpen, tabs, activeTab } = readZone(directory, 'right')
  const lastTab = activeTab ?? tabs.at(-1)
  if (isOpen) ui().closeContextPanel(directory)
  else if (lastTab) {
    ui().setActiveContextPanelTab(directory, lastTab.id)
    askForFocusAfterPress(lastTab.mode)
  } else toggleOfferedSurface('git')
}

// ---- copying

/** Texts that are more than they look, such as rendered Markdown, copy themselves and say so by cancelling the event. */
function copySelection(): void {
  const isTaken = !window.dispatchEvent(new CustomEvent('morvalen:copy', { cancelable: true }))
  const text = isTextEntryTarget(document.activeElement) ? readSelectedText() : String(getSelection() ?? '')
  if (!isTaken && text) void copyText(text)
}
