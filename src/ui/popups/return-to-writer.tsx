import type { Popover } from '@base-ui/react/popover'
import { type ComponentType, useState } from 'react'
import { getPressedField, isFingerAtWork } from '../finger-at-work'
import { isTextEntryTarget } from '../text-entry'

type FinalFocus = Popover.Popup.Props['finalFocus']

/**
 * Whoever was writing when it opened, as the press on its button left them the focus, writes on there; and whoever closes it by a press
 * into a text field writes in that one.
 */
export function returningToWriter<Props extends { finalFocus?: FinalFocus }>(Popup: ComponentType<Props>) {
  return function ReturningPopup(props: Props) {
    return <Popup {...props} finalFocus={useFinalFocus(props.finalFocus)} />
  }
}

function useFinalFocus(own: FinalFocus): FinalFocus {
  const [opener] = useState(() => (isFingerAtWork() ? null : document.activeElement))
  if (typeof own === 'function') return (type) => getPressedField() ?? own(type)
  // A menu inside a menu goes back to it.
  if (own !== undefined || !(opener instanceof HTMLElement) || opener.closest('[role="menu"]')) return own
  return () => getPressedField() ?? findWriter(opener)
}

function findWriter(opener: HTMLElement): boolean | HTMLElement {
  const { activeElement, body } = document
  // What was chosen may have led elsewhere.
  if (activeElement !== body && !activeElement?.closest('[data-closed]')) return false
  return isTextEntryTarget(opener) && opener.isConnected ? opener : true
}
