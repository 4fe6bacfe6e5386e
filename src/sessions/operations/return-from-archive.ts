import { captureRuntime } from '../../runtime/runtime-guard'
import type { SessionRecord } from '../../runtime/opencode/records'
import { findClosedProject, reopenProject } from '../projects/closed-project'
import type { ProjectRecord } from '../projects/project-records'
import { restoreSessions } from './session-lifecycle'

/** In a project that was closed meanwhile the session would be in no list: that one opens again. Never rejects. */
export async function returnFromArchive(session: SessionRecord): Promise<{ failedIds: string[]; reopened?: ProjectRecord }> {
  const runtime = captureRuntime()
  const closedProject = await findClosedProject(session)
  const { failedIds } = await restoreSessions([session.id], { expectedRuntimeKey: runtime.runtimeKey })
  const isBack = runtime.isCurrent() && failedIds.length === 0
  return { failedIds, reopened: isBack && closedProject ? reopenProject(closedProject) : undefined }
}
