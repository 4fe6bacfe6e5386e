/*
 * Draws a small badge with the number of comments on one changed file, or nothing when there are
 * none. The number is the sum of two stores, saved drafts and comments that are still being
 * written, both read under the key of the present comment target. Comments are matched by file
 * label, so the label has to be built here as it is where they are made.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { openCommentsKey, useOpenCommentsStore } from '../../sessions/drafts/open-comments-store'
import { Icon } from '../../ui/icons/icon'
import { type AnyComment, type ChangedPlace, labelCommentedFile } from './comment-places'
import { useCommentTarget } from './inline-comment-controller'

/** How many comments of the present chat a changed file has: they can't be seen while it is closed. */
export function CommentCount({ file, folder }: { file: ChangedPlace; folder: string }) {
  const { t } = useI18n()
  const target = useCommentTarget()
  const key = openCommentsKey(target)
  const fileLabel = labelCommentedFile(file, folder, target.directory)
  // Comments on a pull request have the source `pr-comment` and stay out of this count.
  const isHere = (comment: AnyComment) => comment.fileLabel === fileLabel && ['diff', 'file'].includes(comment.source)
  const saved = useContextDraftsStore(({ drafts }) => drafts[key]?.filter((draft) => draft.text.trim() && isHere(draft)).length ?? 0)
  const begun = useOpenCommentsStore(({ comments, texts }) => {
    // Only comments with no saved text yet count here, and blank ones don't: two saved drafts and
    // one begun comment give 2 + 1 = 3.
    return comments[key]?.filter((comment) => comment.savedText === undefined && texts[comment.id]?.trim() && isHere(comment)).length ?? 0
  })
  const count = saved + begun
  if (count === 0) return null
  const label = t(byCount(count, 'inlineComment.count.one', 'inlineComment.count.many'), { count })
  return (
    <span role="img" aria-label={label} title={label} className="me-1 flex shrink-0 items-center gap-0.5 text-meta text-info tabular-nums">
      <Icon name="chat-1" className="size-3.5" />
      {count}
    </span>
  )
}
