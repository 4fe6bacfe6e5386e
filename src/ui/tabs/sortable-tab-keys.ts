/*
 * Turns a key pressed inside a tab into focus, reordering or closing. The tab is identified from
 * the event's target, indexForKey works out the destination in ids, and the outcome goes either to
 * focusTab or to the caller's move and close callbacks.
 */
import type { KeyboardEvent, RefObject } from 'react'
import type { TextDirection } from '../../i18n/locales'
import { findTabElement, showTab, tabIdOfTarget } from './sortable-tab-item'

type TabKeysOptions = {
  ids: string[]
  direction: TextDirection
  listRef: RefObject<HTMLElement | null>
  /** Moves a tab to the place of another. */
  move?: (id: string, overId: string) => void
  canClose: (id: string) => boolean
  close: (id: string) => void
}

/** The keys of a strip of tabs: arrows, Home and End go along it, with Alt and Shift they take the tab along, Delete closes it. */
export function handleTabKeys(event: KeyboardEvent, { ids, direction, listRef, move, canClose, close }: TabKeysOptions): void {
  const id = tabIdOfTarget(event.target)
  if (id === null || event.ctrlKey || event.metaKey || event.altKey !== event.shiftKey) return
  const isMove = event.altKey
  const index = ids.indexOf(id)

  if (event.key === 'Delete' && !isMove && canClose(id)) {
    event.preventDefault()
    // Focus moves before the tab is closed, to the next tab or else the previous one: with ids a,
    // b, c, deleting c focuses b.
    focusTab(listRef.current, ids[index + 1] ?? ids[index - 1])
    return close(id)
  }

  // Other keys give -1, and ids[-1] is undefined, so they keep their default behaviour.
  const target = ids[indexForKey(event.key, index, { last: ids.length - 1, direction })]
  if (target === undefined || (isMove && !move)) return
  event.preventDefault()
  if (!isMove) return focusTab(listRef.current, target)
  if (target === id) return
  move?.(id, target)
  // Waits for the next frame, so that the tab is measured after a rerender by then, not in its old
  // place.
  requestAnimationFrame(() => showTab(listRef.current, id))
}

function indexForKey(key: string, index: number, { last, direction }: { last: number; direction: TextDirection }): number {
  const forward = direction === 'rtl' ? 'ArrowLeft' : 'ArrowRight'
  const back = direction === 'rtl' ? 'ArrowRight' : 'ArrowLeft'
  const targets: Record<string, number> = { [forward]: Math.min(last, index + 1), [back]: Math.max(0, index - 1), Home: 0, End: last }
  return targets[key] ?? -1
}

function focusTab(list: HTMLElement | null, id: string | undefined): void {
  findTabElement(list, id)?.querySelector<HTMLElement>('[role="tab"]')?.focus()
}
