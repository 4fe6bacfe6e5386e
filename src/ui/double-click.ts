import type { MouseEvent as ReactMouseEvent } from 'react'
import { isFingerAtWork } from './finger-at-work'

// What a click does may take its button away, and the second half of a double click then meets whatever has moved there.

const controls = 'button, label:has([type="checkbox"]), [aria-checked]'

let pressed: Element | null = null
let pressedControl: Element | null | undefined

/** What the first half of a double click has pressed. A press that only closed a menu is none: the next click stands for itself. */
export const findFirstHalf = ({ detail }: ReactMouseEvent) => (detail > 1 ? pressed : null)

/** For what opens and closes. Fingers tap twice only if they mean it, and whoever clicks a third time means each click. */
export const isSecondHalf = ({ detail }: Pick<UIEvent, 'detail'>) => detail === 2 && pressed !== null && !isFingerAtWork()

/** For views that a click swaps, as `onClickCapture`: the second half does nothing when what the first has pressed is gone. */
export function dropLostHalf(event: ReactMouseEvent): void {
  if (event.detail !== 2 || pressed?.isConnected !== false) return
  event.preventDefault()
  event.stopPropagation()
}

function notePress(event: MouseEvent): void {
  const target = event.target as Element
  const isBackdrop = target.role === 'presentation'
  if (event.detail <= 1) {
    pressed = isBackdrop ? null : target
    pressedControl = pressed?.closest(controls)
    return
  }
  // What the first half has opened keeps the focus, and no word is selected that has moved there.
  if (isBackdrop || (pressedControl && !pressedControl.contains(target))) event.preventDefault()
  dropSecondHalf(event)
}

/** The button of a notice is still there for a moment, and must not do its work again. Who clicks notices away means each click. */
const switches = '[aria-expanded], [aria-pressed], [aria-checked], label, [data-sonner-toast] button:not([data-close-button])'

/** What the first half has opened or switched on stays so, and keeps the focus. So does a switch that has moved there. */
function dropSecondHalf(event: MouseEvent): void {
  const control = (event.target as Element).closest(controls)
  if (!isSecondHalf(event) || !control?.matches(switches)) return
  event.preventDefault()
  event.stopPropagation()
}

globalThis.window?.addEventListener('mousedown', notePress, { capture: true })
globalThis.window?.addEventListener('click', dropSecondHalf, { capture: true })
