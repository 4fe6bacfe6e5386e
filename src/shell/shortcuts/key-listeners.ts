import { isTextEntryTarget } from '../../ui/text-entry'
import type { ShortcutDispatcher } from './dispatcher'

/** Answers whether it used the key press. */
export type KeyTaker = (event: KeyboardEvent) => boolean

type ShortcutKeysOptions = {
  /** Key presses that belong to others: those in a terminal, for instance. */
  isForeign?: (event: KeyboardEvent) => boolean
  /** Who is asked before the shortcuts, and who gets what no shortcut used. */
  before?: KeyTaker[]
  after?: KeyTaker[]
}

/** Sends the key presses of this window to a dispatcher until the answered function is called. */
export function attachShortcutKeys(
  dispatcher: ShortcutDispatcher,
  { isForeign = () => false, before = [], after = [] }: ShortcutKeysOptions = {},
): () => void {
  /** The key that a shortcut has used last. While it is held, browsers would go on with what it means to them, such as printing. */
  let usedKey: string | null = null
  const hasModifierOf = (event: KeyboardEvent) => event.ctrlKey || event.metaKey || event.altKey
  const noteUse = (event: KeyboardEvent) => {
    usedKey = hasModifierOf(event) ? event.code : null
    event.preventDefault()
  }

  const takeSecondChord = (event: KeyboardEvent) => {
    if (event.repeat && event.code === usedKey && hasModifierOf(event)) event.preventDefault()
    else if (!event.repeat) usedKey = null
    if (!dispatcher.hasActivePrefix() || isForeign(event)) return
    const isTyping = !hasModifierOf(event) && event.key !== 'Escape' && isTextEntryTarget(event.target)
    const first = dispatcher.getActivePrefixTarget()
    // A field that has taken the place of the first one, as the editor does when it arrives, is no other field.
    const isElsewhere = event.target !== first && !(first instanceof Node && !first.isConnected)
    if (isTyping && isElsewhere) return dispatcher.clear()
    if (!dispatcher.dispatchActivePrefix(event)) return
    noteUse(event)
    event.stopPropagation()
  }
  const takers: KeyTaker[] = [...before, (event) => dispatcher.dispatch(event), ...after]
  const dispatch = (event: KeyboardEvent) => {
    // The key was no second chord: whoever gets what no shortcut used still wants it, as the message wants a letter.
    const isTried = dispatcher.consumeCapturedPrefixEvent(event)
    if (isForeign(event)) return
    // Escape leads out of what is open. Whoever has something to be left listens for it himself.
    if (event.key === 'Escape') return
    if ((isTried ? after : takers).some((take) => take(event))) noteUse(event)
  }
  const forget = () => dispatcher.handleBlur()

  window.addEventListener('keydown', takeSecondChord, true)
  window.addEventListener('keydown', dispatch)
  window.addEventListener('blur', forget)
  // Who turns to something else begins anew.
  window.addEventListener('pointerdown', forget, true)
  return () => {
    window.removeEventListener('pointerdown', forget, true)
    window.removeEventListener('keydown', takeSecondChord, true)
    window.removeEventListener('keydown', dispatch)
    window.removeEventListener('blur', forget)
  }
}
