import type { SourceControlContext } from '../../contract/source-control'
import type { RepositoryReference } from '../../contract/trackers'
import { type ContextDraftTarget, useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { placeOfItem } from '../data/host-place'
import { itemLabel } from '../items/item-looks'

type Link = { item: RepositoryReference; withDiff: boolean }

/** Has the next message of a chat take them along. One that it takes already is only changed. */
export function linkItems(target: ContextDraftTarget, context: SourceControlContext, links: readonly Link[]): void {
  const { addDraft, removeDraft, getDrafts } = useContextDraftsStore.getState()
  for (const { item, withDiff } of links) {
    const { kind, number, title, url, provider, sourceRepo } = item
    for (const { id, reference } of getDrafts(target)) if (reference?.url === url) removeDraft(target, id)
    addDraft(target, {
      source: 'reference', fileLabel: `${itemLabel(item)} ${title}`, startLine: 0, endLine: 0, code: '', language: '', text: '', provider,
      reference: { kind, number, title, url, context: placeOfItem(context, sourceRepo), ...(withDiff && { withDiff }) },
    })
  }
}
