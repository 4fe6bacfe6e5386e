import { createContext, type ReactNode, useContext, useMemo } from 'react'
import { getLanguageForPath } from '../../lib/languages'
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
  const fileLabel = labelCommentedFile(file, folder, target.directory)
  const controller = useInlineCommentController(target, { source: 'diff', fileLabel, language: getLanguageForPath(file.place) ?? '' })
  const state = useMemo(() => ({ controller, isOnDisk }), [controller, isOnDisk])
  return <CommentedFileContext value={state}>{children}</CommentedFileContext>
}
