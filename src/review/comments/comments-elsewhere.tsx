/*
 * Gathers the diff comments of the present chat whose file isn't among the listed ones, and draws
 * them in a strip that folds. Saved drafts and comments still being written come from two stores
 * under the same key and are merged into one list. Each goes to `PlacedComment` without lines and
 * marked as lost, all with one set of actions. The strip is gone while there is nothing to list.
 */
import { useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { resolvePath } from '../../lib/paths'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { openCommentsKey, useOpenCommentsStore } from '../../sessions/drafts/open-comments-store'
import { isSentUnchanged } from '../../sessions/drafts/save-open-comments'
import { useShownCommentStore } from '../../sessions/drafts/shown-comment-store'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { isOpen } from './comment-places'
import { commentActions, useCommentTarget } from './inline-comment-controller'
import { PlacedComment } from './placed-comment'

type CommentsElsewhereProps = {
  /** The files whose comments stand at their lines. Null while nobody knows them. */
  files: readonly { place: string }[] | null | undefined
}

const nothing: readonly never[] = []

/** Comments on changes that are not listed any more: committed, taken back, or part of another scope. */
export function CommentsElsewhere({ files }: CommentsElsewhereProps) {
  const { t } = useI18n()
  const target = useCommentTarget()
  const key = openCommentsKey(target)
  // `filter` makes a new array each time. `useShallow` hands back the former one while its items
  // are the same, so the memo below needn't run again.
  const saved = useContextDraftsStore(useShallow((state) => (state.drafts[key] ?? nothing).filter(({ source }) => source === 'diff')))
  const written = useOpenCommentsStore(useShallow((state) => (state.comments[key] ?? nothing).filter(({ source }) => source === 'diff')))
  const shownId = useShownCommentStore((state) => state.id)
  const comments = useMemo(() => {
    // Before the files are known, every comment would look as if its file were gone.
    if (!files) return []
    const listed = new Set(files.map(({ place }) => place))
    // The files of a repository inside this one are shown with it.
    const isListed = (path: string): boolean => listed.has(path) || (path.includes('/') && isListed(path.slice(0, path.lastIndexOf('/'))))
    // With `/w/lib` listed, a comment on `/w/lib/src/a.ts` tries that path, then `/w/lib/src`,
    // then `/w/lib`, and so isn't elsewhere.
    const isElsewhere = ({ fileLabel }: { fileLabel: string }) => !isListed(resolvePath(target.directory, fileLabel))
    const open = written.filter((comment) => !isSentUnchanged(comment, saved))
    // A draft that is being changed is in both stores, and its open version stands for it. Drafts
    // without text are left out, but an open comment may still be empty.
    return [...saved.filter((draft) => draft.text.trim() && !open.some(({ id }) => id === draft.id)), ...open].filter(isElsewhere)
  }, [files, saved, written, target])
  // Only a new comment would take its file label and language from here. Those in the list bring
  // their own.
  const actions = useMemo(() => commentActions(target, { source: 'diff', fileLabel: '', language: '' }), [target])
  const [isUnfolded, setUnfolded] = useState(false)
  // What somebody is writing, or looks for, is never folded away.
  const mustShow = comments.some((comment) => isOpen(comment) || comment.id === shownId)
  // Set while rendering, so React draws again with the list unfolded before anything folded is
  // seen. The check of `isUnfolded` keeps this from repeating. A press on the button can't fold
  // the list for as long as such a comment is in it.
  if (mustShow && !isUnfolded) setUnfolded(true)
  // Has to stay below all hooks, which must run in every render.
  if (comments.length === 0) return null
  return (
    <div className="shrink-0 border-b px-2 py-1">
      <Button
        variant="ghost"
        size="xs"
        aria-expanded={isUnfolded}
        className="mv-touch-target max-w-full px-1"
        onClick={() => setUnfolded(!isUnfolded)}
      >
        <Icon name={isUnfolded ? 'arrow-down-s' : 'arrow-right-s'} />
        <span className="truncate">
          {t(byCount(comments.length, 'inlineComment.elsewhere.one', 'inlineComment.elsewhere.many'), { count: comments.length })}
        </span>
      </Button>
      {isUnfolded && (
        <ul className="flex max-h-[40vh] flex-col gap-3 overflow-y-auto p-1">
          {comments.map((comment) => (
            <li key={comment.id} className="max-w-[46rem]">
              <bdi className="block truncate text-meta font-medium" title={comment.fileLabel}>
                {revealHiddenCharacters(comment.fileLabel)}
              </bdi>
              <PlacedComment place={{ comment, lines: null, isLost: true }} reason="notShown" controller={actions} />
            </li>
          ))}
        </ul>
      )}
    </div>
  )
}
