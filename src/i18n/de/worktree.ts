/*
 * German texts for a worktree whose setup failed or took too long.
 */
import type { Dictionary } from '../translate'

/**
 * The failure text names both checkout and setup commands because it does not tell which of them
 * went wrong; the timeout has a description of its own under the same title.
 */
export const worktree: Dictionary = {
  'worktree.bootstrap.toast.failed': 'Der Worktree konnte nicht eingerichtet werden',
  'worktree.bootstrap.toast.failedDescription': 'Das Auschecken oder die Einrichtungsbefehle sind fehlgeschlagen.',
  'worktree.bootstrap.toast.timeoutDescription': 'Das Einrichten hat zu lange gedauert.',
}
