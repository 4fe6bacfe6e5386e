import type { MouseEvent as ReactMouseEvent } from 'react'

// What a click does may take its button away, and the second half of a double click then meets whatever has moved there.

let pressed: Element | null = null

/** What the first half of a double click has pressed. A press that only closed a menu is none: the next click stands for itself. */
export const findFirstHalf = ({ detail }: ReactMouseEvent) => (detail > 1 ? pressed : null)

/** For views that a click swaps, as `onClickCapture`: the second half does nothing when what the first has pressed is gone. */
export function dropLostHalf(event: ReactMouseEvent): void {
  if (findFirstHalf(event)?.isConnected !== false) return
  event.preventDefault()
  event.stopPropagation()
}

function notePress(event: MouseEvent): void {
  const target = event.target as Element
  const isBackdrop = target.role === 'presentation'
  if (event.detail <= 1) pressed = isBackdrop ? null : target
  // What the first half has opened keeps the focus. Text that was only drawn anew is no button: its words can be selected.
  else if (isBackdrop || (pressed?.isConnected === false && pressed.closest('button'))) event.preventDefault()
}

globalThis.window?.addEventListener('mousedown', notePress, { capture: true })
