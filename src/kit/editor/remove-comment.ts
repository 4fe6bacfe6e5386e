import { isCited } from '../../lib/prompt/mentions'
import { finishChips } from '../../sessions/attachments/add-attached-file'
import { readDraft } from '../../sessions/drafts/composer-drafts'
import { selectAttachedFiles, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import type { ContentPlace } from '../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { offerUndo } from './offer-undo'

/** Takes a comment out of the next message, and with it the files that are there for it alone. */
export function removeComment({ identity, contextTarget }: ContentPlace, draft: InlineCommentDraft): void {
  const { removeDraft, getDrafts, restoreDrafts } = useContextDraftsStore.getState()
  const { removeAttachedFile, addAttachedFiles } = useComposerInputStore.getState()
  removeDraft(contextTarget, draft.id)
  const otherTexts = [readDraft(identity).text, ...getDrafts(contextTarget).map(({ text }) => text)]
  const files = selectAttachedFiles(useComposerInputStore.getState(), identity).filter(
    ({ filename }) => (filename === draft.picture || isCited(draft.text, filename)) && !otherTexts.some((text) => isCited(text, filename)),
  )
  for (const { id } of files) removeAttachedFile(id)
  // What was only picked is picked again as fast. A note on a page has its words elsewhere.
  if (draft.source !== 'preview-annotation' && !draft.text.trim() && files.length === 0) return
  offerUndo('inlineComment.toast.removed', () => {
    restoreDrafts(contextTarget, [draft])
    addAttachedFiles(identity, files)
    void finishChips(files)
  })
}
