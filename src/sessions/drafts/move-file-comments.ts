import { relativePath, resolvePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { parseContextDraftsKey, useContextDraftsStore } from './context-drafts-store'
import { useOpenCommentsStore } from './open-comments-store'

const sourcesOfFiles: ReadonlySet<InlineCommentDraft['source']> = new Set(['diff', 'file', 'file-quote'])

type Commented = Pick<InlineCommentDraft, 'source' | 'fileLabel'>
type Lists<Comment> = Readonly<Record<string, readonly Comment[]>>

/**
 * A file was renamed: comments on it that wait or are being written go along, in every chat. `findPlace` answers where a file is
 * now, or null when it has not moved.
 */
export function moveFileComments(findPlace: (path: string) => string | null): void {
  const follow = <Comment extends Commented>(lists: Lists<Comment>): Lists<Comment> => {
    return Object.fromEntries(
      Object.entries(lists).map(([key, comments]) => {
        const { runtimeKey, directory } = parseContextDraftsKey(key)
        if (runtimeKey !== getRuntimeKey()) return [key, comments]
        const moved = comments.map((comment) => {
          const place = sourcesOfFiles.has(comment.source) ? findPlace(resolvePath(directory, comment.fileLabel)) : null
          return place === null ? comment : { ...comment, fileLabel: relativePath(place, directory) }
        })
        return [key, moved.some((comment, index) => comment !== comments[index]) ? moved : comments]
      }),
    )
  }
  useContextDraftsStore.setState(({ drafts }) => ({ drafts: follow(drafts) }))
  useOpenCommentsStore.setState(({ comments }) => ({ comments: follow(comments) }))
}
