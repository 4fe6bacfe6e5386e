/*
 * Derives directory, branch, labels and trackability from a sidebar row, falling back from one
 * source to the next. Apart from the hook at the end, which also reads a setting, these are plain
 * functions that can be called outside rendering.
 */
import { normalizeCandidatePath, pathBaseName } from '../../lib/paths'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import type { ProjectRecord } from '../../sessions/projects/projects-store'
import { useUIStore } from '../../shell/ui-store'
import type { SessionRow } from '../model/sidebar-row'

export function directoryOfRow({ node, groupDirectory }: SessionRow): string | null {
  return normalizeCandidatePath(node.session.directory) ?? normalizeCandidatePath(groupDirectory)
}

export function branchOfRow({ node, secondaryMeta }: SessionRow): string | null {
  // The row's own label wins over the worktree's branch. Git says "HEAD" when no branch is checked
  // out, so " HEAD " is trimmed and gives null, as does a blank name.
  const branch = (secondaryMeta?.branchLabel ?? node.worktree?.branch)?.trim()
  return branch && branch !== 'HEAD' ? branch : null
}

/** The name of its folder, for one in which no branch is checked out. */
export function worktreeNameOfRow({ node, secondaryMeta }: SessionRow): string | undefined {
  const worktree = secondaryMeta?.worktree ?? node.worktree
  return worktree ? pathBaseName(worktree.path) : undefined
}

export function projectLabelOfRow({ secondaryMeta }: SessionRow, project: ProjectRecord | undefined): string | undefined {
  return secondaryMeta?.projectLabel ?? projectDisplayLabel(project)
}

/** Whether the session can be marked as open work, where that is switched on. */
export function isTrackable(row: SessionRow): boolean {
  return !row.archived && !row.node.session.parentID && !isInChatDirectory(directoryOfRow(row))
}

export function useWorkTracking(row: SessionRow): boolean {
  // The hook comes before `&&` so that it runs on each render, whatever the row is.
  return useUIStore((state) => state.sessionWorkEnabled) && isTrackable(row)
}
