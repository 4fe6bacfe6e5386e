import { EditorSelection } from '@codemirror/state'
import { EditorView } from '@codemirror/view'

/** In letters. So much of what stands behind a place is shown with it. */
const shownBehind = 32

/** Puts the cursor there, in the middle of the screen. The beginning of its line stays in sight if there is room for both. */
export function showPlace(view: EditorView, anchor: number): void {
  const end = Math.min(anchor + shownBehind, view.state.doc.lineAt(anchor).to)
  // From there the editor goes only as far as it has to.
  view.scrollDOM.scrollLeft = 0
  const shown = EditorSelection.range(end, anchor)
  view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(shown, { y: 'center' }) })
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

/** The line in the middle of what an editor shows, from 1. Undefined for somebody who has not scrolled yet. */
export function findEditedLine(frame: HTMLElement): number | undefined {
  const view = EditorView.findFromDOM(frame)
  if (!view || view.scrollDOM.scrollTop === 0) return undefined
  const { top, height } = view.scrollDOM.getBoundingClientRect()
  return view.state.doc.lineAt(view.lineBlockAtHeight(top + height / 2 - view.documentTop).from).number
}
