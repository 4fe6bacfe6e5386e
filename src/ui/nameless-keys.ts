// These decide first whether a key is for what is about to open, and note that somebody types.
import './keys-ahead'
import './typing'

type Answer = (event: KeyboardEvent) => void

const fields = new WeakMap<EventTarget, Answer>()

/**
 * The keyboard on a phone's screen presses a key without a name for every letter. Only the field that it writes into can use that, so
 * nobody else is asked: a dozen listeners at the window would take a slow phone as long as drawing the letter.
 */
export function answerNamelessKeys(field: HTMLElement, answer: Answer): () => void {
  fields.set(field, answer)
  return () => void fields.delete(field)
}

function pass(event: KeyboardEvent): void {
  const answer = event.key === 'Unidentified' && event.target && fields.get(event.target)
  if (!answer) return
  event.stopImmediatePropagation()
  answer(event)
}

globalThis.window?.addEventListener('keydown', pass, { capture: true })
globalThis.window?.addEventListener('keyup', pass, { capture: true })
