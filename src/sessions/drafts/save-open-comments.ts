import { useUIStore } from '../../shell/ui-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import type { ContentPlace } from './content-place'
import { type ContextDraftTarget, useContextDraftsStore } from './context-drafts-store'
import { closeOpenComment, getOpenCommentText, type OpenComment, openCommentsKey, useOpenCommentsStore } from './open-comments-store'

// Comments leave their fields for the composer, where they wait for the next message.

type Save = (place: ContentPlace) => void

const otherFields = new Set<Save>()

/** For a field whose text is kept elsewhere. Answers how to take it out again. */
export function registerCommentField(save: Save): () => void {
  otherFields.add(save)
  return () => void otherFields.delete(save)
}

/** The comment may have gone out while it was being changed. What was written then waits for the next message. */
export function saveOpenComment(target: ContextDraftTarget, { id, savedText: _former, ...place }: OpenComment, text: string): void {
  const { getDrafts, updateDraft, addDraft } = useContextDraftsStore.getState()
  closeOpenComment(target, id)
  if (getDrafts(target).some((draft) => draft.id === id)) updateDraft(target, id, { text })
  else addDraft(target, { ...place, text })
}

/** Before a message leaves: whoever sends it means what stands in the open fields, too, as long as they are in sight. */
export function saveSeenComments(place: ContentPlace): void {
  if (!isOpenCommentHidden(place)) saveOpenComments(place)
}

export function saveOpenComments(place: ContentPlace): void {
  const { contextTarget: target } = place
  for (const save of [...otherFields]) save(place)
  for (const comment of listWritten(target)) saveOpenComment(target, comment, getOpenCommentText(comment.id).trim())
}

/** A comment that was left half-written shows in the composer before it goes out. */
export function showLeftComments(place: ContentPlace): void {
  if (useUIStore.getState().isMobile || isOpenCommentHidden(place)) saveOpenComments(place)
}

/** The panel in which a comment was begun may have been closed, or show something else. On phones it never stands beside the composer. */
function isOpenCommentHidden({ contextTarget }: ContentPlace): boolean {
  const findField = (id: string) => document.querySelector(`[data-comment-id="${CSS.escape(id)}"]`)
  const isShown = (id: string) => !useUIStore.getState().isMobile && findField(id)?.checkVisibility({ visibilityProperty: true })
  return listWritten(contextTarget).some(({ id }) => !isShown(id))
}

function listWritten(target: ContextDraftTarget): OpenComment[] {
  const saved = useContextDraftsStore.getState().getDrafts(target)
  const open = useOpenCommentsStore.getState().comments[openCommentsKey(target)] ?? []
  return open.filter((comment) => getOpenCommentText(comment.id).trim() && !isSentUnchanged(comment, saved))
}

/** The comment was opened to be changed, and went out before a word of it was. */
export function isSentUnchanged({ id, savedText }: OpenComment, saved: readonly InlineCommentDraft[]): boolean {
  return savedText !== undefined && savedText === getOpenCommentText(id) && !saved.some((draft) => draft.id === id)
}
