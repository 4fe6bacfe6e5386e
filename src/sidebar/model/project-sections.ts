/*
 * Makes a section of ordered, grouped sessions for each project and reuses what it made before. On
 * each call the builder compares a project's inputs with those in its cached entry. If
 * `findRebuildReason` finds no difference, the section stays; otherwise `buildEntry` makes a new
 * one, handing the old nodes to the grouping. Much of the comparing is by identity, so inputs have
 * to be replaced, not changed in place.
 */
import { hasSameItems } from '../../lib/collections'
import { normalizePath } from '../../lib/paths'
import { countStreamMetric } from '../../lib/stream-metrics'
import type { SessionRecord } from '../../runtime/opencode/records'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { isSessionPinned } from '../../sessions/lists/pinned-sessions-store'
import type { SessionSpace } from '../../sessions/spaces/session-spaces'
import type { WorktreeRecord, WorktreesByProject } from '../../sessions/worktrees/worktree-records'
import { buildSidebarSessionOrder } from '../../sync/activity/sidebar-session-order'
import { isSameContent } from '../../sync/same-content'
import { hasSameFields } from './same-fields'
import { buildGroupedSessions, type GroupingContext } from './session-grouping'
import { listInPreorder, type SessionNode } from './session-node'
import { getOrderedGroups, type ProjectSection, type SidebarProject } from './sidebar-group'
import type { SidebarStructure } from './sidebar-structure'

export type SectionSources = Omit<GroupingContext, 'scopeDirectoryOf'> & {
  projects: readonly SidebarProject[]
  structure: SidebarStructure
  worktreesByProject: WorktreesByProject
  /** Of all projects. */
  spaces: readonly SessionSpace[]
  pinnedSessionIds: ReadonlySet<string>
  groupOrderByProject: ReadonlyMap<string, readonly string[]>
}

/** What is kept for all projects together. */
type Tables = Omit<SectionSources, 'projects' | 'structure'>

/**
 * What a section was made from, held to compare with the next call.
 */
type Inputs = { sessions: readonly SessionRecord[]; worktrees: readonly WorktreeRecord[]; tables: Tables }

type Entry = Inputs & { section: ProjectSection; nodes: ReadonlyMap<string, SessionNode> }

/**
 * Shared, because worktrees are compared by identity: a fresh empty array would rebuild each
 * project without worktrees on every call.
 */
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
  let tables: Tables | undefined
  return ({ projects, structure, ...newTables }) => {
    // Keeping the old object while its fields are the same lets `findRebuildReason` settle all
    // tables with one comparison.
    if (!tables || !hasSameFields(tables, newTables)) tables = newTables
    const previous = cache
    let reused = 0
    // Filled anew on each call, so projects that are gone drop out and the sections follow the
    // order of `projects`.
    cache = new Map()
    for (const project of projects) {
      const held = previous.get(project.id)
      const sessions = structure.sessionsByProject.get(project.id) ?? none
      const inputs = { sessions, worktrees: tables.worktreesByProject.get(project.normalizedPath) ?? none, tables }
      const reason = held && findRebuildReason(held, project, inputs)
      if (reason) countStreamMetric(`ui.sidebar.project_section.rebuilt_reason.${reason}`)
      if (held && !reason) reused += 1
      // A kept entry takes over the newest inputs. Otherwise it would hold on to old tables, and
      // the next call would have to search them again although nothing changed since.
      cache.set(project.id, held && !reason ? Object.assign(held, inputs) : buildEntry(project, inputs, structure, held))
    }
    if (reused > 0) countStreamMetric('ui.sidebar.project_section.reused', reused)
    // First builds count here too, though they have no reason above: five projects with three
    // reused give two rebuilt.
    if (cache.size > reused) countStreamMetric('ui.sidebar.project_section.rebuilt', cache.size - reused)
    const built = [...cache.values()].map(({ section }) => section)
    // When each section is the one from before, the array is too, so callers can tell by identity
    // that nothing changed.
    if (!hasSameItems(sections, built)) sections = built
    return sections
  }
}

