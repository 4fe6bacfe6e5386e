import { isTextEntryTarget } from '../../ui/text-entry'
import type { ShortcutDispatcher } from './dispatcher'

/** Sends the key presses of this window to a dispatcher until the answered function is called. */
export function attachShortcutKeys(dispatcher: ShortcutDispatcher): () => void {
  const takeSecondChord = (event: KeyboardEvent) => {
    if (!dispatcher.hasActivePrefix()) return
    const isTyping = !event.ctrlKey && !event.metaKey && !event.altKey && isTextEntryTarget(event.target)
    if (isTyping && event.target !== dispatcher.getActivePrefixTarget()) return dispatcher.clear()
    if (!dispatcher.dispatchActivePrefix(event)) return
    event.preventDefault()
    event.stopPropagation()
  }
  const dispatch = (event: KeyboardEvent) => {
    if (dispatcher.consumeCapturedPrefixEvent(event)) return
    if (dispatcher.dispatch(event)) event.preventDefault()
  }
  const forget = () => dispatcher.handleBlur()

  window.addEventListener('keydown', takeSecondChord, true)
  window.addEventListener('keydown', dispatch)
  window.addEventListener('blur', forget)
  return () => {
    window.removeEventListener('keydown', takeSecondChord, true)
    window.removeEventListener('keydown', dispatch)
    window.removeEventListener('blur', forget)
  }
}
