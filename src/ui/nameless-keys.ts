type Answer = (event: KeyboardEvent) => void

const fields = new WeakMap<EventTarget, Answer>()
const followers: (() => void)[] = []

/**
 * The keyboard on a phone's screen presses a key without a name for every letter. Only the field that it writes into can use that, so
 * nobody else is asked: a dozen listeners at the window would take a slow phone as long as drawing the letter.
 */
export function answerNamelessKeys(field: HTMLElement, answer: Answer): () => void {
  fields.set(field, answer)
  return () => void fields.delete(field)
}

/** Tells of each of them, and no more. */
export function followNamelessKeys(follower: () => void): void {
  followers.push(follower)
}

/** For the first who hears of a key. */
export function passNamelessKey(event: KeyboardEvent): void {
  const answer = event.key === 'Unidentified' && event.target && fields.get(event.target)
  if (!answer) return
  event.stopImmediatePropagation()
  if (event.type === 'keydown') followers.forEach((follower) => follower())
  answer(event)
}

globalThis.window?.addEventListener('keyup', passNamelessKey, { capture: true })
