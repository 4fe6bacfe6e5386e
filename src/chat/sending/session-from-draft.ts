/*
 * Turns an open draft into a session and tells the caller where it works. The folder comes first:
 * a chat gets one prepared, while a project's draft may have to wait for its worktree. Then the
 * session is created with the choice it was sent with, and its permission mode is applied before
 * the caller gets the result. The runtime key is compared after the folder and again after the
 * creation, since the user may change servers during either. Bringing the project into view and
 * activating the folder run alongside and don't hold up the message.
 */
import { useConfigStore } from '../../config/config-store'
import { readWindowChoice, rememberSessionChoice, resolveSendSelection, type SendChoice } from '../../config/choices/send-choice'
import { activateDirectory } from '../../config/loading/activate-directory'
import { makeOwnWorktree } from '../../git/worktrees/make-own-worktree'
import { withCode } from '../../lib/error-code'
import { normalizeCandidatePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { assertRuntimeUnchanged } from '../../runtime/opencode/client-core'
import { isUnconfirmed } from '../../runtime/opencode/errors'
import type { SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { updateSettings } from '../../runtime/settings/settings-record'
import { stayWithCurrentSession } from '../../sessions/current-session'
import { deleteChatDirectory, prepareChatDirectory } from '../../sessions/directories/chat-directories'
import { withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { findClosedProject, reopenProject } from '../../sessions/projects/closed-project'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { writeLastDraftTarget } from '../../sessions/drafts/last-draft-target'
import { findWorktreeOf } from '../../sessions/worktrees/find-worktree'
import { pendingWorktreeRequests } from '../../sessions/worktrees/pending-worktree-requests'
import { getWorktreeSetupWaitEnabled } from '../../sessions/projects/project-setup'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { isDraftShown, resolvePendingDraftWorktreeTarget } from '../../sessions/drafts/session-draft'
import { createSessionFromDraftPlace, prepareChatDraftDirectory } from '../../sessions/drafts/start-session'
import { type NewSessionDraft, useSessionUiStore } from '../../sessions/session-ui-store'
import { waitForWorktreeBootstrap } from '../../sessions/worktrees/follow-bootstrap'
import { getWorktreeBootstrapState } from '../../sessions/worktrees/worktree-bootstrap'
import { useSessionDisplayModeStore } from '../../shell/session-display-mode-store'
import { readStartingMode } from '../outbox/outbox'
import { applyNewSessionPermissionMode } from '../../kit/pickers/permission-modes'

/**
 * `agent` is the one the message was sent with, even if the user has picked another since.
 */
export type DraftedSession = { sessionId: string; directory: string | null; agent: string | undefined }

/** The draft becomes a session. Null when no draft is open. */
export async function createSessionFromDraft(
  choice: SendChoice,
  draft: NewSessionDraft = useSessionUiStore.getState().newSessionDraft,
): Promise<DraftedSession | null> {
  if (!draft.open) return null
  // Read before the folder is prepared, as that can take as long as a worktree's setup.
  const runtimeKey = getRuntimeKey()
  const isChat = draft.target === 'chat'
  const place = await (isChat ? prepareChatFolder(draft) : awaitProjectFolder(draft, runtimeKey))
  assertRuntimeUnchanged(runtimeKey)

  // Missing pins count as empty lists. One note and no plan still gives a mark with both lists; if
  // both are empty, the mark is left out.
  const { notes = [], plans = [] } = draft.projectContextPins ?? {}
  const marks = { ...draft.metadata, ...(notes.length + plans.length > 0 && { project_context_pins: { notes, plans } }) }
  // Without any marks this stays undefined, so the request carries no empty metadata.
  const metadata = Object.keys(marks).length > 0 ? withMorvalenMetadata({}, marks) : undefined
  const request = {
    id: draft.sessionId,
    title: draft.title,
    directory: place,
    metadata,
    reason: 'submitted-draft',
    // Only what is remembered for later follows the window. If the user sends with agent A and
    // switches to B during the setup, this session is still created with A, and B is remembered
    // for it, provided that it is shown.
    onMade(made: SessionRecord, isShown: boolean) {
      // For the next message the user may have chosen another agent or model meanwhile.
      const next = (isShown && readWindowChoice()) || choice
      const isModelChosen = useConfigStore.getState().selectionSource === 'manual'
      rememberSessionChoice(made.id, next, { isWindowChoice: isShown, isModelChosen })
    },
    ...resolveSendSelection(choice),
  }
  // Stands when no session comes back and nothing was thrown; otherwise the handler replaces it.
  let failure = withCode(new Error('Failed to create session'), 'session-not-created')
  const session = await createSessionFromDraftPlace(request, draft).catch((error: Error) => {
    failure = error
    return null
  })
  assertRuntimeUnchanged(runtimeKey)
  // Only a chat's folder is deleted. That isn't awaited and its error is dropped, so the caller
  // hears at once why the creation failed.
  if (!session) {
    // Where only the answer was lost, there is a session that works in it.
    if (isChat && place && !isUnconfirmed(failure.cause)) deleteChatDirectory(place).catch(() => {})
    throw failure
  }

  // The folder that the session itself reports counts for more than the requested one, which may
  // be null.
  const directory = normalizeCandidatePath(session.directory || place)
  if (isChat) showChatsSection()
  else void showProject(draft, session)
  // If the user has gone to another session meanwhile, neither the remembered draft target nor the
  // active folder is changed.
  if (useSessionUiStore.getState().currentSessionId === session.id) {
    writeLastDraftTarget({ projectId: draft.selectedProjectId, directory, target: draft.target })
    activateDirectory(directory).catch((error: unknown) => console.warn('Failed to activate directory after creating session:', error))
  }
  // The agent may ask at once.
  await applyNewSessionPermissionMode(session.id, readStartingMode(draft))
  return { sessionId: session.id, directory, agent: choice.agent }
}

// ---- its folder

async function prepareChatFolder(draft: NewSessionDraft): Promise<string> {
  // Only the draft on screen may use the folder prepared for drafts. When it has none, or the
  // draft isn't shown, a new one is made.
  try {
    // A draft that was left takes its folder along.
    return (isDraftShown(draft) && (await prepareChatDraftDirectory())) || (await prepareChatDirectory())
  } catch (cause) {
    // Carries the same code as a failed creation, so callers can treat both alike; the actual
    // error is kept as the cause.
    throw withCode(new Error('Failed to prepare chat directory', { cause }), 'session-not-created')
  }
}

/**
 * The folder of the worktree that a draft waits for. From then on the draft names it itself: of the request only this page knows, and
 * not for as long as the setup may take.
 */
export async function awaitWorktree(requestId: string): Promise<Pick<NewSessionDraft, 'directoryOverride' | 'pendingWorktreeRequestId'>> {
  const directory = await pendingWorktreeRequests.wait(requestId)
  resolvePendingDraftWorktreeTarget(requestId, directory)
  // Spread over a draft, this names the folder and clears the request in one step, so the draft
  // won't wait for it again.
  return { directoryOverride: directory, pendingWorktreeRequestId: null }
}

/** Null: the folder of the server decides. */
export async function awaitProjectFolder(draft: NewSessionDraft, runtimeKey: string): Promise<string | null> {
  // The first that applies wins: a worktree of its own, then one already requested, then a folder
  // still being set up, then the chosen one.
  const { pendingWorktreeRequestId: requestId, ownWorktree } = draft
  const directory = ownWorktree
    ? await makeOwnWorktree(ownWorktree)
    : requestId
      ? (await awaitWorktree(requestId)).directoryOverride
      : (draft.bootstrapPendingDirectory ?? draft.directoryOverride)
  assertRuntimeUnchanged(runtimeKey)
  // Without a folder there is no worktree to wait for.
  if (!directory) return directory
  const bootstrap = getWorktreeBootstrapState(directory)
  // Another window may make it, or this one did before it was loaded anew.
  const listed = bootstrap ? undefined : findWorktreeOf(directory)
  // What this window has recorded goes before the list, which is consulted only where there is no
  // record.
  const status = bootstrap?.status ?? listed?.worktreeStatus
  // Any record makes it new, even one that says "ready". A listed "invalid" alone does not: after
  // a reload such a folder skips the wait for the setup and goes to the checkout check, where the
  // server's answer decides.
  const isNew = bootstrap !== undefined || status === 'pending' || listed?.isBeingSetUp
  const { projects } = useProjectsStore.getState()
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  // The draft's own project goes first; the owner of the folder is looked up when that one is no
  // longer listed. With no project at all, the setup is never waited for.
  const project =
    projects.find(({ id }) => id === draft.selectedProjectId) ??
    findProjectForDirectory(projects, availableWorktreesByProject, directory)?.project
  // Whoever sends again after a setup that failed has read of it.
  if (isNew && bootstrap?.setup !== 'failed' && project && (await getWorktreeSetupWaitEnabled(project)))
    await waitForWorktreeBootstrap(directory, 'setup')
  // The server knows whether only the setup has failed.
  else if (status === 'pending' || status === 'failed' || status === 'invalid') await waitForWorktreeBootstrap(directory, 'checkout')
  // A ready worktree whose project doesn't wait for setups gets here without any wait, as does a
  // folder about which nothing is known.
  return directory
}

// ---- what nobody waits for

/** The draft may have outlived its project in the list. */
async function showProject({ selectedProjectId }: NewSessionDraft, session: SessionRecord): Promise<void> {
  if (useProjectsStore.getState().projects.some(({ id }) => id === selectedProjectId)) return
  // Captured before the search, so that a project found on one server isn't reopened after a
  // change to another.
  const runtime = captureRuntime()
  const closedProject = await findClosedProject(session)
  if (!closedProject || !runtime.isCurrent()) return
  reopenProject(closedProject)
  stayWithCurrentSession()
}

/**
 * The section shows at once and is saved afterwards. If saving fails, it stays visible in this
 * window and only a warning is logged.
 */
function showChatsSection(): void {
  const { showChatsSection: isShown, setShowChatsSection } = useSessionDisplayModeStore.getState()
  if (isShown) return
  setShowChatsSection(true)
  updateSettings({ sidebarShowChatsSection: true }).catch((error: unknown) =>
    console.warn('Failed to save the shown Chats section:', error),
  )
}
