import { flushSync } from 'react-dom'
import { normalizePath } from '../../lib/paths'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { askForFocus, isFocusAwaited, settleFocus } from '../../shell/awaited-focus'
import { isMessageGoingOn } from '../../shell/composer-fields'
import { contextPanelDirectoryKey, isSurfaceShown } from '../../shell/context-panel/context-panel'
import { registerLiveTerminalTest } from '../../shell/context-panel/context-panel-rooms'
import { useUIStore } from '../../shell/ui-store'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { isTextEntryTarget } from '../../ui/text-entry'
import { findTerminalTab, getFolderTerminals, setActiveTab } from '../sessions/terminal-store'
import { isActionLive } from './action-folders'

// The panel goes on showing another folder's terminals for as long as an action runs there.
registerLiveTerminalTest((directory) =>
  getFolderTerminals(directory).tabs.some(({ actionId, status }) => actionId !== null && isActionLive(status)),
)

/**
 * For the press that starts or shows a run. What that asks for, such as a password, is typed into its terminal, and must not end as a
 * message to the agent, although the terminal is still to come.
 */
export function askForRunFocus(): void {
  if (!isMessageGoingOn() && !isFingerAtWork()) askForFocus('terminal', { isHeld: true })
}

/** Beside the chat of this folder; that is the current one unless another is named. */
export function showRun(directory: string, tabId: string, chat = getChatDirectory() ?? directory): void {
  setActiveTab(directory, tabId)
  const wasWriting = isMessageGoingOn()
  flushSync(() => useUIStore.getState().openContextPanelTab(chat, { mode: 'terminal', targetDirectory: directory }))
  // That may have been the message of a commit, which the terminal now covers. Whoever writes elsewhere by then goes on there.
  if (wasWriting && !isInField() && isActionLive(findTerminalTab(directory, tabId)?.status)) askForRunFocus()
  if (!isFocusAwaited('terminal')) return
  if (isRunSeen(directory, tabId)) askForFocus('terminal')
  else settleFocus('terminal')
}

/** What is hidden keeps the focus for a moment. */
function isInField(): boolean {
  const { activeElement } = document
  return isTextEntryTarget(activeElement) && activeElement!.checkVisibility({ visibilityProperty: true })
}

/** For the press that asks to see it. One that has ended is only read. */
export function openRun(directory: string, tabId: string): void {
  if (isActionLive(findTerminalTab(directory, tabId)?.status)) askForRunFocus()
  showRun(directory, tabId)
}

export function isRunSeen(directory: string, tabId: string): boolean {
  const chat = getChatDirectory()
  if (!chat || getFolderTerminals(directory).activeTabId !== tabId) return false
  const { contextPanelByDirectory, contextSurfaceZones } = useUIStore.getState()
  const panel = contextPanelByDirectory[contextPanelDirectoryKey(chat)]
  const shown = panel?.tabs.find(({ mode }) => mode === 'terminal')?.targetDirectory ?? chat
  return isSurfaceShown(panel, contextSurfaceZones, 'terminal') && normalizePath(shown) === directory
}
