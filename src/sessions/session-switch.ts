import { spaceIdOfDirectory } from '../contract/space-folders'
import { normalizeCandidatePath } from '../lib/paths'
import { isTransientRuntimeKey } from '../runtime/endpoint'
import { isMiniChatWindow } from '../runtime/platform'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { useDirectoryStore } from './directories/directory-store'
import { overrideNewSessionDraftTarget, resolvePendingDraftWorktreeTarget } from './drafts/session-draft'
import { notify } from './notify'
import { awaitWorktreeAgain } from './worktrees/awaited-worktree'
import { readPersistedWorktrees, runtimeMemoryKey } from './worktrees/persisted-worktrees'
import { setUnconfirmedSession } from './directories/session-directory'
import { changeRuntimeMemory, readPersistedSession, readRuntimeMemory } from './session-memory'
import { emptyDraft, useSessionUiStore } from './session-ui-store'

// A window that goes to another server and comes back shows the same chat again.

/** Puts aside what the window shows, before the stores are emptied. */
function prepareForRuntimeSwitch(previousRuntimeKey: string): void {
  const { currentSessionId, newSessionDraft, worktreeMetadata, availableWorktreesByProject } = useSessionUiStore.getState()
  const { currentDirectory, isHomeReady } = useDirectoryStore.getState()
  const isHomePending = !isHomeReady && (!currentDirectory || currentDirectory === '/')
  changeRuntimeMemory(
    {
      sessionId: currentSessionId,
      directory: isTransientRuntimeKey(previousRuntimeKey) || isHomePending ? null : normalizeCandidatePath(currentDirectory),
      draft: newSessionDraft,
      worktreeMetadata,
      availableWorktreesByProject,
    },
    previousRuntimeKey,
  )
}

/** Shows what the window last showed at this server, or what was on screen there before this page: nothing at one that it never saw. */
function restoreForRuntimeSwitch(runtimeKey: string, previousRuntimeKey: string): void {
  const memory = readRuntimeMemory(runtimeKey)
  const isSeen = Boolean(memory?.sessionId || memory?.draft.open) || isMiniChatWindow()
  const { sessionId = null, directory = null } = (isSeen ? null : readPersistedSession(runtimeKey)) ?? memory ?? {}
  const draft = memory?.draft ?? emptyDraft
  const isOther = runtimeMemoryKey(previousRuntimeKey) !== runtimeMemoryKey(runtimeKey)
  if (directory) useDirectoryStore.getState().setDirectory(directory)
  else if (previousRuntimeKey && isOther && !isTransientRuntimeKey(previousRuntimeKey)) {
    useDirectoryStore.getState().resetForRuntimeSwitch()
  }
  setUnconfirmedSession(sessionId && !directory ? sessionId : null)
  useSessionUiStore.setState({
    currentSessionId: sessionId,
    currentSessionDirectory: sessionId ? directory : null,
    materializedDraftSessionId: null,
    newSessionDraft: sessionId ? emptyDraft : draft,
    abortPromptSessionId: null,
    abortPromptExpiresAt: null,
    error: null,
    worktreeMetadata: memory?.worktreeMetadata ?? new Map(),
    worktreeDiscoveryByProject: new Map(),
    sessionAbortFlags: new Map(),
  })
  useSessionUiStore.getState().setAvailableWorktrees(memory?.availableWorktreesByProject ?? readPersistedWorktrees(runtimeKey))
}

/** What is made for a draft is made at its server, also while the window is elsewhere. */
function awaitPlaceAgain(): void {
  const { open, pendingWorktreeRequestId: requestId, directoryOverride } = useSessionUiStore.getState().newSessionDraft
  if (!open || !requestId) return
  // Whoever follows the spaces goes on waiting for one that is not ready yet.
  if (spaceIdOfDirectory(directoryOverride) !== null) return overrideNewSessionDraftTarget({ pendingWorktreeRequestId: null })
  if (awaitWorktreeAgain(requestId)) return
  const changes = { bootstrapPendingDirectory: null, preserveDirectoryOverride: false, hasLostWorktree: true }
  resolvePendingDraftWorktreeTarget(requestId, directoryOverride, changes)
  notify('error', 'worktree.quick.failed')
}

registerRuntimeReset('put-aside', ({ previousRuntimeKey }) => prepareForRuntimeSwitch(previousRuntimeKey))
registerRuntimeReset('restore', ({ runtimeKey, previousRuntimeKey }) => {
  restoreForRuntimeSwitch(runtimeKey, previousRuntimeKey)
})
registerRuntimeReset('afterwards', awaitPlaceAgain)
