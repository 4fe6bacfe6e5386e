/*
 * Draws a saved comment as a card with its lines, its text and the buttons to edit or delete it.
 * When the shared store names its id, the card comes into view, takes the focus and is outlined
 * for a moment. It then clears the id, so that each request is answered once. The controller finds
 * the card by its `data-comment-card` attribute to give the focus back after an edit.
 */
import { useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useShownCommentStore } from '../../sessions/drafts/shown-comment-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { findFirstHalf } from '../../ui/double-click'
import { IconButton } from '../../ui/icon-button'
import { bringIntoView } from './bring-into-view'
import { formatCommentRange } from './comment-range'

type InlineCommentCardProps = {
  draft: InlineCommentDraft
  onEdit(): void
  onDelete(): void
}

/** In milliseconds. */
const flashTime = 1_600
/** A file may have to be read first. */
const mostFrames = 600

/** A comment that goes out with the next message. */
export function InlineCommentCard({ draft, onEdit, onDelete }: InlineCommentCardProps) {
  const { t } = useI18n()
  const [isWhole, setWhole] = useState(false)
  // Either is enough: four lines of one word each are long, and so is a single line of 151
  // characters.
  const isLong = draft.text.length > 150 || draft.text.split('\n').length > 3
  const [cardRef, isShown] = useShown(draft.id)
  const range = formatCommentRange(draft, t)
  const buttonProps = { className: 'size-6', iconClassName: 'size-3.5' }
  return (
    <div
      ref={cardRef}
      role="group"
      aria-label={t('inlineComment.input.label', { lines: range })}
      data-comment-card={draft.id}
      tabIndex={-1}
      className={mergeClassNames(
        'rounded-lg border bg-elevated py-1 ps-3 pe-1 font-sans text-ui text-foreground transition-colors outline-none',
        isShown && 'border-primary',
      )}
    >
      <div className="mv-touch-buttons flex items-center">
        <span className="min-w-0 flex-1 truncate text-meta text-muted-foreground">{range}</span>
        <IconButton icon="pencil" label={t('inlineComment.actions.editComment')} {...buttonProps} onClick={onEdit} />
        <IconButton
          icon="close"
          label={t('inlineComment.actions.deleteComment')}
          {...buttonProps}
          // After the first half of a double click the next comment may stand there.
          onClick={(event) => !findFirstHalf(event) && onDelete()}
        />
      </div>
      <p dir="auto" className={`pe-2 pb-1 wrap-anywhere whitespace-pre-wrap ${isLong && !isWhole ? 'line-clamp-3' : ''}`}>
        {draft.text}
      </p>
      {isLong && (
        <Button variant="link" size="xs" className="px-0" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
          {t(isWhole ? 'inlineComment.actions.showLess' : 'inlineComment.actions.showMore')}
        </Button>
      )}
    </div>
  )
}

/** Comes into view, with the focus, when somebody looks for it. */
function useShown(id: string) {
  const ref = useRef<HTMLDivElement>(null)
  const isWanted = useShownCommentStore((state) => state.id === id)
  const [isShown, setShown] = useState(false)
  // Kept apart from `isWanted`, which ends as soon as the card has the focus, while the outline
  // should last longer.
  if (isWanted && !isShown) setShown(true)
  useEffect(() => {
    if (!isWanted) return
    // In a long file its line may have to be drawn first.
    let frame = 0
    let frames = 0
    const look = () => {
      // Without a height the card isn't laid out yet, or its panel is hidden. It looks again in
      // each frame, for about ten seconds at 60 frames a second, and then gives up. A hidden card
      // thus leaves the request to one in sight that shows the same comment.
      if (!ref.current?.offsetHeight) {
        if ((frames += 1) < mostFrames) frame = requestAnimationFrame(look)
        return
      }
      bringIntoView(ref.current, 'center')
      // The browser's own scrolling would spoil the position just chosen. A `div` takes the focus
      // only because of its `tabIndex`.
      ref.current.focus({ preventScroll: true })
      // Comes last, since it ends the request for every card with this id, and their cleanup stops
      // the looking.
      useShownCommentStore.setState({ id: null })
    }
    // A list of files goes to the file before.
    frame = requestAnimationFrame(look)
    // `frame` holds the latest request, so this stops the loop wherever it is.
    return () => cancelAnimationFrame(frame)
  }, [isWanted])
  useEffect(() => {
    if (!isShown) return
    const timer = setTimeout(() => setShown(false), flashTime)
    // Keeps the timer from outliving the card.
    return () => clearTimeout(timer)
  }, [isShown])
  return [ref, isShown] as const
}
