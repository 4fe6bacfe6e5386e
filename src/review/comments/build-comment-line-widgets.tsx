/*
 * Turns placed comments into block widgets for an editor, so that each comment is drawn after the
 * last of its lines.
 */
import type { BlockWidget } from '../../kit/editor/block-widgets'
import { type CommentPlace, isOpen } from './comment-places'
import type { InlineCommentController } from './inline-comment-controller'
import { PlacedComment } from './placed-comment'

/** A file's comments as widgets below their lines. */
export function buildCommentLineWidgets(places: readonly CommentPlace[], controller: InlineCommentController): BlockWidget[] {
  return places.flatMap((place) => {
    const { comment, lines } = place
    // A comment without a place among the lines gets no widget here.
    if (!lines) return []
    const content = (
      <div className="max-w-[46rem] px-2 py-1.5">
        <PlacedComment place={place} reason="changed" controller={controller} />
      </div>
    )
    // An open comment and a saved one get different widget ids, even where their comment ids are
    // equal.
    return { id: `${isOpen(comment) ? 'edit' : 'card'}-${comment.id}`, afterLine: lines.end, content }
  })
}
