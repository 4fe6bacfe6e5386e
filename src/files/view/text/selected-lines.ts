import type { EditorState } from '@codemirror/state'

/** Counted from 1; without a selection the line with the cursor. One that ends before a line's first character has nothing of it. */
export function selectedLines({ doc, selection: { main } }: EditorState): { start: number; end: number } {
  const start = doc.lineAt(main.from).number
  const last = doc.lineAt(main.to)
  return { start, end: last.from === main.to ? Math.max(start, last.number - 1) : last.number }
}
