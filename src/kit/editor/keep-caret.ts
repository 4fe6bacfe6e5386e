import { EditorView } from '@codemirror/view'
import { isFingerAtWork } from '../../ui/finger-at-work'

/**
 * A dialog that closes gives the focus back to the field alone, and the browser puts the caret at its start. The editor corrects
 * that only within a fifth of a second, which a slow machine needs for itself. A finger has a place in mind.
 */
export const keepCaret = EditorView.domEventHandlers({
  // The editor may tell of it late, when the focus has gone on.
  focus: (_event, view) => void (view.hasFocus && !isFingerAtWork() && view.focus()),
})
