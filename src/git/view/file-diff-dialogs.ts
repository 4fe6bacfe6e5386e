import type { ComponentType } from 'react'
import type { ChangedLines, GitStatus } from '../../contract/git'
import { lateEntries } from '../../ui/late-entries'
import type { ViewedFile } from '../changes/changes-rows'

export type FileDiffDialogProps = {
  directory: string
  status: GitStatus
  changedLines: ChangedLines | undefined
  viewed: ViewedFile
  onView: (viewed: ViewedFile) => void
  onClose: () => void
}

/** Shows the change of one file. The room that draws changes enters it. */
export const fileDiffDialogs = lateEntries<ComponentType<FileDiffDialogProps>>()
