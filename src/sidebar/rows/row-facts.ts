import { normalizeCandidatePath } from '../../lib/paths'
import { isInChatDirectory } from '../../sessions/chat-directories'
import { projectDisplayLabel } from '../../sessions/list-labels'
import { useProjectsStore, type ProjectRecord } from '../../sessions/projects-store'
import { useUIStore } from '../../shell/ui-store'
import type { SessionRow } from '../model/sidebar-row'

export function directoryOfRow({ node, groupDirectory }: SessionRow): string | null {
  return normalizeCandidatePath(node.session.directory) ?? normalizeCandidatePath(groupDirectory)
}

export function branchOfRow({ node, secondaryMeta }: SessionRow): string | null {
  const branch = (secondaryMeta?.branchLabel ?? node.worktree?.branch)?.trim()
  return branch && branch !== 'HEAD' ? branch : null
}

export function useProjectOfRow({ projectId, secondaryMeta }: SessionRow): { project?: ProjectRecord; projectLabel?: string } {
  const project = useProjectsStore(({ projects }) => projects.find(({ id }) => id === projectId))
  return { project, projectLabel: secondaryMeta?.projectLabel ?? projectDisplayLabel(project) }
}

/** Whether the session can be marked as open work. */
export function useWorkTracking(row: SessionRow): boolean {
  const isEnabled = useUIStore((state) => state.sessionWorkEnabled)
  return isEnabled && !row.archived && !row.node.session.parentID && !isInChatDirectory(directoryOfRow(row))
}
