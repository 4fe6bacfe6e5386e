import { pause } from '../../lib/pause'
import { declineQuestions, isAnybodyAsked } from './question'

// What lies open above the page, the topmost last. A phone's back gesture closes that one before it leaves the page.

type Overlay = { close: () => void; isCovering: boolean }

const openOverlays: Overlay[] = []
const followers = new Set<() => void>()

export const countOverlays = (): number => openOverlays.length

/** Those that take the presses that are meant for the page. */
export const countCovering = (): number => openOverlays.filter(({ isCovering }) => isCovering).length

export const isPageCovered = (): boolean => countCovering() > 0

/** Answers how to stop. */
export function followOverlays(follow: () => void): () => void {
  followers.add(follow)
  return () => void followers.delete(follow)
}

/**
 * Enters something that opened above the page. The answered function takes it out again. `isCovering`: false for a bar, such as that of
 * a search, beside which the page is used as before.
 */
export function enterOverlayStack(close: () => void, isCovering = true): () => void {
  const overlay = { close, isCovering }
  openOverlays.push(overlay)
  for (const follow of followers) follow()
  return () => {
    openOverlays.splice(openOverlays.indexOf(overlay), 1)
  }
}

/** Closes the topmost sheet, dialog or menu; false when none is open. */
export function consumeOverlayBack(): boolean {
  const overlay = openOverlays.at(-1)
  overlay?.close()
  return overlay !== undefined
}

/** In milliseconds: how often an overlay is looked at, and how long it gets before it is left to itself. */
const look = 20
const closingTime = 200

/**
 * Closes all that covers the page, the topmost first. Answers false when somebody was asked about what would be lost, and stays with it.
 * What does not let itself be closed, such as a dialog that is saving, closes in its own time.
 */
export async function closeOverlays(): Promise<boolean> {
  declineQuestions()
  for (const overlay of openOverlays.toReversed()) {
    const isOpen = () => openOverlays.includes(overlay)
    if (!overlay.isCovering || !isOpen()) continue
    overlay.close()
    let wasAsked = false
    for (let waited = 0; isOpen() && waited < closingTime; waited += look) {
      await pause(look)
      if (!isAnybodyAsked()) continue
      wasAsked = true
      waited = 0
    }
    if (wasAsked && isOpen()) return false
  }
  return true
}
