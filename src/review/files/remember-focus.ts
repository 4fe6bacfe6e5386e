import { pause } from '../../lib/pause'

/** Only the last press says where to go on. */
let lastPress = 0

/**
 * The button that was pressed goes with what it has moved: a part of a file, perhaps the file. Answers how to go on with the keyboard
 * at the next one of its kind, which `selector` names.
 */
export function rememberFocus(inside: Element | null, selector: string): () => Promise<void> {
  const press = (lastPress += 1)
  const list = inside?.closest('[data-review-list]')
  const listPlaces = () => [...(list?.querySelectorAll(selector) ?? [])]
  const place = listPlaces().findIndex((element) => element.contains(document.activeElement))
  let own = document.activeElement
  return async () => {
    // The button may take a moment to go. What is next may still have to be read, or go as well.
    for (let attempt = 0; place >= 0 && press === lastPress && attempt < 20; attempt++) {
      if (document.activeElement === document.body) {
        const places = listPlaces()
        const next = places[Math.min(place, places.length - 1)]
        const button = next?.matches('button') ? next : next?.querySelector('button:last-child')
        if (button instanceof HTMLElement) button.focus({ preventScroll: true })
        own = document.activeElement
      } else if (document.activeElement !== own) return
      await pause(50)
    }
  }
}
