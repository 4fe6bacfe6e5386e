import { pause } from '../lib/pause'
import { isTerminalElement } from './terminal-element'
import { isTyping } from './typing'

// Some reloads come unasked: after an update, or when a window has come to need the other surface. Nothing half typed goes with them.

/** Half-typed forms, and text in dialogs. */
const typedText = '[data-unsaved="true"], [role="dialog"] :is(input, textarea):read-write:not(:placeholder-shown, [data-settings-view] *)'
/** In milliseconds. */
const nextLook = 1_000

const holders = new Set<() => boolean>()

/** For text that stands in no form, and that nobody keeps over a reload. */
export function holdReloads(isAnythingTyped: () => boolean): void {
  holders.add(isAnythingTyped)
}

/** A name in a list, for instance, or a file. Messages have a holder of their own, as most of them are kept. */
function isFieldInUse(): boolean {
  const field = document.activeElement
  if (!field || field.closest('[data-chat-input]')) return false
  // Nothing says whether a command is half typed there. In the next page the rest of it, or of a password, would be a message.
  if (isTerminalElement(field)) return true
  const isPlain = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
  return field.matches(':read-write') && (isPlain ? field.value : field.textContent) !== ''
}

/** For whoever reloads the page unasked. A message is kept, but not the keys that are pressed while the next page loads. */
export async function untilNothingIsTyped(): Promise<void> {
  while (isTyping() || document.querySelector(typedText) || isFieldInUse() || [...holders].some((isTyped) => isTyped()))
    await pause(nextLook)
}
