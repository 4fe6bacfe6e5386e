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
    if (!get().attachments.has(sessionId)) return
    const attachments = new Map(get().attachments)
    attachments.delete(sessionId)
    set({ attachments })
  },
}))

/** Nothing as long as the worktree can't be worked in. */
export function worktreeAttachmentDirectory(attachment: WorktreeAttachment | undefined): string | null {
  return attachment?.worktreeStatus === 'ready' ? attachment.cwd : null
}

export type WorktreeStatusLabels = { pending?: string; missing?: string }

/** What a chat says about its worktree in one phrase. */
export function worktreeStatusLabel(attachment: WorktreeAttachment, labels: WorktreeStatusLabels = {}): string {
  const { legacy, worktreeStatus, attentionReason, headState, branch } = attachment
  if (legacy) return 'Legacy session'
  if (worktreeStatus === 'pending') return labels.pending ?? 'Needs attention'
  if (worktreeStatus === 'missing') return labels.missing ?? 'Worktree missing'
  if (worktreeStatus === 'not-a-repo') return 'Not a repo'
  if (worktreeStatus === 'invalid' || attentionReason) return 'Needs attention'
  if (headState === 'detached') return 'Detached HEAD'
  if (headState === 'unborn') return 'Unborn branch'
  return branch ? `Current branch: ${branch}` : 'No branch'
}
