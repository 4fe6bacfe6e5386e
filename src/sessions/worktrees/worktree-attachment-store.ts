/*
 * Holds in memory which worktree each session is tied to, by session id. Every change puts a new
 * map in place of the old one, so subscribers that compare by reference notice it; the map already
 * handed out is not altered.
 */
import { create } from 'zustand'
import type { WorktreeRecord, WorktreeStatus } from './worktree-records'

/** The worktree that a session is tied to. */
export type WorktreeAttachment = {
  worktreeRoot: string | null
  /** Where the session works. */
  cwd: string | null
  branch: string | null
  headState: WorktreeRecord['headState']
  worktreeStatus: WorktreeStatus
  worktreeSource: WorktreeRecord['worktreeSource'] | null
  legacy: boolean
  degraded: boolean
  attentionReason?: string
}

type WorktreeAttachmentState = {
  /** By session. */
  attachments: ReadonlyMap<string, WorktreeAttachment>
  getAttachment(sessionId: string): WorktreeAttachment | undefined
  setAttachment(sessionId: string, attachment: WorktreeAttachment): void
  clearAttachment(sessionId: string): void
}

export const useWorktreeAttachmentStore = create<WorktreeAttachmentState>()((set, get) => ({
  attachments: new Map(),

  getAttachment: (sessionId) => get().attachments.get(sessionId),

  setAttachment(sessionId, attachment) {
    set(({ attachments }) => ({ attachments: new Map(attachments).set(sessionId, attachment) }))
  },

  clearAttachment(sessionId) {
    // Without an attachment there is nothing to remove, and returning early spares subscribers a
    // needless update.
    if (!get().attachments.has(sessionId)) return
    const attachments = new Map(get().attachments)
    attachments.delete(sessionId)
    set({ attachments })
  },
}))

/** Nothing as long as the worktree can't be worked in. */
export function worktreeAttachmentDirectory(attachment: WorktreeAttachment | undefined): string | null {
  // Null for a session without an attachment too, and the folder itself may be null even when the
  // status is ready.
  return attachment?.worktreeStatus === 'ready' ? attachment.cwd : null
}
