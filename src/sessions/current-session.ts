import { normalizeCandidatePath } from '../lib/paths'
import { opencodeClient } from '../runtime/opencode/client'
import { useSessionDisplayModeStore } from '../shell/session-display-mode-store'
import { useUIStore } from '../shell/ui-store'
import { getMessageLoader } from '../sync/messages/message-loader'
import { noteWatchedChat } from '../sync/activity/session-notification-store'
import { closeNewSessionDraft } from './drafts/close-draft'
import { useDirectoryStore } from './directories/directory-store'
import { findProjectForDirectory } from './projects/find-project'
import { useProjectsStore } from './projects/projects-store'
import {
  findSessionDirectory,
  getAuthoritativeSessionDirectory,
  getUnconfirmedSession,
  isSessionUnplaced,
  setUnconfirmedSession,
} from './directories/session-directory'
import { changeRuntimeMemory, writePersistedSession } from './session-memory'
import { useSessionUiStore } from './session-ui-store'
import { folderInWorktree, type WorktreeMetadata } from './worktrees/worktree-records'
import { useWorktreeAttachmentStore } from './worktrees/worktree-attachment-store'

/** "submitted-draft": the session was just made of the draft on screen. */
export type SessionOpenReason = 'submitted-draft' | (string & {})

/** Shows a session in this window, or with null none. The window's folder and project follow it. */
export function setCurrentSession(sessionId: string | null, directory?: string | null, reason?: SessionOpenReason): void {
  if (sessionId) closeNewSessionDraft()
  // The large field of a message was for the chat that was there.
  const isMade = reason === 'submitted-draft'
  if (!isMade && sessionId !== useSessionUiStore.getState().currentSessionId) useUIStore.getState().setExpandedInput(false)
  const known = normalizeCandidatePath(directory) ?? (sessionId && findSessionDirectory(sessionId))
  const shownIn = known || opencodeClient.getDirectory() || normalizeCandidatePath(useDirectoryStore.getState().currentDirectory)
  setUnconfirmedSession(sessionId && !known ? sessionId : null)
  useSessionUiStore.setState({
    currentSessionId: sessionId,
    currentSessionDirectory: sessionId ? shownIn : null,
    materializedDraftSessionId: sessionId && reason === 'submitted-draft' ? sessionId : null,
  })
  changeRuntimeMemory({ sessionId, directory: known || null })
  if (sessionId) writePersistedSession({ sessionId, directory: known || null })

  try {
    followIntoDirectory(shownIn, { isSessionKnown: Boolean(sessionId && known) })
  } catch (error) {
    console.warn('Failed to set OpenCode directory for session switch:', error)
  }
  noteWatchedChat()
  // The transcript asks too, but only once it has been drawn: the server can work meanwhile.
  if (sessionId && known && reason !== 'submitted-draft') void getMessageLoader()?.ensure({ directory: known, sessionID: sessionId })
}

function followIntoDirectory(directory: string | null, { isSessionKnown }: { isSessionKnown: boolean }): void {
  const { currentDirectory, setDirectory } = useDirectoryStore.getState()
  if (directory && directory !== currentDirectory) setDirectory(directory)
  const { projects, setActiveProjectIdOnly } = useProjectsStore.getState()
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const project = findProjectForDirectory(projects, availableWorktreesByProject, directory)?.project
  if (project) {
    setActiveProjectIdOnly(project.id)
    if (isSessionKnown) useSessionDisplayModeStore.getState().setSingleProjectId(project.id)
  }
  opencodeClient.setDirectory(directory)
}

/** The server told its projects: the window stays where the session on screen works, whatever another device opened last. */
export function stayWithCurrentSession(): void {
  const { currentSessionId, currentSessionDirectory } = useSessionUiStore.getState()
  if (!currentSessionId || !currentSessionDirectory || isSessionUnplaced()) return
  followIntoDirectory(currentSessionDirectory, { isSessionKnown: true })
}

// ---- learning where a session lives

function placeCurrentSession(sessionId: string, directory: string | null): void {
  if (useSessionUiStore.getState().currentSessionDirectory !== directory) {
    useSessionUiStore.setState({ currentSessionDirectory: directory })
  }
  changeRuntimeMemory({ sessionId, directory })
}

/** A session that was opened before anybody knew its folder takes the one that OpenCode names, once it does. */
export function adoptAuthoritativeSessionDirectory(sessionId = useSessionUiStore.getState().currentSessionId): void {
  if (!sessionId || sessionId !== getUnconfirmedSession() || sessionId !== useSessionUiStore.getState().currentSessionId) return
  const directory = getAuthoritativeSessionDirectory(sessionId)
  if (directory) setSessionDirectory(sessionId, directory)
}

/** The session works there from now on. The window goes with the session on screen, or what is begun next would be in the folder that it has left. */
export function setSessionDirectory(sessionId: string, directory: string | null): void {
  if (getUnconfirmedSession() === sessionId) setUnconfirmedSession(null)
  if (useSessionUiStore.getState().currentSessionId !== sessionId) return
  const folder = normalizeCandidatePath(directory)
  placeCurrentSession(sessionId, folder)
  if (folder) followIntoDirectory(folder, { isSessionKnown: true })
}

// ---- its worktree

/** Ties the session to a worktree; null unties it. */
export function setWorktreeMetadata(sessionId: string, metadata: WorktreeMetadata | null): void {
  const { setAttachment, clearAttachment } = useWorktreeAttachmentStore.getState()
  const { worktreeMetadata: held } = useSessionUiStore.getState()
  if (!metadata && !held.has(sessionId)) return clearAttachment(sessionId)
  const worktreeMetadata = new Map(held)
  if (metadata) {
    worktreeMetadata.set(sessionId, metadata)
    setAttachment(sessionId, {
      worktreeRoot: metadata.worktreeRoot || metadata.path || null,
      cwd: folderInWorktree(metadata) || null,
      branch: metadata.branch || null,
      headState: metadata.headState ?? (metadata.branch ? 'branch' : 'detached'),
      worktreeStatus: metadata.worktreeStatus ?? 'ready',
      worktreeSource: metadata.worktreeSource ?? null,
      legacy: false,
      degraded: false,
    })
  } else {
    worktreeMetadata.delete(sessionId)
    clearAttachment(sessionId)
  }
  useSessionUiStore.setState({ worktreeMetadata })
}
