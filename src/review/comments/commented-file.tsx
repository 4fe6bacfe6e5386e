/*
 * Gives what is drawn inside a changed file one shared comment controller through a context. The
 * source and label of its comments come from the pull request shown around it, or else from the
 * folder and the chat's directory.
 */
import { createContext, type ReactNode, useContext, useMemo } from 'react'
import { getLanguageForPath } from '../../lib/languages'
import { useShownPull } from './changes-of-pull'
import { type ChangedPlace, labelCommentedFile } from './comment-places'
import { type InlineCommentController, useCommentTarget, useInlineCommentController } from './inline-comment-controller'

type CommentedFileState = {
  controller: InlineCommentController
  /** The newer lines are those on the disk. */
  isOnDisk: boolean
}

const CommentedFileContext = createContext<CommentedFileState | null>(null)

/** Null where nobody can comment. */
export const useCommentedFile = () => useContext(CommentedFileContext)

type CommentedFileProps = {
  file: ChangedPlace
  folder: string
  isOnDisk: boolean
  children: ReactNode
}

/** Around the changes of a file: they can be commented on. */
export function CommentedFile({ file, folder, isOnDisk, children }: CommentedFileProps) {
  const target = useCommentTarget()
  const pull = useShownPull()
  // The pull request's label goes before the path, so a comment on it isn't matched with one on
  // the same path here.
  const controller = useInlineCommentController(target, {
    ...(pull
      ? { source: 'pr-comment', fileLabel: `${pull.label} · ${file.label}`, provider: pull.provider }
      : { source: 'diff', fileLabel: labelCommentedFile(file, folder, target.directory) }),
    language: getLanguageForPath(file.place) ?? '',
  })
  // Stays the same object until a part of it changes; a new one at each render would make all
  // readers of the context render again.
  const state = useMemo(() => ({ controller, isOnDisk }), [controller, isOnDisk])
  return <CommentedFileContext value={state}>{children}</CommentedFileContext>
}
