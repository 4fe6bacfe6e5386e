/*
 * Renders the prompt editor of a task, with suggestions for the project's directory. The text
 * belongs to the caller: it enters as value, goes to the editor, and what the user types returns
 * through onChange. The same change then goes to the autocomplete, which shares editorRef with the
 * editor and also receives its caret moves and key presses. Confirmed mentions are the state held
 * here, and they flow back into the editor through the language context.
 */
import { type RefObject, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { ComposerEditorHandle } from '../../kit/editor/editor-types'
import { LateEditor } from '../../kit/editor/late-editor'
import { SuggestionDirectoryContext } from '../../kit/editor/suggestions/use-composer-directory'
import { useAutocomplete } from '../../kit/editor/suggestions/use-autocomplete'
import { useLanguageContext } from '../../kit/editor/use-language-context'

type TaskPromptFieldProps = {
  value: string
  /** Of the project: its files, commands and skills are suggested. */
  directory: string
  /** The form, which has room for the suggestions. */
  containerRef: RefObject<HTMLElement | null>
  onChange(text: string): void
}

/** The prompt of a task, written like one in the chat. Commands of the window itself are not among the suggestions: nobody is there to run them. */
export function TaskPromptField(props: TaskPromptFieldProps) {
  // A context reaches only components below its provider. That is why the hooks run in Field:
  // called here, they would not see this directory.
  return (
    <SuggestionDirectoryContext value={props.directory}>
      <Field {...props} />
    </SuggestionDirectoryContext>
  )
}

function Field({ value, directory, containerRef, onChange }: TaskPromptFieldProps) {
  const { t } = useI18n()
  const editorRef = useRef<ComposerEditorHandle>(null)
  const [mentions, setMentions] = useState<ReadonlySet<string>>(new Set())
  const languageContext = useLanguageContext({
    identity: null,
    inputMode: 'normal',
    folder: directory ?? '',
    confirmedMentions: mentions,
    directory,
  })
  const suggestions = useAutocomplete({
    editorRef,
    containerRef,
    followsCaret: true,
    isSide: true,
    // Builds a new set, because React skips the render when it is handed the same object again.
    onMentionConfirmed: (path) => setMentions((held) => new Set(held).add(path)),
  })
  return (
    <>
      <div className="mv-field rounded-md border border-border bg-elevated hover:border-border-strong focus-within:border-focus dark:border-border-strong">
        <LateEditor
          ref={editorRef}
          value={value}
          languageContext={languageContext}
          aria-label={t('sessions.scheduledTasks.editor.prompt')}
          dataChatInput="task"
          minLines={4}
          maxLines={12}
          className="px-2.5 py-1.5 text-ui"
          onChange={(change) => {
            // Text that came in through value is not reported back, so onChange and the
            // suggestions react to edits made in the editor and not to the caller's own update.
            if (change.fromValueProp) return
            onChange(change.value)
            suggestions.updateAutocomplete(change)
          }}
          onSelectionChange={suggestions.onSelectionChange}
          onKeyDown={suggestions.handleKeyDown}
        />
      </div>
      {suggestions.overlay}
    </>
  )
}
