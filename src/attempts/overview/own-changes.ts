import type { WorktreeDiffStat } from '../../contract/git-worktrees'
import { getWorktreeDiffStat } from '../../git/worktrees/worktrees-api'
import { normalizePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { getMultiRunIndex } from '../../sessions/attempts/run-index'
import { useProjectsStore } from '../../sessions/projects/projects-store'

/** What an attempt has changed. Null where others work, too: in the project's own folder, or in a worktree that several attempts share. */
export async function readOwnChanges({ id, directory }: SessionRecord): Promise<WorktreeDiffStat> {
  const path = normalizePath(directory)
  const { groups, runKeyBySessionId } = getMultiRunIndex()
  const lanes = groups.get(runKeyBySessionId.get(id) ?? '')?.lanes ?? []
  const others = lanes.flatMap(({ sessionId, session }) => (sessionId === id ? [] : session.directory))
  const folders = [...useProjectsStore.getState().projects.map((project) => project.path), ...others]
  return folders.some((folder) => normalizePath(folder) === path) ? null : getWorktreeDiffStat(directory)
}
