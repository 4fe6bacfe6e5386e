import type { MouseEvent } from 'react'
import { pause } from '../../lib/pause'
import { isTextEntryTarget } from '../../ui/text-entry'

/** Only the last press says where to go on. */
let lastPress = 0

/**
 * The button that was pressed goes with what it moves: a part of a file, perhaps the file. Answers how to go on with the keyboard at
 * the next one of its kind, which `selector` names. Call it as soon as something is on its way, and again when that has changed the
 * list.
 */
export function rememberFocus(inside: Element | null, selector: string): () => Promise<void> {
  const press = (lastPress += 1)
  const list = inside?.closest('[data-review-list]')
  const listPlaces = () => [...(list?.querySelectorAll(selector) ?? [])]
  const pressed = document.activeElement
  const place = listPlaces().findIndex((element) => element.contains(pressed))
  const buttonsOf = (element: Element | undefined) =>
    element?.matches('button') ? [element] : [...(element?.querySelectorAll('button') ?? [])]
  const kind = buttonsOf(listPlaces()[place]).findIndex((button) => button === pressed)
  let own = pressed
  const moveTo = (element: Element | undefined) => {
    if (element instanceof HTMLElement) element.focus({ preventScroll: true })
    own = document.activeElement
  }
  return async () => {
    if (place < 0 || press !== lastPress) return
    // Whoever presses the key again at once means the next one.
    if (document.activeElement === pressed) {
      const next = listPlaces()
        .slice(place + 1)
        .map((element) => buttonsOf(element)[kind])
        .find((button) => button && button.ariaDisabled !== 'true')
      if (next) moveTo(next)
    }
    // The button may take a moment to go. What is next may still have to be read, or go as well.
    for (let attempt = 0; press === lastPress && attempt < 20; attempt++) {
      if (document.activeElement === document.body) {
        const places = listPlaces()
        moveTo(own?.isConnected && own !== document.body ? own : buttonsOf(places[Math.min(place, places.length - 1)])[kind])
      } else if (document.activeElement !== own) return
      await pause(50)
    }
  }
}

/**
 * For `onMouseDown` of these buttons. Whoever writes goes on with that, and the keys of all others scroll, as after a press on the text:
 * the button that comes next would take a blank for another press.
 */
export function pressBesideText(event: MouseEvent): void {
  event.preventDefault()
  if (isTextEntryTarget(document.activeElement)) return
  event.currentTarget.parentElement?.closest<HTMLElement>('[tabindex]')?.focus({ preventScroll: true })
}
