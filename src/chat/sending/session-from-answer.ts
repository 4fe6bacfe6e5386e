/*
 * Starts a new session from an answer given in another one, on request in a worktree made for it,
 * and sends the instructions and the answer as its first prompt. The order is fixed: the worktree
 * gives the folder, the folder is needed to create the session, and the session's ID is needed to
 * send. The runtime key read at the start is compared after both waits and goes along with the
 * message. If the send fails, the session stays and the prompt is put up for the composer to
 * restore.
 */
import { useSelectionStore } from '../../config/choices/selection-store'
import { createProjectWorktree } from '../../git/worktrees/create-worktree'
import { removeWorktree } from '../../git/worktrees/remove-worktree'
import { generateWorktreeName } from '../../git/worktrees/worktree-names'
import { waitForWorktreeSetup } from '../../git/worktrees/worktree-setup'
import { withCode } from '../../lib/error-code'
import { normalizeCandidatePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { assertRuntimeUnchanged } from '../../runtime/opencode/client-core'
import { isUnconfirmed } from '../../runtime/opencode/errors'
import { draftIdentity } from '../../sessions/drafts/composer-drafts'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { setWorktreeMetadata } from '../../sessions/current-session'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { getWorktreeSetupWaitEnabled, projectSetupCommandsFor } from '../../sessions/projects/project-setup'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { createSessionFromDraftPlace } from '../../sessions/drafts/session-draft'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { waitForWorktreeBootstrap } from '../../sessions/worktrees/worktree-bootstrap'
import { applyNewSessionPermissionMode } from '../../kit/pickers/permission-modes'
import { sendMessage } from './send-message'

/** `variant` and `agent` are empty for the default. */
export type ForkSessionChoices = {
  /**
   * Empty here, as in `modelID`, means the last used one. If neither is known, nothing is created.
   */
  providerID: string
  modelID: string
  variant: string
  agent: string
  instructions: string
  createWorktree: boolean
}

export type SourceAnswer = { sessionId: string; text: string; directory: string | null | undefined }

/** Opens a new session whose first prompt is the instructions and the answer. */
export async function createSessionFromAssistantMessage(answer: SourceAnswer, choices: ForkSessionChoices): Promise<void> {
  // Blank input ends here without an error, whereas a source folder that can't be made out throws.
  if (!answer.sessionId || !choices.instructions.trim() || !answer.text.trim()) return
  const source = normalizeCandidatePath(answer.directory)
  if (!source) throw new Error('Source session directory is unavailable')
  const { lastUsedProvider } = useSelectionStore.getState()
  const providerID = choices.providerID || lastUsedProvider?.providerID
  const modelID = choices.modelID || lastUsedProvider?.modelID
  if (!providerID || !modelID) return

  // Read before the first wait, so that the later checks compare with the server on which the user
  // began.
  const runtimeKey = getRuntimeKey()
  const made = choices.createWorktree ? await makeWorktree(answer.sessionId, source) : null
  assertRuntimeUnchanged(runtimeKey)
  const directory = made?.worktree.path ?? source
  // This error stands when the call gives no session without rejecting. Otherwise the handler
  // below replaces it with the actual cause.
  let failure: unknown = withCode(new Error('Failed to create session'), 'session-not-created')
  const session = await createSessionFromDraftPlace({ directory }).catch((error: unknown) => {
    failure = error
    return null
  })
  assertRuntimeUnchanged(runtimeKey)
  // The removal is awaited, but its own error is dropped: the caller is to learn why there is no
  // session, not why the cleanup failed.
  if (!session) {
    // Where only the answer was lost, there is a session that works in it.
    if (made && !isUnconfirmed(failure)) await removeWorktree(made.project, made.worktree, { deleteLocalBranch: true }).catch(() => {})
    throw failure
  }
  applyNewSessionPermissionMode(session.id)
  // `kind` comes after the spread, so it overrides any kind that the worktree brings along.
  if (made) setWorktreeMetadata(session.id, { ...made.worktree, kind: 'standard' })

  // With the instructions " Shorten it " and the answer "Done." this gives "Shorten it", a blank
  // line, "---", a blank line and "Done."
  const text = `${choices.instructions.trim()}\n\n---\n\n${answer.text.trim()}`
  const { agent, variant } = choices
  const choice = { providerID, modelID, agent, variant: variant || undefined }
  try {
    await sendMessage({ session: { runtimeKey, sessionId: session.id, directory }, text, choice })
  } catch (error) {
    // The new session is on screen, and the dialog with the instructions is gone.
    const target = draftIdentity(runtimeKey, session.directory || directory, session.id)
    // `text` is the joined prompt, so the quoted answer comes back with the instructions. The
    // error is passed on even where there is no target.
    if (target) useComposerInputStore.setState({ pendingComposerRestore: { target, text, files: [] } })
    throw error
  }
}

/**
 * Returns the project too, because removing the worktree later needs both.
 */
async function makeWorktree(sourceSessionId: string, source: string) {
  const { worktreeMetadata, availableWorktreesByProject } = useSessionUiStore.getState()
  const ownerOf = (directory: string | undefined) => {
    return findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, directory)?.project
  }
  // The project recorded for the source session's worktree goes first. The folder decides only
  // where that record is absent or leads to no project in the list.
  const project = ownerOf(worktreeMetadata.get(sourceSessionId)?.projectDirectory) ?? ownerOf(source)
  if (!project) throw new Error('Project is not registered in Morvalen')
  const name = generateWorktreeName()
  const setupCommands = await projectSetupCommandsFor(project)
  const worktree = await createProjectWorktree(project, {
    mode: 'new', preferredName: name, branchName: name, worktreeName: name, setupCommands, returnAfterDirectoryCreated: true,
  })
  // The session is created only after this wait. A project that wants its setup finished holds it
  // up for longer; for the others the checkout is enough.
  if (await getWorktreeSetupWaitEnabled(project)) await waitForWorktreeSetup(worktree.path)
  else await waitForWorktreeBootstrap(worktree.path, 'checkout')
  return { project, worktree }
}
