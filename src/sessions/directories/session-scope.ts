import { isPathWithin, normalizeCandidatePath, normalizePath, parentDirectory } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { chatDirectoryRootOf, chatsProjectId } from './chat-directories'
import { findProjectForDirectory } from '../projects/find-project'
import type { ProjectRecord } from '../projects/project-records'
import { resolveSessionDirectory } from '../../sync/session-records'
import type { NewSessionDraft } from '../session-ui-store'
import type { WorktreesByProject } from '../worktrees/worktree-records'

// Which project folders and sessions belong to.

// ---- one folder

/** A project, or the chats that belong to none: then the path is a chats root. */
export type ScopeProject = { id: string; path: string }

export type ScopeQuestion = {
  projects: readonly ProjectRecord[]
  worktreesByProject: WorktreesByProject
  directory: string | null | undefined
  activeProjectId: string | null
  chatDraftOpen: boolean
  chatDraftTarget: NewSessionDraft['target']
  chatsRoot: string | null
}

/** The project whose notes, to-dos and the like a view of this folder shows. An unknown folder has none. */
export function resolveScopeProject(question: ScopeQuestion): ScopeProject | null {
  const { projects, worktreesByProject, directory, activeProjectId, chatDraftOpen, chatDraftTarget } = question
  const chatsRoot = chatDirectoryRootOf(directory) ?? question.chatsRoot
  const isChat = chatDraftOpen ? chatDraftTarget === 'chat' : isPathWithin(directory, chatsRoot)
  if (isChat && chatsRoot) return { id: chatsProjectId, path: chatsRoot }
  const project = normalizePath(directory)
    ? findProjectForDirectory(projects, worktreesByProject, directory)?.project
    : projects.find(({ id }) => id === activeProjectId)
  return project ? { id: project.id, path: project.path } : null
}

// ---- all sessions

export type SessionOwner = {
  projectId: string
  projectRoot: string
  /** The root of the project, worktree or space. */
  scopeDirectory: string
  kind: 'project' | 'worktree' | 'space'
  spaceId?: string
}

export type SessionOwnership = {
  /** Archived sessions, too, unless they worked for another one. */
  bySessionId: ReadonlyMap<string, SessionOwner>
  sessionsByProject: ReadonlyMap<string, readonly SessionRecord[]>
  archivedSessionsByProject: ReadonlyMap<string, readonly SessionRecord[]>
  /** By scope directory, the ids of active sessions. */
  sessionsByScope: ReadonlyMap<string, ReadonlySet<string>>
  /** How many folders had to be looked at. */
  directoryResolutions: number
}

type OwnerProject = { id: string; normalizedPath: string }
type OpenCodeProject = { id: string; worktree: string }
type OwnerSpace = { id: string; projectDirectory: string; directory: string }

/** `exactOnly`: only sessions in the very root of a project have an owner. */
export function buildSessionOwnership(
  activeSessions: readonly SessionRecord[],
  projects: readonly OwnerProject[],
  worktreesByProject: ReadonlyMap<string, readonly { path: string }[]>,
  exactOnly: boolean,
  archivedSessions: readonly SessionRecord[] = [],
  openCodeProjects: readonly OpenCodeProject[] = [],
  spaces: readonly OwnerSpace[] = [],
): SessionOwnership {
  const owners = collectOwners(projects, exactOnly ? new Map() : worktreesByProject, exactOnly ? [] : spaces)
  const findOwner = createOwnerLookup(owners.byDirectory, exactOnly)
  const byOpenCodeProject = exactOnly
    ? new Map<string, SessionOwner | null>()
    : attributeOpenCodeProjects(openCodeProjects, [...activeSessions, ...archivedSessions], owners.byRoot)
  const ownerOf = (session: SessionRecord) => {
    const projectId = session.projectID || session.project?.id
    return findOwner(resolveSessionDirectory(session)) ?? (projectId && byOpenCodeProject.get(projectId)) ?? null
  }

  const bySessionId = new Map<string, SessionOwner>()
  const sessionsByScope = new Map<string, Set<string>>()
  const group = (sessions: readonly SessionRecord[], onOwned?: (session: SessionRecord, owner: SessionOwner) => void) => {
    const byProject = new Map<string, SessionRecord[]>()
    for (const session of sessions) {
      const owner = ownerOf(session)
      if (!owner) continue
      bySessionId.set(session.id, owner)
      const list = byProject.get(owner.projectId)
      if (list) list.push(session)
      else byProject.set(owner.projectId, [session])
      onOwned?.(session, owner)
    }
    return byProject
  }
  const sessionsByProject = group(activeSessions, ({ id }, { scopeDirectory }) => {
    const scope = sessionsByScope.get(scopeDirectory)
    if (scope) scope.add(id)
    else sessionsByScope.set(scopeDirectory, new Set([id]))
  })
  const archivedSessionsByProject = group(archivedSessions.filter(({ parentID }) => !parentID))
  const directoryResolutions = findOwner.resolved.size
  return { bySessionId, sessionsByProject, archivedSessionsByProject, sessionsByScope, directoryResolutions }
}

