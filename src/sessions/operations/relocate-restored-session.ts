import { normalizeCandidatePath, pathBaseName } from '../../lib/paths'
import { opencodeClient } from '../../runtime/opencode/client'
import type { SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { useGlobalSessions } from '../lists/global-sessions'
import { moveSession } from './move-session'
import { notify } from '../notify'
import { useProjectsStore } from '../projects/projects-store'
import { findSessionProjectRoot } from '../directories/session-project'

export type RelocationOutcome =
  | { outcome: 'kept' }
  | { outcome: 'moved'; projectRoot: string }
  /** What was moved before stays moved. */
  | { outcome: 'failed'; error: Error }

/**
 * A session may come back from the archive when its folder, such as a removed worktree, is gone: then it goes on in the
 * root of its project, with the sessions that worked for it there.
 */
async function relocateRestoredSessionIfDirectoryMissing(sessionId: string): Promise<RelocationOutcome> {
  const runtime = captureRuntime()
  const session = useGlobalSessions.getState().entityById.get(sessionId)
  const directory = normalizeCandidatePath(session?.directory)
  if (!session || !directory) return { outcome: 'kept' }
  if ((await opencodeClient.getDirectoryAvailability(directory)) !== 'missing' || !runtime.isCurrent()) return { outcome: 'kept' }
  const projectRoot = normalizeCandidatePath(findSessionProjectRoot(session))
  if (!projectRoot || projectRoot === directory) return { outcome: 'kept' }
  if ((await opencodeClient.getDirectoryAvailability(projectRoot)) !== 'available') return { outcome: 'kept' }

  try {
    for (const moved of collectFamilyIn(directory, session, useGlobalSessions.getState().activeSessions)) {
      if (!runtime.isCurrent()) return { outcome: 'kept' }
      await moveSession(moved, directory, projectRoot)
    }
    return { outcome: 'moved', projectRoot }
  } catch (error) {
    if (!runtime.isCurrent()) return { outcome: 'kept' }
    return { outcome: 'failed', error: error instanceof Error ? error : new Error(String(error)) }
  }
}

/** The session and its descendants that work in this folder, children before their parents. */
function collectFamilyIn(directory: string, root: SessionRecord, sessions: readonly SessionRecord[]): SessionRecord[] {
  const seen = new Set([root.id])
  const collect = (parent: SessionRecord): SessionRecord[] => {
    const children = sessions.filter(({ id, parentID }) => parentID === parent.id && !seen.has(id))
    for (const { id } of children) seen.add(id)
    const isHere = parent === root || normalizeCandidatePath(parent.directory) === directory
    return [...children.flatMap(collect), ...(isHere ? [parent] : [])]
  }
  return collect(root)
}

/** Also tells the user what happened. `isFollower`: the session came back with another one, of which that is told. */
export async function relocateRestoredSessionWithNotice(sessionId: string, isFollower = false): Promise<RelocationOutcome['outcome']> {
  const result = await relocateRestoredSessionIfDirectoryMissing(sessionId)
  if (result.outcome === 'failed') {
    notify('error', 'sessions.sidebar.session.restore.relocateFailed', explainFailure(result.error))
  } else if (result.outcome === 'moved' && !isFollower) {
    const { projectRoot } = result
    const { projects } = useProjectsStore.getState()
    const label = projects.find(({ path }) => normalizeCandidatePath(path) === projectRoot)?.label?.trim()
    notify('info', 'sessions.sidebar.session.restore.relocatedTitle', {
      key: 'sessions.sidebar.session.restore.relocatedDescription',
      params: { project: label || pathBaseName(projectRoot) },
    })
  }
  return result.outcome
}
