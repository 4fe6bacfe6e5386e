import type { WorktreeWish } from './awaited-worktree'

/** A worktree that is made for one session, as soon as its first message goes out. */
export type OwnWorktree = {
  requestId: string
  projectId: string
  wish: WorktreeWish
  /** In place of the project's own. */
  setupCommands?: readonly string[]
  /** The folder that it begins like, unless the wish says where. */
  from: string
  /** All of one group begin at the same commit. */
  startGroup?: string
}
