// What others add and take away must not push a row from under a pointer that is on its way to it.

/** In milliseconds without a move. Whoever aims at something has mostly pressed it by then. */
const restingTime = 1_000

let movedAt = -Infinity
/** What it was over then, from the inside to the outside. */
let movedOver: readonly EventTarget[] = []

/** Acts once no mouse is at work in the area: mostly at once, else when it has left or rests. Answers how to stop waiting. */
export function whenPointerRests(area: Element | null, act: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    const rest = movedAt + restingTime - performance.now()
    if (rest > 0 && area && movedOver.includes(area)) timer = setTimeout(look, Math.min(rest, 100))
    else act()
  }
  look()
  return () => clearTimeout(timer)
}

// While something is dragged the pointer itself tells of no move.
for (const type of ['pointermove', 'pointerdown', 'dragover'] as const) {
  globalThis.window?.addEventListener(
    type,
    (event) => {
      // A finger leaves nothing behind that could slip.
      if ('pointerType' in event && event.pointerType === 'touch') return
      // Nobody aims by single pixels: the mouse lies there, and trembles.
      if (type === 'pointermove' && Math.hypot(event.movementX, event.movementY) < 2) return
      movedAt = performance.now()
      movedOver = event.composedPath()
    },
    { capture: true, passive: true },
  )
}
