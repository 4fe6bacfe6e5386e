import { useEffect, useRef } from 'react'
import { nameFile, type RepositoryPlace } from '../../git/state/repository-place'
import { resolvePath } from '../../lib/paths'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { moveOpenComment, openCommentsKey, useOpenCommentsStore } from '../../sessions/drafts/open-comments-store'
import type { RepositoryScope, ReviewFile } from '../files/review-files'
import { labelCommentedFile } from './comment-places'
import { useCommentTarget } from './inline-comment-controller'

/**
 * Comments go along with a file that gets another name. `changes`: all that git tells of. `shown`: what the reader sees, which may
 * be an older change.
 */
export function useCommentsFollowRenames(
  changes: Record<RepositoryScope, ReviewFile[]> | null,
  shown: readonly ReviewFile[] | null | undefined,
  repository: RepositoryPlace | null,
  folder: string,
): void {
  const target = useCommentTarget()
  /** The former name by the new one. */
  const seen = useRef(new Map<string, string>())
  useEffect(() => {
    if (!changes || !shown || !repository) return
    const files = [...changes.staged, ...changes.working]
    const listed = new Set([...files, ...shown].map(({ place }) => place))
    const renames = new Map<string, string>()
    const follow = (former: string, file: ReviewFile) => {
      const fileLabel = labelCommentedFile(file, folder, target.directory)
      const isOnIt = (comment: { source: string; fileLabel: string }) => {
        return ['diff', 'file'].includes(comment.source) && resolvePath(target.directory, comment.fileLabel) === former
      }
      const { getDrafts, updateDraft } = useContextDraftsStore.getState()
      for (const { id } of getDrafts(target).filter(isOnIt)) updateDraft(target, id, { fileLabel })
      const open = useOpenCommentsStore.getState().comments[openCommentsKey(target)] ?? []
      for (const { id } of open.filter(isOnIt)) moveOpenComment(target, id, { fileLabel })
    }
    for (const file of files) {
      const { from, index, working_dir: working } = file.change ?? {}
      const former = from && nameFile(repository, from).place
      // A copy leaves its original where it is, and another file may have taken the name since.
      if (!former || (index !== 'R' && working !== 'R') || listed.has(former)) continue
      renames.set(file.place, former)
      follow(former, file)
    }
    // Somebody may take the new name back.
    for (const [place, former] of seen.current) {
      const file = files.find((other) => other.place === former)
      if (file && !listed.has(place)) follow(place, file)
    }
    seen.current = renames
  }, [changes, shown, repository, folder, target])
}
