/*
 * Translates drafts quoted from the chat into marks and hands them to a publisher, again whenever
 * the drafts, the place or the publisher change. Each mark carries callbacks that lead back to its
 * draft, so the comment can be changed or removed from the mark.
 */
import { useEffect, useId } from 'react'
import type { ContentPlace } from '../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import type { ContextMarkPublisher } from '../quotes/context-marks'
import { removeComment } from '../../kit/editor/remove-comment'
import { quoteAnchorFromText } from '../../kit/quotes/quote-anchor'

/** Where in the transcript a draft was quoted from; null for all other drafts. */
export function quotedPlaceOf({ source, fileLabel, anchor, code }: InlineCommentDraft) {
  // For chat quotes fileLabel holds the message id. A draft without a stored anchor gets one
  // derived from the quoted text.
  return source === 'chat-quote' && fileLabel ? { messageId: fileLabel, anchor: anchor ?? quoteAnchorFromText(code) } : null
}

/** Keeps the quotes that wait in the composer marked in the transcript. */
export function useQuoteMarks(publisher: ContextMarkPublisher | null, place: ContentPlace, drafts: readonly InlineCommentDraft[]) {
  // Tells the marks of this hook instance from those of others at the same publisher.
  const owner = useId()
  useEffect(() => {
    const { updateDraft } = useContextDraftsStore.getState()
    const marks = drafts.flatMap((draft) => {
      const quoted = quotedPlaceOf(draft)
      if (!quoted) return []
      const { id, text: comment } = draft
      const updateComment = (text: string) => updateDraft(place.contextTarget, id, { text })
      return [{ id, comment, ...quoted, updateComment, remove: () => removeComment(place, draft) }]
    })
    publisher?.publishMarks(owner, marks)
    // Runs before each new publishing as well as on unmount, and withdraws the marks under the
    // same owner. An array of drafts created anew on each render would therefore withdraw and
    // publish every time.
    return () => publisher?.publishMarks(owner, [])
  }, [publisher, owner, place, drafts])
}
