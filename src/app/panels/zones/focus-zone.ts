import type { ContextZone } from '../../../shell/context-panel/context-surfaces'
import { useZoneElements } from './zone-elements-store'

/** Goes into a panel that is open. Its next stop is the first thing in it. */
export function focusZone(zone: ContextZone): void {
  const body = useZoneElements.getState().body[zone]
  if (!body) return
  // Not always: a click on what it shows is none for the focus.
  body.tabIndex = -1
  body.addEventListener('blur', () => body.removeAttribute('tabindex'), { once: true })
  body.focus({ preventScroll: true })
}
