import { activateDirectory } from '../../config/loading/activate-directory'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { normalizeCandidatePath, pathBaseName } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useDirectoryStore } from '../directories/directory-store'
import { draftIdentity, isDraftWritten } from './composer-drafts'
import { writeLastDraftTarget } from './last-draft-target'
import { notify } from '../notify'
import { useProjectsStore } from '../projects/projects-store'
import { changeRuntimeMemory } from '../session-memory'
import { type NewSessionDraft, useSessionUiStore } from '../session-ui-store'

/** "gone": what was sent for a folder that is no longer there goes to no other one. */
export type DraftDirectoryCheck = { status: 'ok'; directory: string | null } | { status: 'aborted' | 'gone' }

/** The folder of a draft may be gone, such as a worktree that was removed: the project's root then takes its place. */
export async function checkDraftDirectory(draft: NewSessionDraft, requested: string | null): Promise<DraftDirectoryCheck> {
  const candidate = normalizeCandidatePath(requested) ?? opencodeClient.getDirectory()
  const isReplaceable =
    draft.open &&
    // What was written for an isolated space never goes anywhere else by itself.
    !spaceIdOfDirectory(candidate) &&
    !draft.preserveDirectoryOverride &&
    !draft.pendingWorktreeRequestId &&
    !draft.bootstrapPendingDirectory &&
    draft.directoryOverride === candidate
  const root = isReplaceable && candidate ? findProjectRoot(draft) : null
  if (!root || root === candidate) return { status: 'ok', directory: candidate }

  const runtime = captureRuntime()
  const availability = await opencodeClient.getDirectoryAvailability(candidate)
  const { newSessionDraft: now } = useSessionUiStore.getState()
  // What was sent stays where it was written for, whatever has become of its draft since.
  const isSent = draft.sessionId !== undefined
  const isSame =
    now.open &&
    now.draftId === draft.draftId &&
    now.preserveDirectoryOverride === draft.preserveDirectoryOverride &&
    now.pendingWorktreeRequestId === draft.pendingWorktreeRequestId
  const isMovedToRoot = now.draftId === draft.draftId && now.directoryOverride === root
  const isElsewhere = !isSame || (now.directoryOverride !== draft.directoryOverride && !isMovedToRoot)
  if (!runtime.isCurrent() || (isElsewhere && !isSent)) return { status: 'aborted' }
  if (availability === 'missing' && isSent) return { status: 'gone' }
  if (availability === 'missing' && !isMovedToRoot) {
    // Another folder may hold other work: whoever writes must know where the agent will act.
    const { path = root, label } =
      useProjectsStore.getState().projects.find((project) => normalizeCandidatePath(project.path) === root) ?? {}
    const folder = label?.trim() || pathBaseName(path)
    notify('warning', 'chat.missingFolder.draftTitle', { key: 'chat.missingFolder.draftMoved', params: { folder } })
  }
  return { status: 'ok', directory: (isMovedToRoot && !isSent) || availability === 'missing' ? root : candidate }
}

function findProjectRoot({ selectedProjectId }: NewSessionDraft): string | null {
  const { projects, activeProjectId } = useProjectsStore.getState()
  const pathOf = (projectId: string | null) => projects.find(({ id }) => id === projectId)?.path
  return normalizeCandidatePath(pathOf(selectedProjectId) ?? pathOf(activeProjectId))
}

/** Moves a draft whose folder is gone. Nobody waits for it. */
export async function repairDraftDirectory(draft: NewSessionDraft): Promise<void> {
  if (draft.target !== 'project') return
  const check = await checkDraftDirectory(draft, draft.directoryOverride)
  const { newSessionDraft: now } = useSessionUiStore.getState()
  const isSameDraft = now.open && now.draftId === draft.draftId && now.target === 'project'
  const isSame = isSameDraft && now.directoryOverride === draft.directoryOverride
  if (check.status !== 'ok' || check.directory === draft.directoryOverride || !isSame) return
  if (now.preserveDirectoryOverride || now.pendingWorktreeRequestId) return

  const { directory } = check
  const project = useProjectsStore.getState().projects.find(({ path }) => normalizeCandidatePath(path) === directory)
  const hasLostWorktree = now.hasLostWorktree || isDraftWritten(draftIdentity(getRuntimeKey(), now.directoryOverride, null))
  const repaired = { ...now, directoryOverride: directory, selectedProjectId: project?.id ?? now.selectedProjectId, hasLostWorktree }
  useSessionUiStore.setState({ newSessionDraft: repaired })
  changeRuntimeMemory({ draft: repaired })
  writeLastDraftTarget({ projectId: repaired.selectedProjectId, directory, target: 'project' })
  if (directory) useDirectoryStore.getState().setDirectory(directory)
  await activateDirectory(directory, { preserveManualModel: true })
}
