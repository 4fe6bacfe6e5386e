import { isImeComposing } from '../../../ui/ime-composing'
import { listNavigationKeyFor } from '../../../ui/list-keys'

const listKeys = ['Escape', 'ArrowUp', 'ArrowDown', 'Enter', 'Tab'] as const

export type SuggestionKey = (typeof listKeys)[number]
/** Answers false for a key that the list has no use for. */
export type SuggestionListHandle = {
  handleKeyDown(key: SuggestionKey, event: KeyboardEvent): boolean
  /** A key has chosen before there was a row, and gets the first that comes. */
  isChoosing(): boolean
}

/** The focus stays in the text field, which hands an open list its keys. Answers whether the list took this one. */
export function passKeyToList(event: KeyboardEvent, list: SuggestionListHandle | null): boolean {
  if (!list || event.shiftKey || isImeComposing(event)) return false
  const key = listNavigationKeyFor(event) ?? listKeys.find((name) => name === event.key)
  if (!key || !list.handleKeyDown(key, event)) return false
  event.preventDefault()
  event.stopPropagation()
  return true
}
