import type { KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { focusChatInput } from '../../../sessions/chat-scope'
import { askForFileFocus } from '../../../kit/files/open-file-to-use'
import { isFileTab } from '../../../shell/context-panel/context-panel-tabs'
import type { ContextZone, ContextSurfaceMode } from '../../../shell/context-panel/context-surfaces'
import { getShortcutBinding } from '../../../shell/shortcuts/actions'
import { matchesShortcut } from '../../../shell/shortcuts/matching'
import { isShortcutGuardActive } from '../../../shell/shortcuts/shortcut-guard'
import { useUIStore } from '../../../shell/ui-store'
import { isImeComposing } from '../../../ui/ime-composing'
import { isTerminalElement } from '../../../ui/terminal-element'
import { isTextEntryTarget } from '../../../ui/text-entry'
import { focusZone } from './focus-zone'
import { readZone } from './zone-view'

/** Escape gives an expanded panel its size back, then closes it. The key that closes the tab of a chat closes the panel's own in here. */
export function handleZoneKeys(event: KeyboardEvent, directory: string, zone: ContextZone): void {
  const closingKey = getShortcutBinding('close_session_tab', useUIStore.getState().shortcutOverrides)
  if (!event.defaultPrevented && matchesShortcut(event.nativeEvent, closingKey) && !isShortcutGuardActive()) {
    event.preventDefault()
    return event.repeat ? undefined : closeShownTab(directory, zone)
  }
  if (event.defaultPrevented || !isLeavingKey(event)) return
  const { isOpen, isExpanded, activeTab } = readZone(directory, zone)
  if (!isOpen) return
  event.preventDefault()
  event.stopPropagation()
  const { closeContextZone, toggleContextPanelExpanded } = useUIStore.getState()
  if (isExpanded) return toggleContextPanelExpanded(directory, zone)
  closeContextZone(directory, zone)
  leaveSurface(activeTab!.mode)
}

/** What closes would take the focus with it: to its button beside the chat, or to the message if it has none. */
export function leaveSurface(mode: ContextSurfaceMode): void {
  const button = document.querySelector<HTMLElement>(`[data-context-mode="${mode}"]`)
  if (button) button.focus()
  else focusChatInput()
}

function closeShownTab(directory: string, zone: ContextZone): void {
  const { activeTab } = readZone(directory, zone)
  if (!activeTab) return
  flushSync(() => useUIStore.getState().closeContextPanelTab(directory, activeTab.id))
  const { isOpen, activeTab: next } = readZone(directory, zone)
  if (!isOpen || !next) return leaveSurface(activeTab.mode)
  // Unsaved text is asked about first.
  if (next.id === activeTab.id) return
  focusZone(zone)
  if (isFileTab(next) && next.targetPath) askForFileFocus(next.targetPath)
}

/** Where something is typed, in a terminal and in a chat Escape has another meaning, and an open menu closes first. */
function isLeavingKey(event: KeyboardEvent): boolean {
  if (event.key !== 'Escape' || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return false
  const { target } = event
  if (isImeComposing(event) || isTextEntryTarget(target) || isShortcutGuardActive()) return false
  return target instanceof Element && !isTerminalElement(target) && !target.closest('[data-chat-column]')
}