type Owners = {
  byDirectory: ReadonlyMap<string, SessionOwner>
  /** The projects alone. */
  byRoot: ReadonlyMap<string, SessionOwner>
}

function collectOwners(
  projects: readonly OwnerProject[],
  worktreesByProject: ReadonlyMap<string, readonly { path: string }[]>,
  spaces: readonly OwnerSpace[],
): Owners {
  const byRoot = new Map<string, SessionOwner>()
  for (const { id: projectId, normalizedPath } of projects) {
    const projectRoot = normalizePath(normalizedPath)
    const held = byRoot.get(projectRoot)
    if (projectRoot && (!held || projectId.localeCompare(held.projectId) < 0)) {
      byRoot.set(projectRoot, { projectId, projectRoot, scopeDirectory: projectRoot, kind: 'project' })
    }
  }

  const byDirectory = new Map(byRoot)
  const offer = (root: string, directory: string, place: Pick<SessionOwner, 'kind' | 'spaceId'>) => {
    const project = byRoot.get(normalizePath(root))
    const scopeDirectory = normalizePath(directory)
    if (!project || !scopeDirectory) return
    const owner = { ...project, scopeDirectory, ...place }
    const held = byDirectory.get(scopeDirectory)
    if (!held || isNearerOwner(owner, held)) byDirectory.set(scopeDirectory, owner)
  }
  for (const [root, worktrees] of worktreesByProject) {
    for (const { path } of worktrees) offer(root, path, { kind: 'worktree' })
  }
  for (const { id, projectDirectory, directory } of spaces) offer(projectDirectory, directory, { kind: 'space', spaceId: id })
  return { byDirectory, byRoot }
}

/** Decides between two offers for one folder. A project's own root is never given away. */
function isNearerOwner(offered: SessionOwner, held: SessionOwner): boolean {
  if (offered.kind !== held.kind) return false
  const difference = offered.projectRoot.length - held.projectRoot.length
  return difference > 0 || (difference === 0 && offered.projectId.localeCompare(held.projectId) < 0)
}

type OwnerLookup = ((directory: string | null) => SessionOwner | null) & { resolved: ReadonlyMap<string, SessionOwner | null> }

/** Goes up from a folder until one with an owner is met. What was seen on the way need not be looked at again. */
function createOwnerLookup(byDirectory: ReadonlyMap<string, SessionOwner>, exactOnly: boolean): OwnerLookup {
  const resolved = new Map<string, SessionOwner | null>()
  const find = (directory: string | null) => {
    const visited: string[] = []
    let owner: SessionOwner | null = null
    for (let folder = directory; folder; folder = exactOnly ? null : parentDirectory(folder)) {
      const known = resolved.get(folder)
      owner = known ?? byDirectory.get(folder) ?? null
      if (known !== undefined) break
      visited.push(folder)
      if (owner) break
    }
    for (const folder of visited) resolved.set(folder, owner)
    return owner
  }
  return Object.assign(find, { resolved })
}

/**
 * OpenCode has projects of its own: a repository with all its checkouts. They tell where a session belongs whose folder is
 * gone. One that points to several places tells nothing.
 */
function attributeOpenCodeProjects(
  openCodeProjects: readonly OpenCodeProject[],
  sessions: readonly SessionRecord[],
  byRoot: ReadonlyMap<string, SessionOwner>,
): ReadonlyMap<string, SessionOwner | null> {
  const attributed = new Map<string, SessionOwner | null>()
  const attribute = (id: string, owner: SessionOwner | null) => {
    // Whatever lies in no repository counts as one project.
    if (id === 'global') return
    attributed.set(id, attributed.has(id) && attributed.get(id) !== owner ? null : owner)
  }
  for (const { id, worktree } of openCodeProjects) if (id) attribute(id, byRoot.get(normalizePath(worktree)) ?? null)

  const listed = new Set(openCodeProjects.map(({ id }) => id))
  for (const { project } of sessions) {
    const owner = byRoot.get(normalizeCandidatePath(project?.worktree) ?? '')
    if (project?.id && !listed.has(project.id) && owner) attribute(project.id, owner)
  }
  return attributed
}
