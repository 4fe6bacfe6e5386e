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

/** The nearest line that has this text in it; where none has, the same one. */
export function findNearestLine({ state: { doc } }: EditorView, line: number, text: string): number {
  const hasText = (number: number) => number >= 1 && number <= doc.lines && doc.line(number).text.includes(text)
  for (let distance = 0; distance < doc.lines; distance++) {
    if (hasText(line - distance)) return line - distance
    if (hasText(line + distance)) return line + distance
  }
  return line
}
