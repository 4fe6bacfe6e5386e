import type { SessionRecord } from '../../runtime/opencode/records'
import type { WorktreeMetadata } from '../../sessions/worktrees/worktree-records'
import type { FindFocus } from '../rows/row-focus'

export type DeletionRequest = {
  /** Those to delete, or those that work in the worktree. */
  sessions: readonly Pick<SessionRecord, 'id' | 'title'>[]
  /** Sessions, unless it says otherwise. */
  mode?: 'session' | 'worktree'
  worktree?: WorktreeMetadata | null
  /** The day under which the sessions are listed. */
  dateLabel?: string
  /** A worktree with nothing to lose goes without a question. */
  skipDialogIfSafe?: boolean
  /** Where the focus goes when what asked has gone with the sessions; else into the sidebar. */
  findFocus?: FindFocus
}

const listeners = new Set<(request: DeletionRequest) => void>()

/** Views ask here for a deletion. The window's deletion dialogs ask the user, carry it out and tell how it went. */
export const sidebarDialogRequests = {
  requestDelete(request: DeletionRequest): void {
    for (const listener of listeners) listener(request)
  },
  onDeleteRequest(listener: (request: DeletionRequest) => void): () => void {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },
}
