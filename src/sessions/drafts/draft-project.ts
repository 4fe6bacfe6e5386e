import { spaceIdOfDirectory } from '../../contract/space-folders'
import { findProjectForDirectory } from '../projects/find-project'
import type { ProjectRecord } from '../projects/project-records'
import { type NewSessionDraft, useSessionUiStore } from '../session-ui-store'

/** Null: the session is a chat, or works in a folder of a project that was closed. */
export function selectDraftProject(
  draft: NewSessionDraft,
  projects: readonly ProjectRecord[],
  activeProjectId: string | null,
): ProjectRecord | null {
  if (draft.target === 'chat') return null
  const find = (wanted: string | null) => projects.find(({ id }) => id === wanted)
  const selected = find(draft.selectedProjectId)
  const folder = draft.directoryOverride
  // An isolated space may not be listed yet.
  if (selected || !folder || spaceIdOfDirectory(folder)) return selected ?? find(activeProjectId) ?? projects[0] ?? null
  return findProjectForDirectory(projects, useSessionUiStore.getState().availableWorktreesByProject, folder)?.project ?? null
}
