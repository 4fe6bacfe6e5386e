import { normalizePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { readRememberedSession } from '../../sessions/projects/remembered-sessions'
import { isUnpinnableSession } from '../../sessions/lists/pinned-sessions-store'
import { useProjectsStore, type ProjectRecord } from '../../sessions/projects/projects-store'
import { openNewSessionDraft } from '../../sessions/drafts/session-draft'
import { compareByActivity, resolveSessionDirectory } from '../../sync/session-records'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { showChat } from '../../shell/show-chat'
import { chooseSession } from '../../sidebar/rows/session-actions'

/** The sessions that can be opened by themselves, the latest first. */
export function listOpenableSessions(sessions: readonly SessionRecord[]): SessionRecord[] {
  return sessions.filter((session) => !isUnpinnableSession(session)).sort(compareByActivity)
}

/** Finds the project whose folder or worktree a session works in. Many sessions share a folder, so answers are kept. */
export function createProjectFinder(
  projects = useProjectsStore.getState().projects,
): (session: Pick<SessionRecord, 'directory' | 'project'>) => ProjectRecord | null {
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const found = new Map<string | null, ProjectRecord | null>()
  return (session) => {
    const directory = resolveSessionDirectory(session)
    const known = found.get(directory)
    if (known !== undefined) return known
    const project = findProjectForDirectory(projects, availableWorktreesByProject, directory)?.project ?? null
    found.set(directory, project)
    return project
  }
}

/** Goes on with the session that was last open in a project, else with the latest; in a new one begins. */
export function openProject(project: ProjectRecord): void {
  const rememberedId = readRememberedSession(project.id)
  useProjectsStore.getState().setActiveProjectIdOnly(project.id)
  showChat()
  const { entityById, activeSessions } = useGlobalSessions.getState()
  const current = entityById.get(useSessionUiStore.getState().currentSessionId ?? '')
  const findProject = createProjectFinder()
  const isHere = (session: SessionRecord) => findProject(session)?.id === project.id
  if (current && isHere(current)) return chooseSession(current)
  const sessions = listOpenableSessions(activeSessions).filter(isHere)
  const session = sessions.find(({ id }) => id === rememberedId) ?? sessions[0]
  if (session) chooseSession(session)
  else openNewSessionDraft({ selectedProjectId: project.id, directoryOverride: normalizePath(project.path) })
}
