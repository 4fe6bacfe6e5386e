import { type ContextDraftTarget, useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'

/**
 * Has `link` attach an item to the session that is about to begin. One that was given to it before, and never sent, makes room:
 * whoever starts work on a second item means another session.
 */
export function giveToNewSession(draft: ContextDraftTarget, link: (draft: ContextDraftTarget) => void): void {
  const { getDrafts, removeDraft, updateDraft } = useContextDraftsStore.getState()
  for (const { id, isBeginning } of getDrafts(draft)) if (isBeginning) removeDraft(draft, id)
  const held = new Set(getDrafts(draft).map(({ id }) => id))
  link(draft)
  for (const { id } of getDrafts(draft)) if (!held.has(id)) updateDraft(draft, id, { isBeginning: true })
}
