import { useEffect } from 'react'
import { resolvePath } from '../../lib/paths'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { moveOpenComment, openCommentsKey, useOpenCommentsStore } from '../../sessions/drafts/open-comments-store'
import type { RepositoryScope, ReviewFile } from '../files/review-files'
import { labelCommentedFile } from './comment-places'
import { useCommentTarget } from './inline-comment-controller'

/** Comments go along with a file that gets another name. `changes`: all that git tells of, with paths from `root`. */
export function useCommentsFollowRenames(changes: Record<RepositoryScope, ReviewFile[]> | null, root: string | null, folder: string): void {
  const target = useCommentTarget()
  useEffect(() => {
    if (!changes || !root) return
    const files = [...changes.staged, ...changes.working]
    const listed = new Set(files.map(({ path }) => path))
    for (const file of files) {
      const { from, index, working_dir: working } = file.change ?? {}
      // A copy leaves its original where it is, and another file may have taken the name since.
      if (!from || (index !== 'R' && working !== 'R') || listed.has(from)) continue
      const former = resolvePath(root, from)
      const fileLabel = labelCommentedFile(file, folder, target.directory)
      const isOnIt = (comment: { source: string; fileLabel: string }) => {
        return ['diff', 'file'].includes(comment.source) && resolvePath(target.directory, comment.fileLabel) === former
      }
      const { getDrafts, updateDraft } = useContextDraftsStore.getState()
      for (const { id } of getDrafts(target).filter(isOnIt)) updateDraft(target, id, { fileLabel })
      const open = useOpenCommentsStore.getState().comments[openCommentsKey(target)] ?? []
      for (const { id } of open.filter(isOnIt)) moveOpenComment(target, id, { fileLabel })
    }
  }, [changes, root, folder, target])
}
