import type { KeyboardEvent } from 'react'
import { isTextEntryTarget } from './text-entry'

/**
 * The keys of a list whose rows are buttons, for the element around them. Each row (`li` or `listitem`) marks its button with
 * `data-row-main`, and in a tree also with its `data-depth`. Up and down go from row to row, also where only those in sight are drawn:
 * some beyond them always are. Inwards and outwards open and close a row, and outwards goes on to the row around it.
 */
export function moveThroughRows(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget: list, target } = event
  if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey || event.shiftKey || isTextEntryTarget(target)) return
  const rowOf = (element: Element) => element.closest('li, [role="listitem"]')
  const rows = [...list.querySelectorAll<HTMLElement>('[data-row-main]')]
  const row = rowOf(target as Element)
  const index = rows.findIndex((main) => rowOf(main) === row)
  const main = rows[index]
  if (!main) return
  if (key === 'ArrowDown') rows[index + 1]?.focus()
  else if (key === 'ArrowUp') rows[index - 1]?.focus()
  else if (key !== 'ArrowLeft' && key !== 'ArrowRight') return
  else {
    const isInwards = (key === 'ArrowRight') === (getComputedStyle(list).direction === 'ltr')
    if (main.getAttribute('aria-expanded') === String(!isInwards)) main.click()
    else if (!isInwards) rows.findLast((other, at) => at < index && Number(other.dataset.depth) < Number(main.dataset.depth))?.focus()
  }
  event.preventDefault()
}
