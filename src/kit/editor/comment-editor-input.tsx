/*
 * Wraps the composer's editor as a controlled field for comments. The text comes in as `value`,
 * and edits go out through `onChange`. Keys pass through the input method, the snippet picker and
 * the submit or cancel check, in this order, before the editor handles them. Pasted images are
 * turned into an edit of the text, which is written through the editor's handle.
 */
import { useEffect, useRef } from 'react'
import type { DraftIdentity } from '../../sessions/drafts/composer-drafts'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { isImeComposing } from '../../ui/ime-composing'
import { ComposerEditor } from './composer-editor'
import type { ComposerEditorHandle } from './editor-types'
import type { PastedImageAttachments } from './pasted-images'
import { useCommentLanguageContext } from './use-language-context'
import { useSnippetTrigger } from './use-snippet-trigger'

type CommentEditorInputProps = {
  /** The composer that the comment is for. */
  identity: DraftIdentity
  value: string
  onChange(text: string): void
  onSubmit(): void
  onCancel(): void
  /** Without it Enter needs Control or Command. */
  enterSubmits?: (key: KeyboardEvent) => boolean
  imagePaste: PastedImageAttachments
  placeholder?: string
  onBlur?(event: FocusEvent): void
  maxLines?: number
  className?: string
  /** Asked as it appears; false leaves the focus where it is. */
  takesFocus?: () => boolean
  'aria-label'?: string
}

/** The field of a comment: it takes the focus, offers snippets and cites pasted images. */
export function CommentEditorInput(props: CommentEditorInputProps) {
  const {
    identity,
    value,
    onChange,
    onSubmit,
    onCancel,
    enterSubmits,
    imagePaste,
    placeholder,
    onBlur,
    maxLines = 5,
    className,
    takesFocus,
  } = props
  const editorRef = useRef<ComposerEditorHandle>(null)
  const isMobile = useUIStore((state) => state.isMobile)
  const languageContext = useCommentLanguageContext(identity, imagePaste.pendingFilenames)
  const snippets = useSnippetTrigger(
    value,
    () => editorRef.current?.getSelection().start ?? 0,
    (from, to, text) => {
      editorRef.current?.replaceRange(from, to, text)
      editorRef.current?.focus({ preventScroll: true })
    },
  )

  // The focus is taken once, on mount, and also when `takesFocus` is not given. `preventScroll`
  // keeps the page from jumping to the field.
  useEffect(() => {
    if (takesFocus?.() ?? true) editorRef.current?.focus({ preventScroll: true })
    // oxlint-disable-next-line react/exhaustive-deps -- only as it appears
  }, [])

  const handleKeyDown = (event: KeyboardEvent) => {
    // Enter and Escape may belong to a word that is still being composed, so this check has to
    // come before any that acts on them.
    if (isImeComposing(event)) return false
    // An open picker may need the same keys; asked later, its Enter could submit the comment.
    if (snippets.handleKeyDown(event)) return true
    // Shift+Enter does not submit, even with Control or Command. Plain Enter does only if
    // `enterSubmits` agrees.
    const submits = event.key === 'Enter' && !event.shiftKey && (enterSubmits?.(event) || event.metaKey || event.ctrlKey)
    if (!submits && event.key !== 'Escape') return false
    // Only keys that submit or cancel are kept from the elements around; the others bubble on.
    event.stopPropagation()
    if (submits) onSubmit()
    else onCancel()
    // True tells the editor that the key is dealt with, so that Enter adds no line break as well.
    return true
  }

  const handlePaste = (event: ClipboardEvent) => {
    const editor = editorRef.current
    const edit =
      editor && event.clipboardData && imagePaste.takePastedImages(identity, event.clipboardData, editor.getValue(), editor.getSelection())
    // A composer around this field must not take the paste for its own.
    event.stopPropagation()
    // Without an edit the default is left alone, and the editor pastes the text as usual.
    if (!edit) return
    event.preventDefault()
    editor.replaceRange(edit.from, edit.to, edit.insertion)
  }

  return (
    <div className={mergeClassNames('min-w-0 text-ui', className)}>
      {snippets.picker}
      <ComposerEditor
        ref={editorRef}
        {...{ value, languageContext, placeholder, maxLines, onBlur }}
        dataChatInput="comment"
        spellCheck
        autoCorrect={isMobile ? 'on' : 'off'}
        autoCapitalize={isMobile ? 'sentences' : 'none'}
        aria-label={props['aria-label'] ?? placeholder}
        className="text-[length:inherit] leading-[inherit]"
        onKeyDown={handleKeyDown}
        onPaste={handlePaste}
        onChange={(change) => {
          // The editor reports an edit here and does not call `onSelectionChange` for it as well.
          // The snippets therefore have to be synced in both handlers to know the caret.
          onChange(change.value)
          snippets.sync(change.value, change.selection.start)
        }}
        onSelectionChange={({ start }) => snippets.sync(editorRef.current?.getValue() ?? '', start)}
      />
    </div>
  )
}
