import { EditorView } from '@codemirror/view'
import { useMemo } from 'react'
import { CodeEditor } from '../../files/editor/code-editor'
import { useFileLanguage } from '../../files/editor/file-language'

type MarkdownEditorProps = {
  text: string
  label: string
  /** Whoever opened it writes at its end. */ takesFocus?: boolean
  onType(text: string): void
}

function writeAtEnd(view: EditorView): void {
  view.dispatch({ selection: { anchor: view.state.doc.length } })
  view.focus()
}

/** Edits markdown as it is written. What others write meanwhile comes in around the cursor. */
export function MarkdownEditor({ text, label, takesFocus = false, onType }: MarkdownEditorProps) {
  const language = useFileLanguage('text.md', text)
  const extensions = useMemo(() => [language, EditorView.lineWrapping], [language])
  return (
    <CodeEditor
      value={text}
      onChange={onType}
      extensions={extensions}
      ariaLabel={label}
      enableSearch
      onViewReady={takesFocus ? writeAtEnd : undefined}
      className="min-h-0 grow [&_.cm-content]:px-3 [&_.cm-gutters]:hidden!"
    />
  )
}
