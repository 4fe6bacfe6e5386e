import type { BlockInfo, EditorView } from '@codemirror/view'

type Lines = { start: number; end: number }

type Handlers = {
  /** While the pointer moves; null when it was let go. */
  onDrag: (lines: Lines | null) => void
  onChoose: (lines: Lines) => void
}

/** Lines are chosen by pressing their numbers, several by drawing over them. */
export function lineNumberDrag({ onDrag, onChoose }: Handlers) {
  return {
    domEventHandlers: {
      mousedown(view: EditorView, line: BlockInfo, event: Event) {
        if (!(event instanceof MouseEvent) || event.button !== 0) return false
        const { doc } = view.state
        const start = doc.lineAt(line.from).number
        let end = start
        const listeners = new AbortController()
        document.addEventListener('mousemove', ({ clientY }) => {
          const next = doc.lineAt(view.lineBlockAtHeight(clientY - view.documentTop).from).number
          if (next === end) return
          end = next
          onDrag(inOrder(start, end))
        }, { signal: listeners.signal })
        document.addEventListener('mouseup', () => {
          listeners.abort()
          onDrag(null)
          onChoose(inOrder(start, end))
        }, { signal: listeners.signal })
        onDrag({ start, end })
        event.preventDefault()
        return true
      },
    },
  }
}

function inOrder(one: number, other: number): Lines {
  return { start: Math.min(one, other), end: Math.max(one, other) }
}
