import type { EditorView } from '@codemirror/view'
import { useState } from 'react'
import { useFocusWhenAsked } from '../../shell/awaited-focus'

/**
 * Whoever has opened a note or named a plan writes on, at its end or where they left it. Answers what the editor of the text calls
 * once it is there.
 */
export function useTextFocus(isVisible: boolean): (view: EditorView) => void {
  const [editor, setEditor] = useState<EditorView | null>(null)
  useFocusWhenAsked('open-note', isVisible && editor !== null, () => editor?.focus())
  return (view) => {
    view.dispatch({ selection: { anchor: view.state.doc.length } })
    setEditor(view)
  }
}
