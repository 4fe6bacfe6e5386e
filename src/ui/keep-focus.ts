/** For `onMouseDown`: the press leaves the focus, and a keyboard on the screen, with the field that is being written in. */
export const keepFocus = (event: { preventDefault(): void }) => event.preventDefault()
