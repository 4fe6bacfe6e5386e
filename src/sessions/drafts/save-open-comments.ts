import { useUIStore } from '../../shell/ui-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { isSeen } from '../../ui/in-sight'
import type { ContentPlace } from './content-place'
import { type ContextDraftTarget, useContextDraftsStore } from './context-drafts-store'
import { closeOpenComment, getOpenCommentText, type OpenComment, openCommentsKey, useOpenCommentsStore } from './open-comments-store'

// Comments leave their fields for the composer, where they wait for the next message.

/** `comments`: those on files that go there now. */
type Save = (place: ContentPlace, comments: readonly OpenComment[]) => void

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
  saveComments(place, listWritten(place.contextTarget).filter(isInSight))
}

/** A comment that was left half-written shows in the composer before it goes out. */
export function showLeftComments(place: ContentPlace): void {
  const left = listWritten(place.contextTarget).filter((comment) => !isInSight(comment))
  if (useUIStore.getState().isMobile || left.length > 0) saveComments(place, left)
}

function saveComments(place: ContentPlace, comments: readonly OpenComment[]): void {
  for (const save of [...otherFields]) save(place, comments)
  for (const comment of comments) saveOpenComment(place.contextTarget, comment, getOpenCommentText(comment.id).trim())
}

/**
 * The panel in which it was begun may have been closed, or show something else, and another one may have the same comment. On phones
 * it never stands beside the composer.
 */
function isInSight({ id }: OpenComment): boolean {
  const fields = document.querySelectorAll<HTMLElement>(`[data-comment-id="${CSS.escape(id)}"]`)
  return !useUIStore.getState().isMobile && [...fields].some(isFieldSeen)
}

/** Of a field at the edge, its middle counts. */
function isFieldSeen(field: HTMLElement): boolean {
  const { top, bottom } = field.getBoundingClientRect()
  const middle = (top + bottom) / 2
  return isSeen(field, { top: middle, bottom: middle })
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
