import { useEffect, useState } from 'react'
import { getPrefixShortcutBinding } from '../../../shell/shortcuts/actions'
import { shortcutDigitOfEvent } from '../../../shell/shortcuts/event-keys'
import { isBindingHeld } from '../../../shell/shortcuts/matching'
import { useUIStore } from '../../../shell/ui-store'

/** Whoever knows the number is faster than this, and sees nothing flash. */
const hintDelay = 400

/** True while the keys are held that open a panel together with a number: the buttons then show theirs. */
export function useOrderHints(): boolean {
  const binding = useUIStore((state) => getPrefixShortcutBinding('switch_context_surface', state.shortcutOverrides))
  const [isShown, setShown] = useState(false)

  useEffect(() => {
    const heldKeys = new Set<string>()
    let timer: ReturnType<typeof setTimeout> | undefined
    /** A number was pressed: the hints have done their work until the keys are let go. */
    let isDone = false

    const hide = () => {
      if (timer === undefined) return
      clearTimeout(timer)
      timer = undefined
      setShown(false)
    }
    const update = () => {
      if (!isBindingHeld(binding, heldKeys)) {
        isDone = false
        hide()
      } else if (!isDone) {
        timer ??= setTimeout(() => setShown(true), hintDelay)
      }
    }
    const press = (event: KeyboardEvent) => {
      heldKeys.add(event.key.toLowerCase())
      if (shortcutDigitOfEvent(event) !== null && isBindingHeld(binding, heldKeys)) {
        isDone = true
        hide()
      } else update()
    }
    const release = (event: KeyboardEvent) => {
      heldKeys.delete(event.key.toLowerCase())
      update()
    }
    const leave = () => {
      heldKeys.clear()
      update()
    }

    window.addEventListener('keydown', press, true)
    window.addEventListener('keyup', release, true)
    window.addEventListener('blur', leave)
    return () => {
      window.removeEventListener('keydown', press, true)
      window.removeEventListener('keyup', release, true)
      window.removeEventListener('blur', leave)
      clearTimeout(timer)
    }
  }, [binding])
  return isShown
}
