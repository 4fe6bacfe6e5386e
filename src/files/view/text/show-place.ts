import { EditorView } from '@codemirror/view'

/** Puts the cursor there, in the middle of the screen. */
export function showPlace(view: EditorView, anchor: number): void {
  view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(anchor, { y: 'center' }) })
}

/** Line and column count from 1. What lies beyond the text or the line is its end. */
export function offsetOfPlace({ state: { doc } }: EditorView, line: number, column: number): number {
  const { from, to } = doc.line(Math.min(Math.max(1, line), doc.lines))
  return Math.min(from + Math.max(1, column) - 1, to)
}
