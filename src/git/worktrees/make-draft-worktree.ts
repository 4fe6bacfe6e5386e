/*
 * Makes the worktree a draft waits for, and tells the user when that fails. Making goes through
 * the repository check and the setup commands before createProjectWorktree, with the runtime
 * checked after both waits, since the server may have been changed meanwhile. The report uses the
 * error's code and the wish to choose the toast's title and button.
 */
import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { setNewSessionDraftTarget } from '../../sessions/drafts/session-draft'
import { projectSetupCommandsFor } from '../../sessions/projects/project-setup'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import type { AwaitedWorktree } from '../../sessions/worktrees/awaited-worktree'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { folderInWorktree, listWorktreesOf, type WorktreeRecord } from '../../sessions/worktrees/worktree-records'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'
import { checkIsGitRepository } from '../api/repository-api'
import { createProjectWorktree } from './create-worktree'
import { outlastOutage } from './outlast-outage'
import { setWishToMend } from './wish-to-mend'
import { generateWorktreeName } from './worktree-names'

/** Answers the folder of the project in the worktree. */
export async function makeDraftWorktree({ requestId, projectId, wish }: AwaitedWorktree): Promise<string> {
  // Captured before the first wait; taken later, a server switched to meanwhile would count as the
  // right one.
  const runtime = captureRuntime()
  const project = useProjectsStore.getState().projects.find(({ id }) => id === projectId)
  // The server would say it too, but only after the question whether the project's commands may run.
  if (!project || !(await outlastOutage(() => checkIsGitRepository(project.path)))) {
    // A project that is no longer in the store ends here too. reportFailedWorktree recognises this
    // code and picks its title by it.
    throw new ServerCallError(translateNow('worktree.quick.notRepositoryDescription'), 400, 'NOT_A_REPOSITORY')
  }
  runtime.assertCurrent()
  const setupCommands = await outlastOutage(() => projectSetupCommandsFor(project))
  runtime.assertCurrent()
  // A worktree without a wish for its name gets two plain words.
  const names = Object.keys(wish).length > 0 ? wish : { preferredName: generateWorktreeName() }
  // For an empty wish the generated name serves twice: mode falls back to new, so
  // buildWorktreeCreateRequest takes preferredName for the worktree and for the branch.
  return folderInWorktree(await createProjectWorktree(project, { ...names, setupCommands, requestId }))
}

/** What the user has filled in can be taken up again. */
export function reportFailedWorktree({ projectId, wish }: AwaitedWorktree, error: unknown): void {
  const user = findUserOfBranch(projectId, error)
  const isNoRepository = error instanceof ServerCallError && error.code === 'NOT_A_REPOSITORY'
  const changeAndRetry = () => {
    setWishToMend(wish)
    useProjectsStore.getState().setActiveProjectIdOnly(projectId)
    useUIStore.getState().setNewWorktreeDialogOpen(true)
  }
  const change = { label: translateNow('session.newWorktree.actions.change'), onClick: changeAndRetry }
  const begin = user && {
    label: translateNow('worktree.quick.beginIn', { folder: user.label }),
    onClick: () => setNewSessionDraftTarget({ projectId, directoryOverride: folderInWorktree(user) }),
  }
  // A wish for a pull request gets the button into the worktree that holds its branch, or none if
  // no such worktree is found. Other wishes can be changed only if they carry a mode, so the empty
  // wish of a quick worktree gets no button.
  toast.error(translateNow(isNoRepository ? 'worktree.quick.notRepository' : 'worktree.quick.failed'), {
    description: explainFailure(error),
    action: wish.pull ? begin : wish.mode && change,
  })
}

/** The worktree that has the wanted branch already. */
function findUserOfBranch(projectId: string, error: unknown): WorktreeRecord | undefined {
  // The answer is untyped data, so it must prove to be a record before its folder is read. A
  // folder that matches no listed worktree also gives undefined, and the toast then has no button
  // to begin there.
  if (!(error instanceof ServerCallError) || error.code !== 'branch_in_use' || !isRecord(error.answer)) return undefined
  const { folder } = error.answer
  const project = useProjectsStore.getState().projects.find(({ id }) => id === projectId)
  return listWorktreesOf(useSessionUiStore.getState().availableWorktreesByProject, project?.path).find(({ path }) => path === folder)
}
