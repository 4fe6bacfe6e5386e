/*
 * Draws one waiting draft as a list entry with its quote and its comment, and lets the comment be
 * edited in place. The parent owns whether the entry is being edited, while the entry holds the
 * unsaved text and a ref that tells whether an edit is still open. An edit begins in start and
 * finishes in end, which the buttons, the editor's keys and the loss of focus all lead to. That
 * ref lets the first of them decide and makes the later ones do nothing.
 */
import { useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { ContentPlace } from '../../sessions/drafts/content-place'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { CommentEditorInput } from '../../kit/editor/comment-editor-input'
import { offerUndo } from '../../kit/editor/offer-undo'
import { usePastedImageAttachments } from '../../kit/editor/use-pasted-images'
import { withPictureLine } from '../context/page-picture'
import { renderAttachmentReferences } from '../messages/user/mention-chips'
import { ChipButton } from './attachment-chips'
import { LinkedItemDetails } from './linked-item-details'

/**
 * The optional callbacks also decide what is shown: without onSaveComment there is neither an edit
 * button nor a comment section, and without onRevealQuote the quote is plain text instead of a
 * button.
 */
type ContextDraftPreviewItemProps = {
  place: ContentPlace
  draft: InlineCommentDraft
  index: number
  title: string
  editing: boolean
  attachmentFilenames: readonly string[]
  onStartEdit(): void
  onEndEdit(): void
  onRemove(): void
  /** Missing where there is no comment to write. */
  onSaveComment?(text: string): void
  onFocusQuote?(isFocused: boolean): void
  onRevealQuote?(): void
}

/**
 * Quotes from these sources take their writing direction from their content and keep the normal
 * font. Other sources are shown left to right in a monospaced font.
 */
const proseSources: readonly InlineCommentDraft['source'][] = ['chat-quote', 'preview-annotation', 'file-quote']
const quoteClasses = 'max-h-32 overflow-y-auto border-s-2 border-border-strong ps-2 text-start wrap-anywhere whitespace-pre-wrap'
const labelClasses = 'text-micro font-medium text-muted-foreground'

export function ContextDraftPreviewItem(props: ContextDraftPreviewItemProps) {
  const { place, index, title, editing, attachmentFilenames } = props
  // From here on the draft is the one returned by withPictureLine, so the editor starts from its
  // text and changes are measured against it, not against props.draft.
  const draft = withPictureLine(props.draft, attachmentFilenames)
  const { onStartEdit, onEndEdit, onRemove, onSaveComment, onFocusQuote, onRevealQuote } = props
  const { t } = useI18n()
  // The initial value is read on the first render only; start sets the text again for each edit.
  const [text, setText] = useState(draft.text)
  const imagePaste = usePastedImageAttachments()
  /** The editor loses the focus as it goes away, which must not save once more. */
  const isOpen = useRef(false)

  // The draft may have changed since the last edit, or a discarded text may still be in the state,
  // so the text is reset before the editor opens.
  const start = () => {
    isOpen.current = true
    setText(draft.text)
    onStartEdit()
  }
  const end = (saves: boolean) => {
    // After Enter or Escape the vanishing editor may still report a blur, which would call
    // end(true). Without this return, a cancelled edit would be saved after all.
    if (!isOpen.current) return
    isOpen.current = false
    // Keeps the text of this render, so an undo that runs it later still writes what was
    // discarded, even if the state has been reset since.
    const save = () => {
      // An unchanged text is not written again, but the images it cites are attached in either
      // case.
      if (text !== draft.text) onSaveComment?.(text)
      void imagePaste.attachCitedImages(place.identity, text)
    }
    // Cancelling offers an undo only if something besides outer whitespace changed: from "fix" to
    // "fix " there is no offer, from "fix" to "fix it" there is.
    if (saves) save()
    else if (text.trim() !== draft.text.trim()) offerUndo('inlineComment.toast.discarded', save)
    onEndEdit()
  }

  const isProse = proseSources.includes(draft.source)
  const quote = {
    dir: isProse ? 'auto' : 'ltr',
    className: isProse ? quoteClasses : `${quoteClasses} font-mono text-meta`,
  }
  // The blur handler asks document.hasFocus() because switching to another window also blurs the
  // editor; the edit then stays open. An empty comment has no section until editing begins, and a
  // quote of mere whitespace is left out.
  return (
    <li className="flex flex-col gap-1 px-3 py-2" onMouseEnter={() => onFocusQuote?.(true)} onMouseLeave={() => onFocusQuote?.(false)}>
      <div className="flex items-center gap-1.5">
        <span className="text-muted-foreground tabular-nums">{index + 1}.</span>
        <bdi title={title} className="min-w-0 flex-1 truncate font-medium">
          {title}
        </bdi>
        {onSaveComment && (
          <ChipButton
            icon={editing ? 'check' : 'pencil'}
            label={t(editing ? 'chat.chatInput.contextPreview.saveEdit' : 'chat.chatInput.contextPreview.edit')}
            onClick={editing ? () => end(true) : start}
          />
        )}
        <ChipButton
          icon={editing ? 'close' : 'delete-bin'}
          label={t(editing ? 'chat.chatInput.contextPreview.cancelEdit' : 'chat.chatInput.contextPreview.remove')}
          onClick={editing ? () => end(false) : onRemove}
        />
      </div>
      {draft.reference && <LinkedItemDetails item={draft.reference} target={place.contextTarget} />}
      {draft.code.trim() && (
        <>
          <span className={labelClasses}>{t('chat.chatInput.contextPreview.selectedLabel')}</span>
          {onRevealQuote ? (
            <button
              type="button"
              {...quote}
              className={`${quote.className} hover:bg-hover active:bg-active`}
              title={t(draft.source === 'chat-quote' ? 'chat.message.context.showQuoteSource' : 'chat.chatInput.contextPreview.showLines')}
              onClick={onRevealQuote}
            >
              {draft.code}
            </button>
          ) : (
            <div {...quote}>{draft.code}</div>
          )}
        </>
      )}
      {onSaveComment && (editing || draft.text.trim()) && (
        <>
          <span className={`${labelClasses} mt-1`}>{t('chat.chatInput.contextPreview.commentLabel')}</span>
          {editing ? (
            <CommentEditorInput
              identity={place.identity}
              value={text}
              enterSubmits={() => true}
              imagePaste={imagePaste}
              placeholder={t('chat.textSelection.comment.placeholder')}
              className="rounded-md border border-border-strong px-2 py-1"
              onChange={setText}
              onSubmit={() => end(true)}
              onCancel={() => end(false)}
              onBlur={() => document.hasFocus() && end(true)}
            />
          ) : (
            <p dir="auto" className="wrap-anywhere whitespace-pre-wrap">
              {renderAttachmentReferences(draft.text, attachmentFilenames, `draft-${draft.id}`)}
            </p>
          )}
        </>
      )}
    </li>
  )
}
