/*
 * Turns the flat list of drafts into the ordered groups that chips are drawn from. Drafts of a
 * terminal or a reference each become a group of their own; the rest are gathered by walking the
 * rules table, where each rule filters the whole list by source and by whether the file lies
 * elsewhere. Groups left empty by a rule are dropped at the end. Titles and icons come from the
 * same payload conversion, and the popover height at the bottom is plain arithmetic that shares
 * nothing with the grouping.
 */
import type { Translate, TranslationKey } from '../../i18n/translate'
import { isAbsolutePath } from '../../lib/paths'
import { isOnFile } from '../../sessions/drafts/commented-files'
import { inReadingOrder } from '../../sessions/drafts/reading-order'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import type { IconName } from '../../ui/icons/icon'
import { contextPayloadFromDraft } from '../context/draft-payload'
import { contextPartLabel, contextPayloadIcon } from '../context/context-labels'

export type DraftGroup = { key: string; icon: IconName; label: string; drafts: InlineCommentDraft[]; isCounted: boolean }

type GroupRule = {
  key: string
  icon: IconName
  sources: InlineCommentDraft['source'][]
  label: TranslationKey
  gitlabLabel?: TranslationKey
  /** Of files outside the chat's folder. */
  isElsewhere?: boolean
}

/**
 * Shared by both review rules, which differ in key, label and isElsewhere. Since that flag has
 * opposite values in them, a draft lands in at most one of the two.
 */
const reviewRule = { icon: 'chat-1', sources: ['diff', 'file', 'plan', 'file-quote'] } satisfies Partial<GroupRule>

/**
 * The order here is the order of the groups in the result. A source that no rule lists, and that
 * is neither terminal nor reference, appears in no group.
 */
const rules: GroupRule[] = [
  { ...reviewRule, key: 'review', label: 'chat.chatInput.reviewComments' },
  { ...reviewRule, key: 'review-elsewhere', label: 'chat.chatInput.reviewCommentsElsewhere', isElsewhere: true },
  {
    key: 'pr-comment',
    icon: 'git-pull-request',
    sources: ['pr-comment'],
    label: 'chat.chatInput.prCommentContext',
    gitlabLabel: 'chat.chatInput.mrCommentContext',
  },
  {
    key: 'pr-check',
    icon: 'close-circle',
    sources: ['pr-check'],
    label: 'chat.chatInput.prCheckContext',
    gitlabLabel: 'chat.chatInput.mrCheckContext',
  },
  { key: 'chat-quote', icon: 'chat-1', sources: ['chat-quote'], label: 'chat.chatInput.chatQuoteContext' },
  { key: 'annotation', icon: 'global', sources: ['preview-annotation'], label: 'chat.chatInput.previewAnnotations' },
]

/** A chip for each issue and each piece of a terminal, then one for each kind of comment. */
export function groupContextDrafts(all: readonly InlineCommentDraft[], t: Translate): DraftGroup[] {
  // The id is part of the key, so two drafts of the same source stay distinct.
  const single = all
    .filter(({ source }) => source === 'terminal' || source === 'reference')
    .map((draft): DraftGroup => {
      const icon = contextPayloadIcon(contextPayloadFromDraft(draft))
      return { key: `${draft.source}-${draft.id}`, icon, label: contextDraftTitle(draft, t), drafts: [draft], isCounted: false }
    })
  const groups = rules.map(({ key, icon, sources, label, gitlabLabel = label, isElsewhere = false }): DraftGroup => {
    // A diff draft that counts as on a file goes to "review-elsewhere" with the label /tmp/a.ts,
    // and to "review" with src/a.ts.
    const isMeant = (draft: InlineCommentDraft) => sources.includes(draft.source) && isOnFileElsewhere(draft) === isElsewhere
    const drafts = inReadingOrder(all.filter(isMeant))
    // One draft from another provider is enough for the general label. For an empty list every()
    // is true, which has no effect because the group is filtered out below.
    return { key, icon, label: t(drafts.every(({ provider }) => provider === 'gitlab') ? gitlabLabel : label), drafts, isCounted: true }
  })
  return [...single, ...groups.filter(({ drafts }) => drafts.length > 0)]
}

const isOnFileElsewhere = (draft: InlineCommentDraft) => isOnFile(draft) && isAbsolutePath(draft.fileLabel)

/** The title that the draft will also have in the sent message. */
export function contextDraftTitle(draft: InlineCommentDraft, t: Translate): string {
  return contextPartLabel(contextPayloadFromDraft(draft), t)
}

/** The room between the top of the chat and the host, and never more than half the window. */
export function contextChipPopoverMaxHeight(hostTop: number, boundTop: number, viewportHeight: number): number {
  // With a host at 500, a bound at 100 and a window of 800, the least of 400, 420 and 386 wins:
  // 386. A bound scrolled above the window counts as 0, and a host above its bound gives 0 instead
  // of a negative height.
  return Math.max(0, Math.min(viewportHeight / 2, 420, hostTop - Math.max(0, boundTop) - 14))
}
