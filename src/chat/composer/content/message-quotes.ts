import { useMemo } from 'react'
import type { ContentPlace } from '../../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../../sessions/drafts/context-drafts-store'
import type { InlineCommentDraft } from '../../../sync/comment-draft-storage'
import { getComposerText, useComposerText } from './composer-texts'

// The quotes and comments that go out with what the composer shows. While that is an earlier prompt, those of a half-written
// message wait with its words.

export function readQuotes({ identity, contextTarget }: ContentPlace): readonly InlineCommentDraft[] {
  return withoutWaiting(useContextDraftsStore.getState().getDrafts(contextTarget), getComposerText(identity).recall?.quotes)
}

export function useQuotes({ identity, contextTarget }: ContentPlace): readonly InlineCommentDraft[] {
  const drafts = useContextDraftsStore((state) => state.getDrafts(contextTarget))
  const waiting = useComposerText(identity, ({ recall }) => recall?.quotes)
  return useMemo(() => withoutWaiting(drafts, waiting), [drafts, waiting])
}

function withoutWaiting(drafts: readonly InlineCommentDraft[], waiting: readonly string[] = []): readonly InlineCommentDraft[] {
  return waiting.length > 0 ? drafts.filter(({ id }) => !waiting.includes(id)) : drafts
}
