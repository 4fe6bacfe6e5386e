import { followNamelessKeys } from './nameless-keys'
import { isTextEntryTarget } from './text-entry'

// A text field that takes the focus brings up the keyboard of the screen, which covers half of what a tap has asked for. So only
// who works with keys, or presses into a field, finds the cursor in it.

/** What made the last press, if no key has come since. */
let pointer: string | null = null
let focusedAtPress: Element | null = null

/** Whether a finger made the last press, and no key has come since. */
export const isFingerAtWork = () => pointer === 'touch'

/** The same for whatever presses. */
export const isPointerAtWork = () => pointer !== null

/** What had the focus when the last press began, which may have taken it. */
export const getFocusedAtPress = () => focusedAtPress

let pressedField: HTMLElement | null = null

/**
 * The text field that the last press of a mouse or pen went for, if no key has come since. An open menu covers the page, and is closed by
 * that press.
 */
export const getPressedField = () => (isPointerAtWork() && !isFingerAtWork() ? pressedField : null)

function findField({ target, clientX, clientY }: PointerEvent): HTMLElement | null {
  const isOnCover = target instanceof Element && target.matches('[role="presentation"][data-base-ui-inert]')
  const pressed = isOnCover ? document.elementsFromPoint(clientX, clientY)[1] : target
  const fields = 'input, textarea, [contenteditable="true"], [data-terminal-owner]'
  const field = pressed instanceof Element ? pressed.closest<HTMLElement>(fields) : null
  // What is typed into a terminal goes through a field beside its screen.
  return isTextEntryTarget(field) ? field : (field?.querySelector('textarea') ?? null)
}

export function focusForKeys(target: { focus(): void }): void {
  if (!isFingerAtWork()) target.focus()
}

globalThis.window?.addEventListener(
  'pointerdown',
  (event) => {
    pointer = event.pointerType
    focusedAtPress = document.activeElement
    pressedField = findField(event)
  },
  { capture: true },
)
globalThis.window?.addEventListener('keydown', () => void (pointer = null), { capture: true })
followNamelessKeys(() => void (pointer = null))
