import type { MousePress } from './field-box'
import { isFingerAtWork } from './finger-at-work'
import { openLayers } from './open-layers'
import { isTextEntryTarget } from './text-entry'

/** For `onMouseDown`: the press leaves the focus, and a keyboard on the screen, with the field that is being written in. */
export const keepFocus = (event: { preventDefault(): void }) => event.preventDefault()

/** Whether a press is on a scrollbar: whoever looks around stays with what they write. */
export function isOnScrollbar(event: Event): boolean {
  const [target] = event.composedPath()
  if (!(target instanceof HTMLElement) || isTextEntryTarget(target)) return false
  return target.closest('.overlay-scrollbar') !== null || (event instanceof MouseEvent && isOnOwnScrollbar(target, event))
}

/** The browser's own lie in the element that scrolls, beside the room for its content. */
function isOnOwnScrollbar(element: HTMLElement, { clientX, clientY }: MouseEvent): boolean {
  const { left, top } = element.getBoundingClientRect()
  const [x, y] = [clientX - left - element.clientLeft, clientY - top - element.clientTop]
  const isBesideContent = x < 0 || y < 0 || x >= element.clientWidth || y >= element.clientHeight
  return isBesideContent && /auto|scroll/.test(getComputedStyle(element).overflow)
}

// A press on one of those gives the focus to what scrolls. Whoever writes nothing then scrolls on with the keys.
globalThis.window?.addEventListener(
  'mousedown',
  (event) => {
    const { activeElement, body } = document
    // What has opened closes when the focus leaves it, and a press on what lies below is meant to do that. That comes before it.
    const layer = activeElement?.closest(`:is(${openLayers})[data-open]`)
    if (layer && event.target instanceof Node && layer.compareDocumentPosition(event.target) & Node.DOCUMENT_POSITION_PRECEDING) return
    // A field that was scrolled out of sight takes the focus back only if nothing else has it.
    if ((activeElement === body || isTextEntryTarget(activeElement)) && isOnScrollbar(event)) event.preventDefault()
  },
  { capture: true },
)

/** For `onMouseDown` of what only makes room: whoever writes somewhere writes on there. On a phone the keyboard would stay in the way. */
export function keepWriter(event: { preventDefault(): void }): void {
  if (!isFingerAtWork() && isTextEntryTarget(document.activeElement)) event.preventDefault()
}

/** The same for all buttons in a panel that has the focus where nothing else does, if somebody writes in that. */
export function keepWriterInPanel(event: MousePress): void {
  const { target, currentTarget } = event
  if (!(target instanceof Element) || !(currentTarget instanceof Element) || !currentTarget.contains(target)) return
  const isInPanel = currentTarget.closest('[tabindex="-1"]')?.contains(document.activeElement)
  if (isInPanel && target.closest('button, [role="checkbox"]')) keepWriter(event)
}
