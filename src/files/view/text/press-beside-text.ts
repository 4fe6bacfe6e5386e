import type { BlockInfo, EditorView } from '@codemirror/view'

/** For a column of the margin: a press there is one in the text beside it. Else it would take the focus out of the editor. */
export function pressBesideText({ contentDOM }: EditorView, _line: BlockInfo, event: Event): boolean {
  if (event instanceof MouseEvent) contentDOM.dispatchEvent(new MouseEvent(event.type, event))
  return true
}
