import { pause } from '../lib/pause'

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

/** A name in a list, for instance. Messages have a holder of their own, as most of them are kept. */
function isFieldInUse(): boolean {
  const field = document.activeElement
  const hasText =
    (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) && field.matches(':read-write') && field.value !== ''
  return hasText && !field.closest('[data-chat-input]')
}

/** For whoever reloads the page unasked. */
export async function untilNothingIsTyped(): Promise<void> {
  while (document.querySelector(typedText) || isFieldInUse() || [...holders].some((isTyped) => isTyped())) await pause(nextLook)
}
