/** For `onMouseDown`: the press leaves the focus, and a keyboard on the screen, with the field that is being written in. */
export const keepFocus = (event: { preventDefault(): void }) => event.preventDefault()

type MousePress = { currentTarget: EventTarget | null; target: EventTarget | null; preventDefault(): void }

/**
 * For `onMouseDown` around a field and its buttons: they leave the focus with the field. Safari gives it to no button that is
 * pressed, and letters that nobody has the focus for go into the chat's message.
 */
export function keepFocusInside(event: MousePress): void {
  const button = event.target instanceof Element && event.target.closest('button')
  if (!button || !(event.currentTarget instanceof Element)) return
  event.preventDefault()
  if (!event.currentTarget.contains(document.activeElement)) button.focus({ preventScroll: true })
}
