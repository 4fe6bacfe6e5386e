/*
 * Connects the composer with what surrounds its text: the strips, whose actions change the text or
 * send queued messages, and the chips for quotes and files. Both components are memoized, and the
 * chips read their content from stores by the identity of the target. The views for chips are
 * loaded late and are rendered only once there is something for them to show.
 */
import { memo, type RefObject } from 'react'
import { selectAttachedFiles, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { lateView } from '../../ui/late-view'
import type { ComposerSelection } from '../../kit/pickers/use-session-selection'
import { ComposerStrips } from '../strips/composer-strips'
import type { Composer } from './composer-types'
import { changeComposerText } from './content/composer-texts'
import { useQuotes } from './content/message-quotes'
import { submitComposer } from './submit/submit-composer'

/**
 * This view and QuotesInWords come from the same module, one for the eye and one for screen
 * readers.
 */
const ContextDraftChips = lateView(() => import('../attachments/context-draft-chips').then((module) => module.ContextDraftChips))
const QuotesInWords = lateView(() => import('../attachments/context-draft-chips').then((module) => module.QuotesInWords))
const AttachmentRow = lateView(() => import('../attachments/attachment-row').then((module) => module.AttachmentRow))

export const Strips = memo(function Strips({ composer }: { composer: Composer }) {
  // The editor is reached through its ref at the time of the call, so nothing happens if it is
  // gone by the next frame.
  const { target, editor } = composer
  // What has just come stands at the end.
  const focus = () =>
    requestAnimationFrame(() => {
      editor.current?.focus()
      // Infinity lies beyond any text, which puts the caret at its end.
      editor.current?.setSelection(Infinity)
    })
  return (
    <ComposerStrips
      target={target}
      onEditQueued={(putInto, isLeft) => {
        // The queued message is put in first, and the focus follows a frame later, so the caret
        // lands behind the new text. With isLeft the focus stays where it is.
        putInto(target)
        if (!isLeft) focus()
      }}
      onSendQueued={(queuedMessageId) => void submitComposer(composer, { queuedOnly: true, queuedMessageId, delivery: 'steer' })}
      onApplySuggestion={(text) => {
        // The input mode is set along with the text, so a suggestion applied in another mode does
        // not stay in that mode.
        changeComposerText(target.identity, { text, inputMode: 'normal' })
        focus()
      }}
    />
  )
})

/**
 * The selection may be null; the attachment row then gets no model.
 */
type ChipsProps = { composer: Composer; selection: ComposerSelection | null; previewHost: RefObject<HTMLElement | null> }

/** What goes along with the text. */
export const Chips = memo(function Chips({ composer: { target }, selection, previewHost }: ChipsProps) {
  const files = useComposerInputStore((state) => selectAttachedFiles(state, target.identity))
  // The live paragraph below is rendered even without quotes, as screen readers announce reliably
  // only what changes inside a region that already exists.
  const hasQuotes = useQuotes(target).length > 0
  // Selects a boolean instead of the file itself, so moving from one editor file to another does
  // not redraw the chips through this subscription. An open editor file alone is enough to show
  // the attachment row.
  const hasEditorFile = useComposerInputStore((state) => state.activeEditorFile !== null)
  return (
    <>
      {/* A key in another panel adds a quote and leads to the message. */}
      <p aria-live="polite" className="sr-only">
        {hasQuotes && <QuotesInWords place={target} />}
      </p>
      <div className="flex shrink-0 flex-col gap-1.5 px-3 pt-3 empty:hidden">
        {hasQuotes && <ContextDraftChips place={target} previewHost={previewHost} />}
        {(files.length > 0 || hasEditorFile) && <AttachmentRow identity={target.identity} files={files} model={selection?.model} />}
      </div>
    </>
  )
})
