import type { ComponentType } from 'react'
import type { WorktreeWish } from '../../sessions/worktrees/awaited-worktree'
import { lateEntries } from '../../ui/late-entries'

/** An issue or a pull request that a worktree is made for. */
export type WorktreeItem = {
  /** "#12 The lamp is dark" */
  label: string
  wish: WorktreeWish
  /** Has the draft on screen take it along. */
  link(): void
}

export type WorktreeItemPickerProps = { directory: string; onPick(item: WorktreeItem): void; onClose(): void }

/** Dialogs in which one is chosen. The room that knows the hosts enters them. */
export const worktreeItemPickers = lateEntries<ComponentType<WorktreeItemPickerProps>>()
