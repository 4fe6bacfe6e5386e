import type { KeyboardEvent } from 'react'
import type { ContextZone } from '../../../shell/context-panel/context-surfaces'
import { isShortcutGuardActive } from '../../../shell/shortcuts/shortcut-guard'
import { useUIStore } from '../../../shell/ui-store'
import { isImeComposing } from '../../../ui/ime-composing'
import { isTerminalElement } from '../../../ui/terminal-element'
import { isTextEntryTarget } from '../../../ui/text-entry'
import { readZone } from './zone-view'

/** Escape gives an expanded panel its size back, then closes it. */
export function handleZoneKeys(event: KeyboardEvent, directory: string, zone: ContextZone): void {
  if (event.defaultPrevented || !isLeavingKey(event)) return
  const { isOpen, isExpanded, activeTab } = readZone(directory, zone)
  if (!isOpen) return
  event.preventDefault()
  event.stopPropagation()
  const { closeContextZone, toggleContextPanelExpanded } = useUIStore.getState()
  if (isExpanded) return toggleContextPanelExpanded(directory, zone)
  closeContextZone(directory, zone)
  document.querySelector<HTMLElement>(`[data-context-mode="${activeTab!.mode}"]`)?.focus()
}

/** Where something is typed, in a terminal and in a chat Escape has another meaning, and an open menu closes first. */
function isLeavingKey(event: KeyboardEvent): boolean {
  if (event.key !== 'Escape' || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return false
  const { target } = event
  if (isImeComposing(event) || isTextEntryTarget(target) || isShortcutGuardActive()) return false
  return target instanceof Element && !isTerminalElement(target) && !target.closest('[data-chat-column]')
}
