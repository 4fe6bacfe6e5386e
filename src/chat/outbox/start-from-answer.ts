/*
 * Turns an answer into the first prompt of a new session, in the same folder or in a fresh
 * worktree. The source folder is checked first, then the worktree is made, and `startWork` hands
 * the prompt to the outbox. Only when the session has a folder are worktree metadata, tab and
 * opening seen to. A missing folder or project rejects, whereas a start that fails later ends
 * quietly with the prompt back in a composer.
 */
import { createProjectWorktree } from '../../git/worktrees/create-worktree'
import { generateWorktreeName } from '../../git/worktrees/worktree-names'
import { normalizeCandidatePath } from '../../lib/paths'
import { translateNow } from '../../i18n/translate-now'
import { usualBudget } from '../../kit/pickers/goal-offer'
import { resolveCopyPermissionMode } from '../../kit/pickers/permission-modes'
import { noteAttention, openSessionFor } from '../../sessions/attention'
import { setWorktreeMetadata } from '../../sessions/current-session'
import { useSessionTabsStore } from '../../sessions/lists/session-tabs-store'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { projectSetupCommandsFor } from '../../sessions/projects/project-setup'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { folderInWorktree } from '../../sessions/worktrees/worktree-records'
import { startWork } from './start-work'

/** `variant` and `agent` are empty for the default. */
export type ForkSessionChoices = {
  providerID: string
  modelID: string
  variant: string
  agent: string
  instructions: string
  createWorktree: boolean
  /** The session goes on until all of it is done. */
  isGoal: boolean
}

export type SourceAnswer = { sessionId: string; text: string; directory: string | null | undefined }

/** Opens a new session whose first prompt is the instructions and the answer. Settles when there is one, or the prompt is back in a composer. */
export async function startFromAnswer(answer: SourceAnswer, choices: ForkSessionChoices): Promise<void> {
  // Noted before the first wait, so that it stands for the moment of the call and not for what the
  // user does while the worktree is being made.
  const attention = noteAttention()
  const permissionMode = resolveCopyPermissionMode(answer.sessionId)
  const source = normalizeCandidatePath(answer.directory)
  if (!source) throw new Error('Source session directory is unavailable')
  const { providerID, modelID, agent, variant, instructions, isGoal } = choices
  const made = choices.createWorktree ? await makeWorktree(answer.sessionId, source) : null
  // Returns at once, with the session id already set. `isVerbatim` keeps instructions such as
  // "/explore" from being read as a command. Instructions " Fix it " and the answer "Done" become
  // "Fix it", a ruled line and "Done".
  const { sessionId, placed } = startWork({
    place: { directory: made ? folderInWorktree(made.worktree) : source, selectedProjectId: made?.project.id, permissionMode },
    choice: { providerID, modelID, agent, variant: variant || undefined },
    prompt: {
      text: `${instructions.trim()}\n\n---\n\n${answer.text.trim()}`,
      isVerbatim: true,
      goal: isGoal ? { tokenBudget: usualBudget() } : undefined,
    },
  })
  // Waits for the folder, not for `ended`, so the session opens without waiting for the outcome of
  // its first message. After null there is no session to pin or open.
  const directory = await placed
  if (directory === null) return
  if (made) setWorktreeMetadata(sessionId, { ...made.worktree, kind: 'standard' })
  useSessionTabsStore.getState().pinTab(sessionId)
  openSessionFor(attention, { id: sessionId, directory }, translateNow('chat.messageBody.toast.newSessionStarted'))
}

async function makeWorktree(sourceSessionId: string, source: string) {
  const { worktreeMetadata, availableWorktreesByProject } = useSessionUiStore.getState()
  const ownerOf = (directory: string | undefined) => {
    return findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, directory)?.project
  }
  // The folder itself decides first. If no project owns it, the project directory recorded with
  // the source session's worktree is tried.
  const project = ownerOf(source) ?? ownerOf(worktreeMetadata.get(sourceSessionId)?.projectDirectory)
  if (!project) throw new Error('Project is not registered in Morvalen')
  // One name serves both branch and worktree, so the two can be matched by eye.
  const name = generateWorktreeName()
  const setupCommands = await projectSetupCommandsFor(project)
  const worktree = await createProjectWorktree(project, {
    mode: 'new',
    preferredName: name,
    branchName: name,
    worktreeName: name,
    setupCommands,
    returnAfterDirectoryCreated: true,
  })
  return { project, worktree }
}
