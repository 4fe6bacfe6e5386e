/*
 * Shows the comment of a marked passage with buttons to edit and remove it, or a field in its
 * place while text is a string. The text is kept by the parent: each letter goes up through
 * onTextChange and comes back as a prop, and null ends the editing. Saving and cancelling both end
 * that way, but only saving stores the text at once.
 */
import { type ComponentProps, type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { growWithText } from '../../ui/grow-with-text'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { useSharedRef } from '../../ui/shared-ref'
import { goOnAtEnd } from '../../ui/text-entry'
import { offerUndo } from '../../kit/editor/offer-undo'
import { AnchoredLayer } from '../../kit/quotes/anchored-layer'

type SelectionCommentPopoverProps = Pick<ComponentProps<typeof AnchoredLayer>, 'ref' | 'hidden' | 'getAnchorRect' | 'onAnchorLost'> & {
  /**
   * May be empty, in which case only the two buttons are shown.
   */
  comment: string
  /** What is being written in its place. Null while it is only read. */
  text: string | null
  onTextChange(text: string | null): void
  onSave(text: string): void
  onRemove(): void
}

/** The comment on a marked passage, to read, change or take back. */
export function SelectionCommentPopover({ comment, text, onTextChange, onSave, onRemove, ...layer }: SelectionCommentPopoverProps) {
  const { t } = useI18n()
  // Stores the text before the field closes. Blank text is stored as an empty comment and doesn't
  // remove the mark.
  const save = (written: string) => {
    onSave(written.trim())
    onTextChange(null)
  }
  // Closes first, then offers to bring the text back, which stores it as a save would. If only
  // spaces at the ends differ from the comment, nothing is lost and nothing offered.
  const cancel = (written: string) => {
    onTextChange(null)
    if (written.trim() !== comment) offerUndo('inlineComment.toast.discarded', () => onSave(written.trim()))
  }
  return (
    <AnchoredLayer role="dialog" aria-label={t('chat.textSelection.comment')} className="max-w-[min(360px,80vw)] items-end" {...layer}>
      {text !== null ? (
        <CommentField text={text} onChange={onTextChange} onSave={save} onCancel={cancel} />
      ) : (
        <>
          {comment && (
            <p dir="auto" className="max-h-60 min-w-0 overflow-y-auto px-2 py-1 wrap-anywhere whitespace-pre-wrap">
              {comment}
            </p>
          )}
          <IconButton
            icon="pencil"
            label={t('chat.chatInput.contextPreview.edit')}
            iconClassName="size-3.5"
            onClick={() => onTextChange(comment)}
          />
          <IconButton icon="delete-bin" label={t('chat.chatInput.contextPreview.remove')} iconClassName="size-3.5" onClick={onRemove} />
        </>
      )}
    </AnchoredLayer>
  )
}

type CommentFieldProps = { text: string; onChange(text: string): void; onSave(text: string): void; onCancel(text: string): void }

function CommentField({ text, onChange, onSave, onCancel }: CommentFieldProps) {
  const { t } = useI18n()
  const ref = useRef<HTMLTextAreaElement>(null)
  // The field is mounted anew whenever editing begins, so this runs once each time. Without
  // preventScroll the browser could scroll the page to the field.
  useLayoutEffect(() => {
    ref.current?.focus({ preventScroll: true })
    goOnAtEnd(ref.current)
  }, [])

  const handleKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter is left to the textarea, for a new line.
    const saves = event.key === 'Enter' && !event.shiftKey
    // While an input method is composing, Enter and Escape belong to it: Enter may only confirm a
    // word.
    if (isImeComposing(event) || (!saves && event.key !== 'Escape')) return
    event.preventDefault()
    // Keeps Enter and Escape from the key handlers of the components around the field.
    event.stopPropagation()
    if (saves) onSave(text)
    else onCancel(text)
  }
  return (
    <>
      <textarea
        ref={useSharedRef(growWithText, ref)}
        rows={1}
        value={text}
        aria-label={t('chat.textSelection.comment')}
        placeholder={t('chat.textSelection.comment.placeholder')}
        className="field-sizing-content max-h-[120px] w-64 max-w-[70vw] resize-none bg-transparent px-2 py-1 outline-none"
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={handleKeyDown}
      />
      <IconButton icon="check" variant="default" label={t('chat.textSelection.comment.save')} onClick={() => onSave(text)} />
    </>
  )
}
