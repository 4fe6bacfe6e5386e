import { dedupeById, groupBy } from '../../lib/collections'
import { bumpSyncCounter } from '../../lib/sync-counters'
import type { SessionRecord } from '../../runtime/opencode/records'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { resolveSessionDirectory } from '../../sync/session-records'
import { buildSessionOwnership, type SessionOwner } from '../../sessions/directories/session-scope'
import type { SessionSpace } from '../../sessions/spaces/session-spaces'
import type { WorktreesByProject } from '../../sessions/worktrees/worktree-records'
import { findChangedStretch } from './changed-stretch'
import type { SidebarProject } from './sidebar-group'

export type OwnerSources = {
  projects: readonly Pick<SidebarProject, 'id' | 'path'>[]
  worktreesByProject: WorktreesByProject
  /** The repositories that OpenCode knows. */
  openCodeProjects: readonly { id: string; worktree: string }[]
  spaces?: readonly SessionSpace[]
  /** In an editor only the sessions in the very folders of its workspace show. */
  isVSCode: boolean
  isChatDirectory(directory: string | null): boolean
}

type Owner = Pick<SessionOwner, 'projectId' | 'scopeDirectory'>

export type SidebarStructure = {
  /** In no order. The chats are under `chatsProjectId`. */
  sessionsByProject: ReadonlyMap<string, readonly SessionRecord[]>
  ownerOf(session: SessionRecord): Owner | null
}

/** Answers a function that sorts sessions to their owners. It looks at each record once: make a new one when a source changes. */
export function createStructureBuilder(sources: OwnerSources): (sessions: readonly SessionRecord[]) => SidebarStructure {
  const { projects, worktreesByProject, openCodeProjects, spaces, isVSCode, isChatDirectory } = sources
  const owners = new WeakMap<SessionRecord, Owner | null>()
  const ownerOf = (session: SessionRecord) => owners.get(session) ?? null
  const projectIdOf = (session: SessionRecord) => ownerOf(session)?.projectId ?? ''
  let previous: readonly SessionRecord[] = []
  let sessionsByProject = new Map<string, readonly SessionRecord[]>()

  /** A session has the owner of those that it shares folder and repository with. */
  const ownersByPlace = new Map<string, Owner>()
  const placeOf = (session: SessionRecord) => `${session.projectID || session.project?.id} ${resolveSessionDirectory(session)}`
  const takeKnownOwner = (session: SessionRecord) => {
    const owner = ownersByPlace.get(placeOf(session))
    if (owner) owners.set(session, owner)
    return owner !== undefined
  }

  const findOwners = (sessions: readonly SessionRecord[]) => {
    const { bySessionId } = buildSessionOwnership(sessions, projects, worktreesByProject, isVSCode, [], openCodeProjects, spaces)
    for (const session of sessions) {
      const directory = resolveSessionDirectory(session)
      const chats = directory && !isVSCode && isChatDirectory(directory) ? { projectId: chatsProjectId, scopeDirectory: directory } : null
      const owner = chats ?? bySessionId.get(session.id) ?? null
      owners.set(session, owner)
      if (owner && !chats) ownersByPlace.set(placeOf(session), owner)
    }
  }

  return (sessions) => {
    bumpSyncCounter('sidebarStructureBuilds')
    const { added, removed } = findChangedStretch(previous, sessions)
    const unknown = added.filter((session) => !owners.has(session) && !takeKnownOwner(session))
    if (unknown.length > 0) findOwners(unknown)
    previous = sessions

    // Most changes concern one session: only its project gets another list.
    sessionsByProject = new Map(sessionsByProject)
    const gone = new Set(removed)
    const come = groupBy(added, projectIdOf)
    for (const projectId of new Set([...come.keys(), ...removed.map(projectIdOf)])) {
      const kept = sessionsByProject.get(projectId)?.filter((session) => !gone.has(session)) ?? []
      sessionsByProject.set(projectId, dedupeById(kept.concat(come.get(projectId) ?? [])))
    }
    return { sessionsByProject, ownerOf }
  }
}

/** The listed sessions, each in its newest record, and those that only a folder's store knows so far. */
export function mergeLiveSessions(
  listed: readonly SessionRecord[],
  knownById: ReadonlyMap<string, SessionRecord>,
  live: readonly SessionRecord[],
): readonly SessionRecord[] {
  const newer = new Map<SessionRecord, SessionRecord>()
  const unlisted: SessionRecord[] = []
  for (const session of live) {
    if (session.time.archived !== undefined) continue
    const known = knownById.get(session.id)
    if (!known) unlisted.push(session)
    else if (session.time.updated > known.time.updated) newer.set(known, session)
  }
  return newer.size + unlisted.length === 0 ? listed : [...unlisted, ...listed.map((session) => newer.get(session) ?? session)]
}
