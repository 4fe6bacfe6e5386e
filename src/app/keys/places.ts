import { isShortcutGuardActive } from '../../shell/shortcuts/shortcut-guard'
import { openLayers } from '../../ui/open-layers'
import { isTerminalElement } from '../../ui/terminal-element'

// Where a key is pressed decides what it means. The chat marks its places with attributes.

export function closest(target: EventTarget | null, selector: string): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>(selector) : null
}

export function isInTerminal({ target }: Event): boolean {
  return target instanceof Element && isTerminalElement(target)
}

/** In the field where a message is written, but not in that of a side conversation. */
export function isInComposer({ target }: Event): boolean {
  return closest(target, '[data-chat-input="true"]') !== null && !isInSideConversation(target)
}

export function isInSideConversation(target: EventTarget | null): boolean {
  return closest(target, '[data-btw-composer="true"]') !== null
}

/** Something lies open above the page, or the key was pressed in such a thing: Escape closes that first. */
export function isLayerInvolved({ target }: Event): boolean {
  return isShortcutGuardActive() || closest(target, openLayers) !== null
}
