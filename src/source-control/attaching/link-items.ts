/*
 * Stores issues and pull requests as references among the context drafts of a chat. Items of a
 * host and Linear issues are brought into one shape and pass through the same `link`, which
 * replaces an earlier reference with the same address. The draft holds no content of the item:
 * `readItemTexts` reads that from the reference later.
 */
import type { Provider, SourceControlContext } from '../../contract/source-control'
import type { RepositoryReference } from '../../contract/trackers'
import { type ContextDraftTarget, useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import type { LinkedItem } from '../../sync/comment-draft-storage'
import { placeOfItem } from '../data/host-place'
import { itemLabel } from '../items/item-looks'
import type { PlacedIssue } from '../linear/linear-issues'

export type Link = { item: RepositoryReference; withDiff: boolean }

/** Has the next message of a chat take them along. One that it takes already is only changed. */
export function linkItems(target: ContextDraftTarget, context: SourceControlContext, links: readonly Link[]): void {
  // `context` is worked out per item from its `sourceRepo`, as the items of one list may belong to
  // different repositories.
  for (const { item, withDiff } of links) {
    const { kind, number, title, url, provider, sourceRepo } = item
    const reference = {
      kind,
      number,
      title,
      url,
      author: item.author?.login,
      branches: item.kind === 'pull' ? { head: item.head, base: item.base } : undefined,
      context: placeOfItem(context, sourceRepo),
      ...(withDiff && { withDiff }),
    }
    link(target, itemLabel(item), reference, provider)
  }
}

export function linkLinearIssues(target: ContextDraftTarget, issues: readonly PlacedIssue[]): void {
  for (const { workspaceId, identifier, title, url } of issues)
    link(target, identifier, { kind: 'linear', identifier, workspaceId, title, url })
}

/**
 * The URL is what identifies an item. Linking it again with `withDiff` changed therefore leaves
 * one draft, with the new setting.
 */
function link(target: ContextDraftTarget, label: string, reference: LinkedItem, provider?: Provider): void {
  const { addDraft, removeDraft, getDrafts } = useContextDraftsStore.getState()
  // Has to come before `addDraft`, or the new draft would match and be removed too. Drafts without
  // a reference have no URL to compare and stay.
  for (const { id, reference: held } of getDrafts(target)) if (held?.url === reference.url) removeDraft(target, id)
  addDraft(target, {
    source: 'reference',
    fileLabel: `${label} ${reference.title}`,
    startLine: 0,
    endLine: 0,
    code: '',
    language: '',
    text: '',
    provider,
    reference,
  })
}
