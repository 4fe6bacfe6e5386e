import type { KeyboardEvent } from 'react'
import { untilPainted } from './after-paint'
import { isTextEntryTarget } from './text-entry'

/** How far these keys lead, in heights of the list. */
export const farKeys: Readonly<Record<string, number>> = { Home: -Infinity, End: Infinity, PageUp: -1, PageDown: 1 }

/**
 * The keys of a list whose rows are buttons, for the element around them. Each row (`li`, `listitem` or `data-row`) marks its button with
 * `data-row-main`, and in a tree also with its `data-depth`. Up and down go from row to row, also where only those in sight are drawn:
 * some beyond them always are. Inwards and outwards open and close a row, and outwards goes on to the row around it. Home, End and the
 * keys for a page scroll the list and lead to a row there.
 */
export function moveThroughRows(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget: list, target } = event
  if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey || event.shiftKey || isTextEntryTarget(target)) return
  if (farKeys[key]) {
    // What a row has opened may scroll by itself.
    if (target !== list && !(target as Element).closest('[data-row-main]')) return
    event.preventDefault()
    return void goFar(list, farKeys[key])
  }
  const rowOf = (element: Element) => element.closest('li, [role="listitem"], [data-row]')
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

async function goFar(list: HTMLElement, way: number): Promise<void> {
  const area = findScroller(list)
  // The row that has the focus may go, and the next key would be for the whole window.
  if (!list.hasAttribute('tabindex')) {
    list.tabIndex = -1
    list.classList.add('outline-none')
  }
  list.focus({ preventScroll: true })
  area.scrollTop = way === -Infinity ? 0 : way === Infinity ? area.scrollHeight : area.scrollTop + way * area.clientHeight
  await untilPainted()
  if (document.activeElement !== list) return
  const edges = area.getBoundingClientRect()
  const rows = [...list.querySelectorAll<HTMLElement>('[data-row-main]')]
  const seen = rows.filter((row) => {
    const { top, bottom } = row.getBoundingClientRect()
    return top > edges.top - 1 && bottom < edges.bottom + 1
  })
  const end = way < 0 ? 0 : -1
  ;(seen.at(end) ?? rows.at(end))?.focus()
}

/** What scrolls the element up and down. */
export function findScroller(list: HTMLElement): HTMLElement {
  for (let element: HTMLElement | null = list; element; element = element.parentElement) {
    if (element.scrollHeight > element.clientHeight && /auto|scroll/.test(getComputedStyle(element).overflowY)) return element
  }
  return list
}
