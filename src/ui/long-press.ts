import { useEffect, useRef, type PointerEvent, type SyntheticEvent } from 'react'

const holdToOpen = 600
const stayAfterRelease = 1600
const allowedDrift = 10

/** Opens something while a finger or pen rests on it, and closes it a moment after. Mouse and keyboard have other ways. */
export function useLongPress(open: () => void, close: () => void) {
  const press = useRef<{ x: number; y: number } | null>(null)
  const isOpenedByPress = useRef(false)
  const openTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const closeTimer = useRef<ReturnType<typeof setTimeout>>(undefined)

  const forgetPress = () => {
    clearTimeout(openTimer.current)
    press.current = null
  }
  useEffect(
    () => () => {
      clearTimeout(openTimer.current)
      clearTimeout(closeTimer.current)
    },
    [],
  )

  return {
    onPointerDown(event: PointerEvent) {
      if (event.pointerType !== 'touch' && event.pointerType !== 'pen') return
      clearTimeout(closeTimer.current)
      forgetPress()
      press.current = { x: event.clientX, y: event.clientY }
      openTimer.current = setTimeout(() => {
        isOpenedByPress.current = true
        open()
      }, holdToOpen)
    },
    onPointerMove(event: PointerEvent) {
      if (!press.current) return
      const drift = Math.max(Math.abs(event.clientX - press.current.x), Math.abs(event.clientY - press.current.y))
      if (drift > allowedDrift) forgetPress()
    },
    onPointerEnd() {
      forgetPress()
      if (!isOpenedByPress.current) return
      clearTimeout(closeTimer.current)
      closeTimer.current = setTimeout(() => {
        isOpenedByPress.current = false
        close()
      }, stayAfterRelease)
    },
    /** Lifting the finger that asked for the explanation doesn't also press the button. */
    onClickCapture(event: SyntheticEvent) {
      if (!isOpenedByPress.current) return
      isOpenedByPress.current = false
      event.preventDefault()
      event.stopPropagation()
    },
    onContextMenu(event: SyntheticEvent) {
      if (isOpenedByPress.current) event.preventDefault()
    },
  }
}

export type LongPressHandlers = ReturnType<typeof useLongPress>
