import type { KeyboardEvent } from 'react'
import { isTextEntryTarget } from '../text-entry'

/** In milliseconds: letters that follow each other sooner are one name to the library, too. */
const longestPause = 750

let lastLetterAt = -Infinity
let typedName = ''

function isLetter(event: KeyboardEvent): boolean {
  const isShortcut = event.ctrlKey || event.metaKey || event.altKey
  return [...event.key].length === 1 && !isShortcut && !isTextEntryTarget(event.target)
}

/**
 * Letters lead to the item that begins with them. Where none does, the library takes the blank behind them for a press on the item
 * that is highlighted: the menu closed, and the rest of the name went into the message.
 */
export function keepNamesWhole(event: KeyboardEvent): void {
  if (!isLetter(event)) return
  const isInName = event.timeStamp - lastLetterAt < longestPause
  if (event.key !== ' ' || isInName) lastLetterAt = event.timeStamp
  if (event.key === ' ' && isInName) event.preventDefault()
}

/**
 * For lists that find their items themselves: the library knows one name for each. Answers what was typed of a name until now, or
 * null where the key has another use.
 */
export function takeTypedName(event: KeyboardEvent): string | null {
  // What chooses or closes ends the name.
  if (event.key === 'Enter' || event.key === 'Escape') lastLetterAt = -Infinity
  const isInName = event.timeStamp - lastLetterAt < longestPause
  if (!isLetter(event) || (event.key === ' ' && !isInName)) return null
  lastLetterAt = event.timeStamp
  typedName = (isInName ? typedName : '') + event.key
  event.preventDefault()
  event.stopPropagation()
  return typedName
}
