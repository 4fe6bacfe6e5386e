import { relativePath, resolvePath } from '../../lib/paths'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'

const fileSources: InlineCommentDraft['source'][] = ['diff', 'file', 'file-quote']

/** Whether the comment is about a file. Its label is the path from the chat's folder, and for a file elsewhere the whole path. */
export const isOnFile = ({ source }: Pick<InlineCommentDraft, 'source'>) => fileSources.includes(source)

/** The chat goes to another folder, which may have a file of the same name: the comments stay with theirs. */
export function followFolder<Comment extends Pick<InlineCommentDraft, 'source' | 'fileLabel'>>(
  comments: readonly Comment[],
  from: string,
  to: string,
): Comment[] {
  return comments.map((comment) =>
    isOnFile(comment) ? { ...comment, fileLabel: relativePath(resolvePath(from, comment.fileLabel), to) } : comment,
  )
}
