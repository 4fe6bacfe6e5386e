import { isTextEntryTarget } from './text-entry'

/** For `onMouseDown`: the press leaves the focus, and a keyboard on the screen, with the field that is being written in. */
export const keepFocus = (event: { preventDefault(): void }) => event.preventDefault()

/** Whoever presses this looks around, and stays with what they write. */
export const isScrollbar = (target: EventTarget | null) => target instanceof Element && target.closest('.overlay-scrollbar') !== null

type MousePress = { currentTarget: EventTarget | null; target: EventTarget | null; preventDefault(): void }

/**
 * For `onMouseDown` around a field and its buttons: they leave the focus with the field, disabled ones too, on which a press falls
 * through. Safari gives it to no button that is pressed, and letters that nobody has the focus for go into the chat's message.
 */
export function keepFocusInside(event: MousePress): void {
  const { target, currentTarget } = event
  if (!(target instanceof Element) || !(currentTarget instanceof Element) || isTextEntryTarget(target)) return
  event.preventDefault()
  if (!currentTarget.contains(document.activeElement)) target.closest('button')?.focus({ preventScroll: true })
}
