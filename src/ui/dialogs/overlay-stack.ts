// What lies open above the page, the topmost last. A phone's back gesture closes that one before it leaves the page.

type Overlay = { close: () => void }

const openOverlays: Overlay[] = []

/** Enters something that opened above the page. The answered function takes it out again. */
export function enterOverlayStack(close: () => void): () => void {
  const overlay = { close }
  openOverlays.push(overlay)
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
