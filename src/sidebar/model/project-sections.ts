import { hasSameItems } from '../../lib/collections'
import { normalizePath } from '../../lib/paths'
import { countStreamMetric } from '../../lib/stream-metrics'
import type { SessionRecord } from '../../runtime/opencode/records'
import { chatsProjectId } from '../../sessions/chat-directories'
import { isSessionPinned } from '../../sessions/pinned-sessions-store'
import type { WorktreeRecord, WorktreesByProject } from '../../sessions/worktree-records'
import { buildSidebarSessionOrder } from '../../sync/sidebar-session-order'
import { hasSameFields } from './same-fields'
import { buildGroupedSessions, type GroupingContext } from './session-grouping'
import { listInPreorder, type SessionNode } from './session-node'
import { getOrderedGroups, type ProjectSection, type SidebarProject } from './sidebar-group'
import type { SidebarStructure } from './sidebar-structure'

export type SectionSources = Omit<GroupingContext, 'scopeDirectoryOf'> & {
  projects: readonly SidebarProject[]
  structure: SidebarStructure
  worktreesByProject: WorktreesByProject
  pinnedSessionIds: ReadonlySet<string>
  groupOrderByProject: ReadonlyMap<string, readonly string[]>
}

type Entry = {
  section: ProjectSection
  sessions: readonly SessionRecord[]
  worktrees: readonly WorktreeRecord[]
  nodes: ReadonlyMap<string, SessionNode>
  sources: SectionSources
}

const none: readonly never[] = []

/** The chats are grouped like a project whose root is theirs. */
export function chatsAsProject(chatsRoot: string | null): SidebarProject {
  return { id: chatsProjectId, path: chatsRoot ?? '', normalizedPath: chatsRoot ?? '' }
}

/**
 * Answers a function that makes a section of each project. Ordering and grouping is the costly step of the sidebar: a project
 * in which nothing changed gets the section it had, and a session in which nothing changed its node.
 */
export function createSectionBuilder(): (sources: SectionSources) => readonly ProjectSection[] {
  let cache = new Map<string, Entry>()
  let sections: readonly ProjectSection[] = []
  return (sources) => {
    let reused = 0
    cache = new Map(sources.projects.map((project) => {
      const held = cache.get(project.id)
      const sessions = sources.structure.sessionsByProject.get(project.id) ?? none
      const worktrees = sources.worktreesByProject.get(project.normalizedPath) ?? none
      const reason = held && findRebuildReason(held, project, { sessions, worktrees, sources })
      if (held && !reason) {
        reused += 1
        return [project.id, { ...held, sources }]
      }
      if (reason) countStreamMetric(`ui.sidebar.project_section.rebuilt_reason.${reason}`)
      return [project.id, buildEntry(project, { sessions, worktrees, sources }, held)]
    }))
    if (reused > 0) countStreamMetric('ui.sidebar.project_section.reused', reused)
    if (cache.size > reused) countStreamMetric('ui.sidebar.project_section.rebuilt', cache.size - reused)
    const built = [...cache.values()].map(({ section }) => section)
    if (!hasSameItems(sections, built)) sections = built
    return sections
  }
}

type Inputs = Pick<Entry, 'sessions' | 'worktrees' | 'sources'>

function buildEntry(project: SidebarProject, inputs: Inputs, held: Entry | undefined): Entry {
  const { sessions, worktrees, sources } = inputs
  const isPinned = (session: SessionRecord) => isPinnedIn(sources.pinnedSessionIds, session)
  const ordered = buildSidebarSessionOrder(sessions, isPinned, sources.sessionOrderRanks)
  const scopes = new Map(sessions.map((session) => [session.id, sources.structure.ownerOf(session)?.scopeDirectory]))
  const { groups, roots } = buildGroupedSessions(
    { sessions: ordered, projectRoot: project.normalizedPath, worktrees, heldNodes: held?.nodes },
    { ...sources, scopeDirectoryOf: (sessionId) => scopes.get(sessionId) },
  )
  const kept = groups.map((group) => held?.section.groups.find((before) => hasSameFields(before, group)) ?? group)
  const section = { project, groups: getOrderedGroups(kept, sources.groupOrderByProject.get(project.id)), roots }
  const nodes = listInPreorder(groups.flatMap((group) => group.sessions))
  return { ...inputs, section, nodes: new Map(nodes.map((node) => [node.session.id, node])) }
}

export function isPinnedIn(pinnedSessionIds: ReadonlySet<string>, { directory, id }: SessionRecord): boolean {
  return pinnedSessionIds.size > 0 && isSessionPinned(pinnedSessionIds, directory, id)
}

function findRebuildReason(held: Entry, project: SidebarProject, { sessions, worktrees, sources }: Inputs): string | null {
  const before = held.sources
  /** Tables are replaced as a whole: only the entries of this project count. */
  function differs<Table, Item>(tableOf: (of: SectionSources) => Table, items: readonly Item[], read: (of: Table, item: Item) => unknown) {
    const [old, now] = [tableOf(before), tableOf(sources)]
    return old !== now && items.some((item) => read(old, item) !== read(now, item))
  }
  if (held.section.project !== project) return 'project'
  if (held.sessions !== sessions && !hasSameItems(held.sessions, sessions)) return 'sessions'
  if (held.worktrees !== worktrees) return 'worktrees'
  if (before.gitBranches.get(project.normalizedPath) !== sources.gitBranches.get(project.normalizedPath)) return 'branch'
  if (differs((of) => of.gitBranches, worktrees, (branches, { path }) => branches.get(normalizePath(path)))) return 'worktreeBranches'
  if (differs((of) => of.sessionOrderRanks, sessions, (ranks, { id }) => ranks.get(id))) return 'ranks'
  if (differs((of) => of.pinnedSessionIds, sessions, isPinnedIn)) return 'pins'
  if (differs((of) => of.worktreeMetadata, sessions, (metadata, { id }) => metadata.get(id))) return 'worktreeMetadata'
  if (before.groupOrderByProject.get(project.id) !== sources.groupOrderByProject.get(project.id)) return 'groupOrder'
  return (['t', 'homeDirectory', 'worktreeSortOrder'] as const).some((key) => before[key] !== sources[key]) ? 'builder' : null
}
