import { isImeComposing } from './ime-composing'

// What all lists of choices share: Control with N and P stands for the arrow keys, and Escape only counts outside an input method.

export type ListNavigationKey = 'ArrowDown' | 'ArrowUp'

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

/** The arrow key that a key press stands for in a list. */
export function listNavigationKeyFor(event: KeyPress): ListNavigationKey | null {
  if (!event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return null
  // The physical key counts too: other alphabets have other letters there.
  if (event.key.toLowerCase() === 'n' || event.code === 'KeyN') return 'ArrowDown'
  if (event.key.toLowerCase() === 'p' || event.code === 'KeyP') return 'ArrowUp'
  return null
}

type ListKeyEvent = KeyPress & {
  preventDefault: () => void
  stopPropagation: () => void
} & ({ isDefaultPrevented: () => boolean; isPropagationStopped: () => boolean } | { defaultPrevented: boolean; cancelBubble: boolean })

function isTaken(event: ListKeyEvent): boolean {
  if ('isDefaultPrevented' in event) return event.isDefaultPrevented() || event.isPropagationStopped()
  return event.defaultPrevented || event.cancelBubble
}

/** Turns Control with N or P into an arrow key for `dispatch`. False when the key press is nothing of the kind or already taken. */
export function handleListNavigationKeys(event: ListKeyEvent, dispatch: (key: ListNavigationKey) => void): boolean {
  const key = isTaken(event) ? null : listNavigationKeyFor(event)
  if (!key) return false
  dispatch(key)
  event.preventDefault()
  event.stopPropagation()
  return true
}

/** The same for a popup or search field over a headless list, which takes the arrow key for a real one. */
export function forwardListKeys(event: ListKeyEvent & { currentTarget: Element }): void {
  const { currentTarget } = event
  handleListNavigationKeys(event, (key) => {
    currentTarget.dispatchEvent(new KeyboardEvent('keydown', { key, code: key, bubbles: true, cancelable: true }))
  })
}

export function isPlainEscape(event: Parameters<typeof isImeComposing>[0] & { key: string }): boolean {
  return event.key === 'Escape' && !isImeComposing(event)
}
