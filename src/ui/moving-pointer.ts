// What others add and take away must not push a row from under a pointer that is on its way to it.

/** In milliseconds without a move. Whoever aims at something has mostly pressed it by then. */
const restingTime = 1_000
/** In pixels. A mouse that only lies there may tremble by one. */
const smallestMove = 2

/** `over`: what the pointer was over then, from the inside to the outside. */
let moved: { at: number; x: number; y: number; over: readonly EventTarget[] } = { at: -Infinity, x: 0, y: 0, over: [] }

/** Acts once no mouse is at work in the area: mostly at once, else when it has left or rests. Answers how to stop waiting. */
export function whenPointerRests(area: Element | null, act: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    const rest = moved.at + restingTime - performance.now()
    if (rest > 0 && area && moved.over.includes(area)) timer = setTimeout(look, Math.min(rest, 100))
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
      const { clientX: x, clientY: y } = event
      if (type === 'pointermove' && Math.hypot(x - moved.x, y - moved.y) < smallestMove) return
      moved = { at: performance.now(), x, y, over: event.composedPath() }
    },
    { capture: true, passive: true },
  )
}
