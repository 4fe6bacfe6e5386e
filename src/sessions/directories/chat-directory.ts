/*
 * Decides which single folder belongs to a chat, taking the session's own folder first, then that
 * of an open draft, then the window's. The decision is a pure function over collected sources. A
 * hook collects them from the stores for the session of the surrounding component, and a plain
 * getter takes a snapshot for the window's current session. Both have to pass the same sources, or
 * views and other code would disagree about the same chat.
 */
import { getChatDirectoryRoot } from './chat-directories'
import { useChatScope, useChatsRoot } from '../chat-scope'
import { useDirectoryStore } from './directory-store'
import { useGlobalSessions } from '../lists/global-sessions'
import { getAuthoritativeSessionDirectory } from './session-directory'
import { type NewSessionDraft, useSessionUiStore } from '../session-ui-store'
import { folderInWorktree, type WorktreeMetadata } from '../worktrees/worktree-records'
import { useWorktreeAttachmentStore, type WorktreeAttachment, worktreeAttachmentDirectory } from '../worktrees/worktree-attachment-store'

/**
 * Null, undefined and empty strings all mean "not known" here, since the choice falls through on
 * each of them.
 */
export type ChatDirectorySources = {
  currentSessionId?: string | null
  /** The folder in the session's record. */
  currentSessionDirectory?: string | null
  worktreeAttachment?: WorktreeAttachment
  worktreePath?: string
  newSessionDraft?: Pick<NewSessionDraft, 'open' | 'target' | 'directoryOverride' | 'bootstrapPendingDirectory' | 'preparedChatDirectory'>
  /** The window's folder. */
  fallbackDirectory?: string
  /**
   * Null until the server has told its roots.
   */
  chatsRoot?: string | null
}

/** The folder that files, git and terminals beside a chat are about. */
export function resolveChatDirectory(sources: ChatDirectorySources): string | undefined {
  const { currentSessionId, currentSessionDirectory, worktreeAttachment, worktreePath, newSessionDraft: draft } = sources
  // Somebody else may have moved the session out of the worktree that this window has tied it to.
  const ofSession = currentSessionId ? currentSessionDirectory || worktreeAttachmentDirectory(worktreeAttachment) || worktreePath : null
  // A session id alone is not enough: if none of its sources has a folder, the draft and then the
  // window's folder are tried.
  if (ofSession) return ofSession
  if (draft?.open) {
    // A worktree being made for the draft wins over the folder chosen before: "/new" over
    // "/chosen".
    const chosen = draft.bootstrapPendingDirectory || draft.directoryOverride
    if (chosen) return chosen
    // Returns even when nothing is known, so a draft for a chat never ends up in the window's
    // folder. Drafts with another target go on to it.
    if (draft.target === 'chat') return draft.preparedChatDirectory || sources.chatsRoot || undefined
  }
  return sources.fallbackDirectory || undefined
}

/**
 * Passes undefined through for a session without worktree metadata.
 */
const folderOfTie = (metadata: WorktreeMetadata | undefined) => metadata && folderInWorktree(metadata)

/** The folder of the chat that the component is part of. */
export function useChatDirectory(): string | undefined {
  // The session comes from the scope around the component, which need not be the window's current
  // one.
  const { sessionId } = useChatScope()
  const currentSessionDirectory = useGlobalSessions(() => (sessionId ? getAuthoritativeSessionDirectory(sessionId) : null))
  const worktreeAttachment = useWorktreeAttachmentStore((state) => (sessionId ? state.attachments.get(sessionId) : undefined))
  // The path is worked out inside the selector, so the component depends on the resulting path and
  // not on the whole metadata map.
  const worktreePath = useSessionUiStore((state) => (sessionId ? folderOfTie(state.worktreeMetadata.get(sessionId)) : undefined))
  // Read even when there is a session, because one without a known folder falls back on the draft.
  const newSessionDraft = useSessionUiStore((state) => state.newSessionDraft)
  const fallbackDirectory = useDirectoryStore((state) => state.currentDirectory)
  const chatsRoot = useChatsRoot()
  return resolveChatDirectory({
    currentSessionId: sessionId,
    currentSessionDirectory,
    worktreeAttachment,
    worktreePath,
    newSessionDraft,
    fallbackDirectory,
    chatsRoot,
  })
}

/** The folder of the window's chat, for code outside of views. */
export function getChatDirectory(): string | undefined {
  // Reads the stores once without subscribing; callers have to ask again after a change.
  const { currentSessionId, worktreeMetadata, newSessionDraft } = useSessionUiStore.getState()
  return resolveChatDirectory({
    currentSessionId,
    currentSessionDirectory: currentSessionId && getAuthoritativeSessionDirectory(currentSessionId),
    worktreeAttachment: currentSessionId ? useWorktreeAttachmentStore.getState().getAttachment(currentSessionId) : undefined,
    worktreePath: currentSessionId ? folderOfTie(worktreeMetadata.get(currentSessionId)) : undefined,
    newSessionDraft,
    fallbackDirectory: useDirectoryStore.getState().currentDirectory,
    chatsRoot: getChatDirectoryRoot(),
  })
}
