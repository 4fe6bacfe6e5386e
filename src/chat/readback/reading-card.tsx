/*
 * Draws one reading in its two forms: a card that sends, copies or starts an edit, and an editor
 * with a draft of its own. Neither changes the reading; the text to send goes up through
 * `onAccept`, and the parent decides which form is shown.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { nonEmptyTrimmed, type Reading } from '../../shell/readback'
import { Button } from '../../ui/button'
import { growWithText } from '../../ui/grow-with-text'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { useSharedRef } from '../../ui/shared-ref'
import { goOnAtEnd } from '../../ui/text-entry'
import { useCopyText } from '../../ui/use-copied'

type ReadingProps = { reading: Reading; onAccept(text: string): void }

/**
 * The body of the card and the arrow button both send the prompt unchanged. The hint that appears
 * on hover is hidden from screen readers, which get the same meaning from the label before it.
 * Label and prompt stand in `bdi`, so that their writing direction doesn't disturb the text around
 * them.
 */
export function ReadbackReadingCard({ reading: { label, prompt }, onAccept, onStartEdit }: ReadingProps & { onStartEdit(): void }) {
  const { t } = useI18n()
  const [isCopied, copy] = useCopyText()
  return (
    <div className="flex items-start gap-0.5 rounded-lg border bg-background p-1">
      <button
        type="button"
        className="group min-w-0 grow rounded-md px-2 py-1 text-start hover:bg-hover active:bg-active"
        onClick={() => onAccept(prompt)}
      >
        <span className="sr-only">{t('chat.readback.sendAria')}: </span>
        <span className="flex items-baseline gap-2">
          <bdi className="min-w-0 font-medium wrap-anywhere">{label}</bdi>
          <span aria-hidden className="invisible shrink-0 text-meta text-muted-foreground group-hover:visible">
            {t('chat.readback.sendHint')}
          </span>
        </span>
        <bdi className="mt-0.5 block w-fit text-meta whitespace-pre-wrap text-muted-foreground wrap-anywhere">{prompt}</bdi>
      </button>
      <IconButton icon="pencil" label={t('chat.readback.editAria')} onClick={onStartEdit} />
      <IconButton
        icon={isCopied ? 'check' : 'file-copy'}
        label={t(isCopied ? 'chat.readback.copiedAria' : 'chat.readback.copyAria')}
        onClick={() => copy(prompt)}
      />
      <IconButton icon="arrow-up" label={t('chat.readback.sendAria')} onClick={() => onAccept(prompt)} />
    </div>
  )
}

export function ReadbackReadingEditor({ reading, onAccept, onCancel }: ReadingProps & { onCancel(): void }) {
  const { t } = useI18n()
  // The prompt is taken once, on mount. Cancelling unmounts the editor, so the draft is lost and
  // the next edit starts from the reading again.
  const [draft, setDraft] = useState(reading.prompt)
  const field = useRef<HTMLTextAreaElement>(null)
  // Falsy for a blank draft, which disables the send button and makes the shortcut do nothing.
  const text = nonEmptyTrimmed(draft)
  useEffect(() => {
    field.current?.focus()
    goOnAtEnd(field.current)
  }, [])

  // Ctrl+Enter or Cmd+Enter sends and Escape cancels, while plain Enter still breaks the line.
  function onKeyDown(event: KeyboardEvent): void {
    const sends = event.key === 'Enter' && (event.ctrlKey || event.metaKey)
    // During IME composition Enter and Escape belong to the input method, so they are let through
    // untouched.
    if (isImeComposing(event) || !(sends || event.key === 'Escape')) return
    event.preventDefault()
    // Keeps handlers further up from acting on the same key, for instance closing something else
    // on Escape. It also holds when a blank draft is not sent.
    event.stopPropagation()
    if (!sends) onCancel()
    else if (text) onAccept(text)
  }

  return (
    <div className="flex flex-col gap-1.5 rounded-lg border bg-background p-2">
      <bdi className="px-1 font-medium wrap-anywhere">{reading.label}</bdi>
      <textarea
        ref={useSharedRef(growWithText, field)}
        rows={3}
        value={draft}
        aria-label={t('chat.readback.editPromptAria')}
        className="resize-none rounded-md border bg-elevated px-2 py-1"
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <div className="flex items-center justify-end gap-1.5">
        <span className="grow px-1 text-meta text-muted-foreground pointer-coarse:hidden">{t('chat.readback.editHint')}</span>
        <Button variant="ghost" size="sm" onClick={onCancel}>
          {t('chat.readback.editCancel')}
        </Button>
        <Button size="sm" disabled={!text} onClick={() => text && onAccept(text)}>
          {t('chat.readback.editSend')}
        </Button>
      </div>
    </div>
  )
}
