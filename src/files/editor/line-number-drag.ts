import type { BlockInfo, EditorView } from '@codemirror/view'

type Lines = { start: number; end: number }

type Handlers = {
  /** The lines that are chosen already. Pressing the only one again lets go of it. */
  chosen: Lines | null
  /** Whether a press adds to them. With a mouse, Shift does that. */
  isAdding: () => boolean
  /** While the pointer moves; null when it was let go. */
  onDrag: (lines: Lines | null) => void
  onChoose: (lines: Lines) => void
  onExtend: (lines: Lines) => void
  onLetGo: () => void
}

/** Lines are chosen by pressing their numbers, several by drawing over them. */
export function lineNumberDrag({ chosen, isAdding, onDrag, onChoose, onExtend, onLetGo }: Handlers) {
  return {
    domEventHandlers: {
      mousedown(view: EditorView, line: BlockInfo, event: Event) {
        if (!(event instanceof MouseEvent) || event.button !== 0) return false
        event.preventDefault()
        // The second press of a double click means what the first one did.
        if (event.detail > 1) return true
        const { doc } = view.state
        const start = doc.lineAt(line.from).number
        if (!event.shiftKey && chosen?.start === start && chosen.end === start) {
          onLetGo()
          return true
        }
        const kept = event.shiftKey || isAdding() ? chosen : null
        const linesTo = (end: number) => span(start, end, ...(kept ? [kept.start, kept.end] : []))
        let end = start
        const listeners = new AbortController()
        document.addEventListener(
          'mousemove',
          ({ clientY }) => {
            const next = doc.lineAt(view.lineBlockAtHeight(clientY - view.documentTop).from).number
            if (next === end) return
            end = next
            onDrag(linesTo(end))
          },
          { signal: listeners.signal },
        )
        document.addEventListener(
          'mouseup',
          () => {
            listeners.abort()
            onDrag(null)
            if (kept) onExtend(linesTo(end))
            else onChoose(linesTo(end))
          },
          { signal: listeners.signal },
        )
        onDrag(linesTo(end))
        return true
      },
    },
  }
}

function span(...lines: number[]): Lines {
  return { start: Math.min(...lines), end: Math.max(...lines) }
}
