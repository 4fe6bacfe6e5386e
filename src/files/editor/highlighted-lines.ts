/*
 * Makes line decorations for the part of a range that is in the viewport, so a long range costs no
 * more than what is drawn.
 */
import { type Extension, type Range } from '@codemirror/state'
import { Decoration, EditorView } from '@codemirror/view'

const selected = Decoration.line({ class: 'mv-cm-selected-line' })

/** Draws a range of lines as selected, counted from 1. */
export function highlightedLines(start: number, end: number): Extension {
  return EditorView.decorations.of(({ state: { doc }, viewport }) => {
    const first = Math.max(1, start, doc.lineAt(viewport.from).number)
    const last = Math.min(Math.max(start, end), doc.lineAt(viewport.to).number)
    const lines: Range<Decoration>[] = []
    for (let line = first; line <= last; line++) lines.push(selected.range(doc.line(line).from))
    return Decoration.set(lines)
  })
}
