import { useState } from 'react'
import { isFingerAtWork, isPressedOutside } from '../finger-at-work'
import { isTextEntryTarget } from '../text-entry'

/** For `finalFocus` of what has just opened: whoever was writing, as the press on its button left them the focus, writes on there. */
export function useReturnToWriter(): (() => boolean | HTMLElement) | undefined {
  const [writer] = useState(() => (isFingerAtWork() ? null : document.activeElement))
  if (!(writer instanceof HTMLElement) || !isTextEntryTarget(writer)) return undefined
  return () => {
    const { activeElement, body } = document
    // What was chosen may have led elsewhere.
    if (activeElement !== body && !activeElement?.closest('[data-closed]')) return false
    // So may a press beside a menu, which only closes that.
    const hasTurnedAway = isPressedOutside('[role="menu"], [data-slot="popover-content"]')
    return writer.isConnected && !hasTurnedAway ? writer : true
  }
}
