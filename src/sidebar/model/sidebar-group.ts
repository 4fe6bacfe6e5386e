import type { ProjectRecord } from '../../sessions/projects/project-records'
import type { SessionSpace } from '../../sessions/spaces/session-spaces'
import type { WorktreeRecord } from '../../sessions/worktrees/worktree-records'
import type { SessionNode } from './session-node'

export type SidebarProject = ProjectRecord & { normalizedPath: string }

/** Sessions of a project that show together: those of its root, of one worktree or isolated space, or the archived ones. */
export type SidebarGroup = {
  /** "root", "worktree:" and the path, "space:" and its id, or "archived". */
  id: string
  label: string
  branch: string | null
  description: string | null
  isMain: boolean
  isArchivedBucket: boolean
  worktree: WorktreeRecord | null
  space: SessionSpace | null
  directory: string | null
  /** Under this key the folders store keeps the group's folders. */
  folderScopeKey: string | null
  sessions: readonly SessionNode[]
}

export type ProjectSection = {
  project: SidebarProject
  groups: readonly SidebarGroup[]
  /** The active sessions of all groups in one order. */
  roots: readonly SessionNode[]
}

/** Names a group in the whole sidebar. */
export type SidebarGroupKey = string

export type ActivityKey = 'chats' | 'pinned' | 'work'

export const activityKeys: readonly ActivityKey[] = ['chats', 'pinned', 'work']

export function groupKeyOf(projectId: string, group: Pick<SidebarGroup, 'id'>): SidebarGroupKey {
  return `${projectId}:${group.id}`
}

/** For the chats it is also the key of their group. */
export function activityContainerKey(activityKey: ActivityKey): string {
  return `activity:${activityKey}`
}

export type SidebarGroupStatus = {
  state: 'ready' | 'loading' | 'load-failed' | 'initialization-failed' | 'permission-denied'
  /** The folder that failed; of a ready group its own. */
  directory: string | null
  canGrantAccess: boolean
}

/** Without a saved order the groups stay as they are. New groups come before the saved ones, the archive after them. */
export function getOrderedGroups(groups: readonly SidebarGroup[], savedOrder: readonly string[] = []): readonly SidebarGroup[] {
  if (savedOrder.length === 0) return groups
  const unnamed = groups.filter(({ id }) => !savedOrder.includes(id))
  const saved = [...new Set(savedOrder)].flatMap((id) => groups.find((group) => group.id === id) ?? [])
  return [...unnamed.filter((group) => !group.isArchivedBucket), ...saved, ...unnamed.filter((group) => group.isArchivedBucket)]
}

export type SectionGroup = { group: SidebarGroup; groupKey: SidebarGroupKey; projectId: string; hideGroupLabel: boolean }

/** The groups that a project shows. The first one has no header: its sessions stand right below the project's. */
export function listSectionGroups({ project, groups }: ProjectSection, { mainWorkspaceOnly = false } = {}): SectionGroup[] {
  const entry = (group: SidebarGroup, hideGroupLabel: boolean) => {
    return { group, groupKey: groupKeyOf(project.id, group), projectId: project.id, hideGroupLabel }
  }
  const main = groups.find(({ isMain }) => isMain)
  if (!mainWorkspaceOnly) {
    return [...(main ? [entry(main, true)] : []), ...groups.filter(({ isMain }) => !isMain).map((group) => entry(group, false))]
  }
  const filled = groups.filter(({ sessions }) => sessions.length > 0)
  const primary = filled.find(({ isMain }) => isMain) ?? filled[0] ?? main ?? groups[0]
  if (!primary) return []
  const archived = groups.find((group) => group.isArchivedBucket && group !== primary)
  return [entry(primary, true), ...(archived ? [entry(archived, false)] : [])]
}
