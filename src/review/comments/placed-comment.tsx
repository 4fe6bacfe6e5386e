/*
 * Draws one placed comment, as the input field while it is open and as a card otherwise. Above
 * either, a comment that has lost its lines shows why, with the code it was written on. What the
 * user does there goes to the controller, along with the comment as it is drawn here.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { useChatContentPlace } from '../../sessions/drafts/content-place'
import type { CommentPlace } from './comment-places'
import { isOpen } from './comment-places'
import { InlineCommentCard } from './inline-comment-card'
import type { InlineCommentController } from './inline-comment-controller'
import { InlineCommentInput } from './inline-comment-input'

type PlacedCommentProps = {
  /**
   * `reason` only counts while the place is lost, and `isEdited` outranks it: a lost comment with
   * `isEdited` reads as changed even when `reason` is `notShown`.
   */
  place: CommentPlace
  /** Why its lines can't be seen, if they can't. */
  reason: 'changed' | 'notShown'
  controller: Pick<InlineCommentController, 'saveComment' | 'cancel' | 'startEdit' | 'deleteDraft'>
}

/** A comment, or the field that it is written in. One that has lost its lines brings them along. */
export function PlacedComment({ place: { comment: written, lines, isLost, isEdited }, reason, controller }: PlacedCommentProps) {
  const { t, direction } = useI18n()
  const { identity } = useChatContentPlace()
  // Lines found by now replace the written ones: a comment written on 10 to 12 whose lines stand
  // at 14 to 16 is shown, and handed to the controller, with 14 to 16. A lost one keeps its
  // written numbers. `written` itself isn't changed.
  const comment = lines && !isLost ? { ...written, startLine: lines.start, endLine: lines.end } : written
  return (
    // The code around it always runs from left to right.
    <div dir={direction} className="font-sans text-ui">
      {isLost && (
        <div className="mb-1 text-meta text-muted-foreground">
          {t(isEdited || reason === 'changed' ? 'inlineComment.lost.changed' : 'inlineComment.lost.notShown')}
          {comment.code.trim() && (
            <pre
              dir="ltr"
              className="max-h-16 overflow-y-auto border-s-2 border-border-strong ps-2 font-mono text-meta wrap-anywhere whitespace-pre-wrap"
            >
              {comment.code}
            </pre>
          )}
        </div>
      )}
      {isOpen(comment) ? (
        <InlineCommentInput
          comment={comment}
          onSave={(text) => controller.saveComment(comment, text)}
          onCancel={() => controller.cancel(comment)}
        />
      ) : (
        <InlineCommentCard
          draft={comment}
          onEdit={() => controller.startEdit(comment)}
          onDelete={() => controller.deleteDraft(comment, identity)}
        />
      )}
    </div>
  )
}
