import { useEffect, useId } from 'react'
import { type ContextDraftTarget, useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import type { ContextMarkPublisher } from '../quotes/context-marks'
import { quoteAnchorFromText } from '../../kit/quotes/quote-anchor'

/** Where in the transcript a draft was quoted from; null for all other drafts. */
export function quotedPlaceOf({ source, fileLabel, anchor, code }: InlineCommentDraft) {
  return source === 'chat-quote' && fileLabel ? { messageId: fileLabel, anchor: anchor ?? quoteAnchorFromText(code) } : null
}

/** Keeps the quotes that wait in the composer marked in the transcript. */
export function useQuoteMarks(
  publisher: ContextMarkPublisher | null,
  { runtimeKey, directory, sessionKey }: ContextDraftTarget,
  drafts: readonly InlineCommentDraft[],
) {
  const owner = useId()
  useEffect(() => {
    const { updateDraft, removeDraft } = useContextDraftsStore.getState()
    const target = { runtimeKey, directory, sessionKey }
    const marks = drafts.flatMap((draft) => {
      const place = quotedPlaceOf(draft)
      if (!place) return []
      const { id, text: comment } = draft
      const updateComment = (text: string) => updateDraft(target, id, { text })
      return [{ id, comment, ...place, updateComment, remove: () => removeDraft(target, id) }]
    })
    publisher?.publishMarks(owner, marks)
    return () => publisher?.publishMarks(owner, [])
  }, [publisher, owner, runtimeKey, directory, sessionKey, drafts])
}
