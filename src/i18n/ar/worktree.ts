/*
 * Arabic texts for a worktree whose setup failed or took too long.
 */
import type { Dictionary } from '../translate'

/**
 * One title serves with two descriptions, so it must fit both the failure and the timeout.
 */
export const worktree: Dictionary = {
  'worktree.bootstrap.toast.failed': 'تعذّر إعداد شجرة العمل',
  'worktree.bootstrap.toast.failedDescription': 'فشل سحب الملفات أو أوامر الإعداد.',
  'worktree.bootstrap.toast.timeoutDescription': 'استغرق الإعداد وقتًا طويلًا.',
}
