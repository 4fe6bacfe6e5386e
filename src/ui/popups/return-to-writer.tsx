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
  const [writer] = useState(() => (isFingerAtWork() ? null : document.activeElement))
  if (!(writer instanceof HTMLElement) || !isTextEntryTarget(writer)) return undefined
  return () => {
    const { activeElement, body } = document
    // What was chosen may have led elsewhere.
    if (activeElement !== body && !activeElement?.closest('[data-closed]')) return false
    // So may a press beside it.
    return getPressedField() ?? (writer.isConnected ? writer : true)
  }
}
