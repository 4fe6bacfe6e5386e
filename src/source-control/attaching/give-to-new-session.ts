import { type ContextDraftTarget, useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'

/** What was given to the next session last. */
let given: readonly string[] = []

/**
 * Has `link` attach an item to the session that is about to begin. One that was given to it before, and never sent, makes room:
 * whoever starts work on a second item means another session.
 */
export function giveToNewSession(draft: ContextDraftTarget, link: (draft: ContextDraftTarget) => void): void {
  const { getDrafts, removeDraft } = useContextDraftsStore.getState()
  for (const id of given) removeDraft(draft, id)
  const held = new Set(getDrafts(draft).map(({ id }) => id))
  link(draft)
  given = getDrafts(draft).flatMap(({ id }) => (held.has(id) ? [] : id))
}
