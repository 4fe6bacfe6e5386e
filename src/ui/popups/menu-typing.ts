import type { KeyboardEvent } from 'react'
import { isTextEntryTarget } from '../text-entry'

/** In milliseconds: letters that follow each other sooner are one name to the library, too. */
const longestPause = 750

let lastLetterAt = -Infinity

/**
 * Letters lead to the item that begins with them. Where none does, the library takes the blank behind them for a press on the item
 * that is highlighted: the menu closed, and the rest of the name went into the message.
 */
export function keepNamesWhole(event: KeyboardEvent): void {
  const isShortcut = event.ctrlKey || event.metaKey || event.altKey
  if (isTextEntryTarget(event.target) || [...event.key].length !== 1 || isShortcut) return
  const isInName = event.timeStamp - lastLetterAt < longestPause
  if (event.key !== ' ' || isInName) lastLetterAt = event.timeStamp
  if (event.key === ' ' && isInName) event.preventDefault()
}