function buildEntry(project: SidebarProject, inputs: Inputs, structure: SidebarStructure, held: Entry | undefined): Entry {
  const { sessions, worktrees, tables } = inputs
  const isPinned = (session: SessionRecord) => isPinnedIn(tables.pinnedSessionIds, session)
  const ordered = buildSidebarSessionOrder(sessions, isPinned, tables.sessionOrderRanks)
  // By id: a node may go on with an older record of its session, which the structure has not seen.
  let scopes: Map<string, string | undefined> | undefined
  // Run at the first question for a scope directory and then kept for this build; a grouping that
  // never asks doesn't pay for it.
  const listScopes = () => new Map(sessions.map((session) => [session.id, structure.ownerOf(session)?.scopeDirectory]))
  const { groups, roots } = buildGroupedSessions(
    { sessions: ordered, projectRoot: project.normalizedPath, worktrees, spaces: spacesOf(project, tables), heldNodes: held?.nodes },
    { ...tables, scopeDirectoryOf: (sessionId) => (scopes ??= listScopes()).get(sessionId) },
  )
  // Even in a rebuilt section, a group whose fields are all the same stays the same object.
  const kept = groups.map((group) => held?.section.groups.find((before) => hasSameFields(before, group)) ?? group)
  // The project's own group order is passed on only under manual sorting.
  const ownOrder = tables.worktreeSortOrder === 'manual' ? tables.groupOrderByProject.get(project.id) : undefined
  const section = { project, groups: getOrderedGroups(kept, ownOrder), roots }
  const nodes = new Map<string, SessionNode>()
  // Takes in nested sessions as well, so the next build can find each node by its session id.
  for (const group of groups) for (const node of listInPreorder(group.sessions)) nodes.set(node.session.id, node)
  return { ...inputs, section, nodes }
}

function spacesOf({ normalizedPath }: SidebarProject, { spaces }: Tables): readonly SessionSpace[] {
  return spaces.filter(({ projectDirectory }) => normalizePath(projectDirectory) === normalizedPath)
}

export function isPinnedIn(pinnedSessionIds: ReadonlySet<string>, { directory, id }: SessionRecord): boolean {
  return pinnedSessionIds.size > 0 && isSessionPinned(pinnedSessionIds, directory, id)
}

/**
 * Answers a name for the metric, or null if the section can stay. The sessions are compared one by
 * one, so a new array with the same records is no reason; projects and worktrees must be the same
 * objects.
 */
function findRebuildReason(held: Entry, project: SidebarProject, { sessions, worktrees, tables }: Inputs): string | null {
  if (held.section.project !== project) return 'project'
  if (!hasSameItems(held.sessions, sessions)) return 'sessions'
  if (held.worktrees !== worktrees) return 'worktrees'
  return held.tables === tables ? null : findChangedTable(held, project, tables)
}

/**
 * Reached only when some table was replaced. If just the rank of another project's session
 * changed, every check here passes and the answer is null.
 */
function findChangedTable({ sessions, worktrees, tables: before }: Entry, project: SidebarProject, sources: Tables): string | null {
  /** Tables are replaced as a whole: only the entries of this project count. */
  function differs<Table, Item>(tableOf: (of: Tables) => Table, items: readonly Item[], read: (of: Table, item: Item) => unknown) {
    const [old, now] = [tableOf(before), tableOf(sources)]
    // The identity check comes first, so the items are gone through only for a table that was
    // replaced.
    return old !== now && items.some((item) => read(old, item) !== read(now, item))
  }
  if (before.gitBranches.get(project.normalizedPath) !== sources.gitBranches.get(project.normalizedPath)) return 'branch'
  if (
    differs(
      (of) => of.gitBranches,
      worktrees,
      (branches, { path }) => branches.get(normalizePath(path)),
    )
  )
    return 'worktreeBranches'
  if (
    differs(
      (of) => of.sessionOrderRanks,
      sessions,
      (ranks, { id }) => ranks.get(id),
    )
  )
    return 'ranks'
  if (differs((of) => of.pinnedSessionIds, sessions, isPinnedIn)) return 'pins'
  if (
    differs(
      (of) => of.worktreeMetadata,
      sessions,
      (metadata, { id }) => metadata.get(id),
    )
  )
    return 'worktreeMetadata'
  // Compared by content, because `spacesOf` filters into a new array each time.
  if (before.spaces !== sources.spaces && !isSameContent(spacesOf(project, before), spacesOf(project, sources))) return 'spaces'
  if (before.groupOrderByProject.get(project.id) !== sources.groupOrderByProject.get(project.id)) return 'groupOrder'
  // These aren't looked up per project, so a change in one of them rebuilds every section.
  return (['t', 'homeDirectory', 'worktreeSortOrder'] as const).some((key) => before[key] !== sources[key]) ? 'builder' : null
}
