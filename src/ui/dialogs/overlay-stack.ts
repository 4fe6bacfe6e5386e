// What lies open above the page, the topmost last. A phone's back gesture closes that one before it leaves the page.

type Overlay = { close: () => void }

const openOverlays: Overlay[] = []
const followers = new Set<() => void>()

export const countOverlays = (): number => openOverlays.length

/** Answers how to stop. */
export function followOverlays(follow: () => void): () => void {
  followers.add(follow)
  return () => void followers.delete(follow)
}

/** Enters something that opened above the page. The answered function takes it out again. */
export function enterOverlayStack(close: () => void): () => void {
  const overlay = { close }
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
