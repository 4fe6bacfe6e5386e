import { isPathWithin, normalizePath, resolvePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { chatDirectoryRootOf, chatsProjectId } from './chat-directories'
import { createProjectFinder, findProjectForDirectory, type ProjectFinder, type ProjectPlace } from '../projects/find-project'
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

type OwnerProject = { id: string; path: string }
type OpenCodeProject = { id: string; worktree: string }
type OwnerSpace = { id: string; projectDirectory: string; directory: string }

/** `exactOnly`: only sessions in the very root of a project have an owner. */
export function buildSessionOwnership(
  activeSessions: readonly SessionRecord[],
  projects: readonly OwnerProject[],
  worktreesByProject: WorktreesByProject,
  exactOnly: boolean,
  archivedSessions: readonly SessionRecord[] = [],
  openCodeProjects: readonly OpenCodeProject[] = [],
  spaces: readonly OwnerSpace[] = [],
): SessionOwnership {
  const finder = createProjectFinder(projects, exactOnly ? new Map() : worktreesByProject, exactOnly ? [] : spaces)
  const repositories = exactOnly
    ? new Map<string, string | null>()
    : locateOpenCodeProjects(openCodeProjects, [...activeSessions, ...archivedSessions], finder)
  const ownerOf = (session: SessionRecord): SessionOwner | null => {
    const directory = resolveSessionDirectory(session)
    const place = exactOnly ? null : finder.find(directory)
    if (place) return describeOwner(place)
    const repository = repositories.get(session.projectID || session.project?.id || '')
    // Several projects can be folders of one repository.
    const inner = repository && session.subpath ? finder.find(resolvePath(repository, session.subpath))?.project : undefined
    const project = inner ?? finder.findByPath(exactOnly ? directory : repository) ?? findBelow(repository, directory)
    return project ? describeOwner({ kind: 'project', project, scopeDirectory: normalizePath(project.path) }) : null
  }

  /** Where only folders of a repository are open, the first of them has what works at the very top. */
  const findBelow = (repository: string | null | undefined, directory: string | null) => {
    const isTop = repository && isPathWithin(directory, repository) && isPathWithin(repository, directory)
    return isTop ? projects.find(({ path }) => isPathWithin(path, repository) && !isInSubmodule(path, repository)) : undefined
  }

  const isInSubmodule = (path: string, repository: string) =>
    [...repositories.values()].some((other) => isPathWithin(path, other) && !isPathWithin(repository, other))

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
  return { bySessionId, sessionsByProject, archivedSessionsByProject, sessionsByScope, directoryResolutions: finder.countLookups() }
}

function describeOwner(place: ProjectPlace<OwnerProject>): SessionOwner {
  const { project, kind, scopeDirectory } = place
  const owner = { projectId: project.id, projectRoot: normalizePath(project.path), scopeDirectory, kind }
  return place.kind === 'space' ? { ...owner, spaceId: place.spaceId } : owner
}

/**
 * OpenCode has projects of its own: a repository with all its checkouts. They tell where a session belongs whose folder is
 * gone. This answers the main checkout of each. One that points to several places tells nothing.
 */
function locateOpenCodeProjects(
  openCodeProjects: readonly OpenCodeProject[],
  sessions: readonly SessionRecord[],
  { findByPath }: ProjectFinder<OwnerProject>,
): ReadonlyMap<string, string | null> {
  const located = new Map<string, string | null>()
  const locate = (id: string, worktree: string) => {
    // Whatever lies in no repository counts as one project.
    if (id === 'global') return
    const path = normalizePath(worktree)
    located.set(id, located.has(id) && located.get(id) !== path ? null : path)
  }
  for (const { id, worktree } of openCodeProjects) if (id) locate(id, worktree)

  const listed = new Set(openCodeProjects.map(({ id }) => id))
  for (const { project } of sessions) {
    if (project?.id && !listed.has(project.id) && findByPath(project.worktree)) locate(project.id, project.worktree)
  }
  return located
}
