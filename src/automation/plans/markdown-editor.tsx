/*
 * Wraps the shared code editor for markdown. The text and what is typed pass straight between it
 * and the caller, while the hook from the notes puts the cursor at the end and focuses the view
 * once it is there and visible.
 */
import { EditorView } from '@codemirror/view'
import { useMemo } from 'react'
import { CodeEditor } from '../../files/editor/code-editor'
import { useFileLanguage } from '../../files/editor/file-language'
import { useTextFocus } from '../notes/use-text-focus'

type MarkdownEditorProps = {
  text: string
  label: string
  isVisible: boolean
  onType(text: string): void
}

/** Edits markdown as it is written. What others write meanwhile comes in around the cursor. */
export function MarkdownEditor({ text, label, isVisible, onType }: MarkdownEditorProps) {
  const takeEditor = useTextFocus(isVisible)
  const language = useFileLanguage('text.md', text)
  // The array keeps its identity as long as the language does, so a render for each typed letter
  // does not hand over new extensions.
  const extensions = useMemo(() => [language, EditorView.lineWrapping], [language])
  return (
    <div data-open-note className="contents">
      <CodeEditor
        value={text}
        onChange={onType}
        extensions={extensions}
        ariaLabel={label}
        enableSearch
        onViewReady={takeEditor}
        className="min-h-0 grow [&_.cm-content]:px-3! [&_.cm-gutters]:hidden!"
      />
    </div>
  )
}
