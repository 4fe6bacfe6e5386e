import { type ComponentType, useState } from 'react'
import { getPressedField, isFingerAtWork } from '../finger-at-work'
import { isTextEntryTarget } from '../text-entry'

type FinalFocus = () => boolean | HTMLElement

/** Whoever was writing when it opened, as the press on its button left them the focus, writes on there. */
export function returningToWriter<Props extends object>(Popup: ComponentType<Props>) {
  return function ReturningPopup(props: Props) {
    return <Popup finalFocus={useReturnToWriter()} {...props} />
  }
}

function useReturnToWriter(): FinalFocus | undefined {
  const [opener] = useState(() => (isFingerAtWork() ? null : document.activeElement))
  if (!(opener instanceof HTMLElement)) return undefined
  // A press beside it may have led into another field.
  if (!isTextEntryTarget(opener)) return () => getPressedField() ?? true
  return () => {
    const { activeElement, body } = document
    // So may what was chosen.
    if (activeElement !== body && !activeElement?.closest('[data-closed]')) return false
    return getPressedField() ?? (opener.isConnected ? opener : true)
  }
}
