import { flushSync } from 'react-dom'
import { isVSCodeWebView } from '../../runtime/platform'
import { focusChatInput } from '../../sessions/chat-scope'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { openNewSessionDraft, unlessHalfWritten, wishOfNewSession } from '../../sessions/drafts/session-draft'
import { askForFocus, type FocusPlace, isFocusAwaited, settleFocus } from '../../shell/awaited-focus'
import { focusComposerField } from '../../shell/composer-fields'
import { contextPanelDirectoryKey, isSurfaceShown } from '../../shell/context-panel/context-panel'
import { type ContextSurfaceMode, zoneOfSurface } from '../../shell/context-panel/context-surfaces'
import type { ShortcutHandler } from '../../shell/shortcuts/action-registry'
import type { ShortcutActionId } from '../../shell/shortcuts/actions'
import { shortcutDigitOfEvent } from '../../shell/shortcuts/event-keys'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { showChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { leaveForms } from '../../shell/unsaved-forms'
import { focusForKeys } from '../../ui/finger-at-work'
import { openLayers } from '../../ui/open-layers'
import { isTextEntryTarget } from '../../ui/text-entry'
import { awaitChatFolder } from '../panels/await-chat-folder'
import { usePanelDirectory } from '../panels/panel-directory'
import { readVisibleRailSurfaces, useHasRail } from '../panels/rail/rail-surfaces'
import { focusZone } from '../panels/zones/focus-zone'
import { uncoverSurface } from '../panels/zones/zone-view'
import { cycleTheme } from './cycle-theme'
import { useWindowViews, type WindowViews } from './window-views'

type WindowAction = {
  /** Whether the window has what the action is about; always, if it doesn't say. */
  isOffered?: (views: WindowViews) => boolean
  run: ShortcutHandler
}

const ui = () => useUIStore.getState()

/** What the window itself does with its shortcuts. What belongs to a feature is entered by that feature. */
const windowActions: { [Id in ShortcutActionId]?: WindowAction } = {
  open_command_palette: { run: togglePalette },
  open_help: { run: () => ui().toggleHelpDialog() },
  cycle_theme: { run: cycleTheme },
  open_settings: {
    isOffered: (views) => views.has('settings'),
    run: () => void leaveForms(() => ui().setSettingsDialogOpen(!ui().isSettingsDialogOpen)),
  },
  new_chat: { isOffered: (views) => views.has('chat'), run: openNewChat },
  toggle_sidebar: { isOffered: (views) => views.has('sidebar'), run: toggleSidebar },
  toggle_source_board: {
    isOffered: (views) => !isVSCodeWebView() && views.hasPage('isSourceBoardOpen'),
    run: () => !ui().isMobile && ui().setSourceBoardOpen(!ui().isSourceBoardOpen),
  },
  open_project_actions: {
    isOffered: (views) => !isVSCodeWebView() && views.hasDialog('isProjectActionsDialogOpen'),
    run: () => !ui().isMobile && ui().setProjectActionsDialogOpen(!ui().isProjectActionsDialogOpen),
  },
  toggle_terminal: { isOffered: (views) => views.hasSurface('terminal'), run: onWideScreen(toggleTerminal) },
  toggle_terminal_expanded: { isOffered: (views) => views.hasSurface('terminal'), run: onWideScreen(toggleTerminalExpanded) },
  search_files: { isOffered: (views) => views.hasSurface('file'), run: onWideScreen(searchFiles) },
}

/** A phone has no panels beside the chat. */
function onWideScreen(open: ShortcutHandler): ShortcutHandler {
  return (event) => !ui().isMobile && open(event)
}

export function useWindowActions(): void {
  const views = useWindowViews()
  const offered = Object.entries(windowActions).filter(([, { isOffered }]) => isOffered?.(views) ?? true)
  const hasRail = useHasRail(usePanelDirectory())
  useShortcutActions({
    ...Object.fromEntries(offered.map(([id, { run }]) => [id, run])),
    ...(hasRail && { switch_context_surface: openSurfaceAt }),
  })
}

/** What is chosen in it would open unseen under these. */
function togglePalette(): void {
  void leaveForms(() => {
    ui().setSettingsDialogOpen(false)
    ui().setHelpDialogOpen(false)
    ui().setSessionSwitcherOpen(false)
    ui().toggleCommandPalette()
  })
}

/** A new session where the current one works, or where the last one is half written. Outside of all projects that is a chat. */
export function openNewChat(): void {
  ui().setSessionSwitcherOpen(false)
  showChat()
  openNewSessionDraft(unlessHalfWritten(wishOfNewSession()))
  // Whoever presses its key in another text means to write here.
  if (document.activeElement?.matches('textarea')) focusForKeys({ focus: focusChatInput })
}

/** Phones have a sheet in the sidebar's place. */
export function toggleSidebar(): void {
  const { isMobile, isSessionSwitcherOpen, setSessionSwitcherOpen, toggleSidebar: toggle } = ui()
  if (isMobile) return setSessionSwitcherOpen(!isSessionSwitcherOpen)
  const isInside = document.activeElement?.closest('[data-left-sidebar]')
  toggle()
  // What closes would take the focus with it.
  if (isInside && !ui().isSidebarOpen) focusChatInput()
}

/** Opens the panel in the folder of the chat. What is typed until that is known waits for the panel, or for its field `place`. */
function openInChatFolder(mode: ContextSurfaceMode, open: (directory: string) => void, place: FocusPlace = mode): void {
  // Whoever has gone back to the message meanwhile writes on there.
  const openLate = (directory: string) => (isFocusAwaited(place) ? open(directory) : ui().showContextSurface(directory, mode))
  if (awaitChatFolder(place, openLate)) return askForFocus(place, { isHeld: true })
  const directory = getChatDirectory()
  if (directory) open(directory)
}

function toggleTerminal(event: KeyboardEvent): void {
  openInChatFolder('terminal', (directory) => goToSurface(directory, 'terminal', event))
}

/** Where the focus is, and the text that it has come from. What opens above the page only lies between, and gives it back. */
let panelNow: Element | null = null
let textBefore: HTMLElement | null = null
let leftNow: EventTarget | null = null

const isAbove = (target: EventTarget | null) => (target as Element).closest(openLayers) !== null

globalThis.window?.addEventListener('focusout', ({ target, relatedTarget }) => {
  if (!isAbove(target)) leftNow = relatedTarget && target
})
globalThis.window?.addEventListener('focusin', ({ target }) => {
  const panel = (target as Element).closest('[data-context-zone]')
  if (panel === panelNow || isAbove(target)) return
  panelNow = panel
  textBefore = isTextEntryTarget(leftNow) ? (leftNow as HTMLElement) : null
})

/** Opens a panel and leads into it. Pressed in there, the key closes it and leads back to the text before, or else to the message. */
function goToSurface(directory: string, mode: ContextSurfaceMode, { target }: KeyboardEvent): void {
  const zone = zoneOfSurface(ui().contextSurfaceZones, mode)
  const isShown = () => isSurfaceShown(ui().contextPanelByDirectory[contextPanelDirectoryKey(directory)], ui().contextSurfaceZones, mode)
  uncoverSurface(directory, mode)
  const isElsewhere = target instanceof Element && !target.closest(`[data-context-zone="${zone}"]`)
  // The focus can only go to what is drawn.
  if (!isShown() || !isElsewhere) flushSync(() => ui().toggleContextSurface(directory, mode))
  if (!isShown()) {
    settleFocus(mode)
    // The palette closes it also for somebody who is elsewhere, and leads back there.
    if (!panelNow?.matches(`[data-context-zone="${zone}"]`)) return
    return textBefore?.checkVisibility({ visibilityProperty: true }) ? focusComposerField(textBefore) : focusChatInput()
  }
  focusZone(zone)
  askForFocus(mode)
}

function toggleTerminalExpanded(): void {
  openInChatFolder('terminal', expandTerminal)
}

function expandTerminal(directory: string): void {
  const { contextSurfaceZones, showContextSurface, toggleContextPanelExpanded } = ui()
  const zone = zoneOfSurface(contextSurfaceZones, 'terminal')
  flushSync(() => {
    showContextSurface(directory, 'terminal')
    toggleContextPanelExpanded(directory, zone)
  })
  focusZone(zone)
  askForFocus('terminal')
}

function searchFiles(): boolean {
  if (!getChatDirectory()) return false
  openInChatFolder('file', searchFilesIn, 'file-search')
  return true
}

function searchFilesIn(directory: string): void {
  const { contextSurfaceZones, showContextSurface, setContextEditorTreeVisible, setContextEditorVisible } = ui()
  flushSync(() => {
    showContextSurface(directory, 'file')
    setContextEditorTreeVisible(true)
    // Where there is no room for both, the tree comes before the open file.
    setContextEditorVisible(false)
  })
  focusZone(zoneOfSurface(contextSurfaceZones, 'file'))
  askForFocus('file-search')
}

/** The digit counts the buttons of the rail; 0 is the tenth. */
function openSurfaceAt(event: KeyboardEvent): boolean {
  const directory = getChatDirectory()
  const place = Number(shortcutDigitOfEvent(event)) || 10
  const surface = directory && !ui().isMobile ? readVisibleRailSurfaces(directory)[place - 1] : undefined
  if (!directory || !surface) return false
  openInChatFolder(surface.mode, (found) => goToSurface(found, surface.mode, event))
  return true
}
