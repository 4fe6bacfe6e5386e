import { useState, type FocusEvent, type KeyboardEvent, type MouseEvent } from 'react'
import { flushSync } from 'react-dom'
import { useI18n } from '../../../i18n/i18n-provider'
import { isImeComposing } from '../../../ui/ime-composing'
import { isTextEntryTarget } from '../../../ui/text-entry'
import { findListStep, type ListKey } from '../../model/list-keys'
import type { SidebarRowModel } from '../../model/sidebar-row'
import { setVisibleCount } from '../../../shell/sidebar-view-store'
import { toggleRow } from '../sidebar-actions'
import { stepRow } from './reordering'
import { focusRow, rowKeyOf } from './row-frames'

const verticalKeys: readonly string[] = ['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End']

function listKeyOf(key: string, direction: 'ltr' | 'rtl'): ListKey | null {
  if (key === 'ArrowLeft' || key === 'ArrowRight') return (key === 'ArrowRight') === (direction === 'ltr') ? 'inward' : 'outward'
  return verticalKeys.includes(key) ? (key as ListKey) : null
}

const tabStops = 'button:not([tabindex="-1"], :disabled), [tabindex="0"]'

/** Tab goes through the buttons of one row and then leaves the list, however long that is: the browser goes on from its edge. */
function leaveByTab({ target, shiftKey }: KeyboardEvent, scrollElement: HTMLElement): void {
  const stops = [...(target as Element).closest('[data-sidebar-row-key]')!.querySelectorAll(tabStops)]
  if (target !== stops.at(shiftKey ? 0 : -1)) return
  scrollElement.querySelector<HTMLElement>(`[data-sidebar-list-edge="${shiftKey ? 'start' : 'end'}"]`)?.focus()
}

/** The arrow keys of the list. They also reach rows that aren't mounted: the list mounts `focusedKey` wherever it is. */
export function useListKeys({ rows, rowIndexByKey }: SidebarRowModel, scrollElement: HTMLElement | null) {
  const { direction } = useI18n()
  const [focusedKey, setFocusedKey] = useState<string | null>(null)

  const onKeyDown = (event: KeyboardEvent) => {
    const key = listKeyOf(event.key, direction)
    const index = rowIndexByKey.get(rowKeyOf(event.target) ?? '')
    if (index === undefined || !scrollElement || event.defaultPrevented || event.ctrlKey || event.metaKey) return
    if (isImeComposing(event) || isTextEntryTarget(event.target)) return
    if (event.key === 'Tab' && !event.altKey) return leaveByTab(event, scrollElement)
    if (!key) return
    if (event.altKey) {
      if (key !== 'ArrowUp' && key !== 'ArrowDown') return
      flushSync(() => stepRow(rows, rows[index]!, key === 'ArrowUp' ? -1 : 1))
      focusRow(scrollElement, rows[index]!.key)
    } else {
      const step = findListStep(rows, index, key)
      const row = step && rows[step.index]!
      if (row && step.type === 'toggle') toggleRow(row)
      else if (row) {
        flushSync(() => setFocusedKey(row.key))
        focusRow(scrollElement, row.key)
      }
    }
    event.preventDefault()
  }

  // The control moves or goes when it is pressed. A press by key goes on with the first new row, or with the control in its new place.
  const onClick = (event: MouseEvent) => {
    const index = rowIndexByKey.get(rowKeyOf(event.target) ?? '') ?? -1
    const row = rows[index]
    if (row?.kind !== 'show-control' || !scrollElement) return
    const { control, containerKey, currentCount, increment } = row
    const moreKey = `${containerKey}:more`
    flushSync(() => {
      setVisibleCount(containerKey, control === 'more' ? currentCount + increment : null)
      setFocusedKey(moreKey)
    })
    const firstNew = scrollElement.querySelector(`[data-index="${index}"]`)
    if (control === 'fewer') focusRow(scrollElement, moreKey)
    else if (firstNew && event.detail === 0) focusRow(scrollElement, rowKeyOf(firstNew)!)
  }

  // The focused row is remembered when the focus leaves: a menu or dialog of the row gives it back.
  const onFocus = (event: FocusEvent) => setFocusedKey((held) => rowKeyOf(event.target) ?? held)

  // From outside the focus comes to the row that had it last, else to the first one.
  const enter = ({ relatedTarget }: FocusEvent) => {
    if (!scrollElement || (relatedTarget && rowKeyOf(relatedTarget))) return
    const rowKey = focusedKey !== null && rowIndexByKey.has(focusedKey) ? focusedKey : rows[0]!.key
    flushSync(() => setFocusedKey(rowKey))
    focusRow(scrollElement, rowKey)
  }
  return { focusedKey, enter, handlers: { onKeyDown, onClick, onFocus } }
}
