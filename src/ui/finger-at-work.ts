import { followNamelessKeys } from './nameless-keys'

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

export function focusForKeys(target: { focus(): void }): void {
  if (!isFingerAtWork()) target.focus()
}

globalThis.window?.addEventListener(
  'pointerdown',
  ({ pointerType }) => {
    pointer = pointerType
    focusedAtPress = document.activeElement
  },
  { capture: true },
)
globalThis.window?.addEventListener('keydown', () => void (pointer = null), { capture: true })
followNamelessKeys(() => void (pointer = null))
