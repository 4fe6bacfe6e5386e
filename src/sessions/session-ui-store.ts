import { create } from 'zustand'
import type { MorvalenMetadata } from '../contract/sessions'
import type { SettingsRecord } from '../contract/settings'
import type { OwnWorktree } from './worktrees/own-worktree'
import { readPersistedWorktrees, writePersistedWorktrees } from './worktrees/persisted-worktrees'
import type { WorktreeMetadata, WorktreeRecord, WorktreesByProject } from './worktrees/worktree-records'

/** What a new session may do unasked. */
export type PermissionMode = NonNullable<SettingsRecord['permissionDefaultMode']>

/** A session that is still to be made: by its first message. */
export type NewSessionDraft = {
  /** Another one each time the draft is opened, unless its first message still waits; 0 before the first time. */
  draftId: number
  /** The one before it, of which a session is being made: what was written since it was sent belongs to this one. */
  formerDraftId?: number
  /** The draft is shown instead of a session. */
  open: boolean
  /** No window shows it, nor its session unasked. */
  isUnseen?: true
  /** Nobody asked for it: it stands where nothing else was left to show. */
  isUnasked?: boolean
  /** The id that its session gets. Whoever asks twice, after a reload for instance, gets the same session. */
  sessionId?: string
  /** "chat": the session gets a fresh folder of its own. */
  target: 'chat' | 'project'
  /** The folder of a chat, made ahead of time. */
  preparedChatDirectory: string | null
  /** `chatsProjectId` when chats were picked. */
  selectedProjectId: string | null
  /** Where the session will work. */
  directoryOverride: string | null
  /** A worktree that is being made for the draft; the first message waits for it. */
  pendingWorktreeRequestId: string | null
  /** What is written was for a worktree that could not be made, or is gone. Nobody has agreed to the folder in its place yet. */
  hasLostWorktree?: boolean
  /** Made only when the first message goes out. */
  ownWorktree?: OwnWorktree
  /** A worktree whose setup still runs; it counts before `directoryOverride`. */
  bootstrapPendingDirectory: string | null
  /** The folder was chosen on purpose: the project's root never takes its place. */
  preserveDirectoryOverride: boolean
  parentID: string | null
  title?: string
  /** The sidebar folder that the session goes into. */
  targetFolderId?: string
  projectContextPins?: { notes: string[]; plans: string[] }
  /** What else the session says of itself from its beginning. */
  metadata?: MorvalenMetadata
  permissionMode?: PermissionMode
}

export const emptyDraft: NewSessionDraft = {
  draftId: 0,
  open: false,
  target: 'chat',
  preparedChatDirectory: null,
  selectedProjectId: null,
  directoryOverride: null,
  pendingWorktreeRequestId: null,
  bootstrapPendingDirectory: null,
  preserveDirectoryOverride: false,
  parentID: null,
}

/** The user stopped the session's run. */
export type SessionAbortFlag = { timestamp: number; acknowledged: boolean }

export type SessionUiState = {
  /** The session in the chat; null while a draft or nothing is shown. */
  currentSessionId: string | null
  currentSessionDirectory: string | null
  /** The session on screen was just made of the draft. */
  materializedDraftSessionId: string | null
  newSessionDraft: NewSessionDraft
  /** The user pressed once to stop this session's run and must press again before the time is over. */
  abortPromptSessionId: string | null
  abortPromptExpiresAt: number | null
  /** What the chat reports as failed. */
  error: string | null
  /** By session. */
  worktreeMetadata: ReadonlyMap<string, WorktreeMetadata>
  availableWorktrees: readonly WorktreeRecord[]
  availableWorktreesByProject: WorktreesByProject
  worktreeDiscoveryByProject: ReadonlyMap<string, 'loading' | 'ready' | 'error'>
  sessionAbortFlags: ReadonlyMap<string, SessionAbortFlag>
  isLoading: boolean
  /** The folder whose sessions were read last. */
  lastLoadedDirectory: string | null
}

type SessionUiActions = {
  /** Keeps the joined list in step. */
  setAvailableWorktrees(worktrees: WorktreesByProject): void
  /** Stopping a run takes two presses. Answers when the prompt ends; null when there is no session to stop. */
  armAbortPrompt(duration?: number, sessionId?: string | null): number | null
  clearAbortPrompt(): void
  acknowledgeSessionAbort(sessionId: string): void
  clearError(): void
}

const abortPromptTime = 5_000

/**
 * Which chat this window shows. Sessions are opened by current-session.ts and drafts by session-draft.ts: only they
 * change those fields.
 */
export const useSessionUiStore = create<SessionUiState & SessionUiActions>()((set, get) => ({
  currentSessionId: null,
  currentSessionDirectory: null,
  materializedDraftSessionId: null,
  newSessionDraft: emptyDraft,
  abortPromptSessionId: null,
  abortPromptExpiresAt: null,
  error: null,
  worktreeMetadata: new Map(),
  ...worktreesOf(readPersistedWorktrees()),
  worktreeDiscoveryByProject: new Map(),
  sessionAbortFlags: new Map(),
  isLoading: false,
  lastLoadedDirectory: null,

  setAvailableWorktrees: (worktrees) => set(worktreesOf(worktrees)),

  armAbortPrompt: (duration = abortPromptTime, sessionId = get().currentSessionId) => {
    if (!sessionId) return null
    const abortPromptExpiresAt = Date.now() + duration
    set({ abortPromptSessionId: sessionId, abortPromptExpiresAt })
    return abortPromptExpiresAt
  },

  clearAbortPrompt: () => set({ abortPromptSessionId: null, abortPromptExpiresAt: null }),

  acknowledgeSessionAbort: (sessionId) => {
    const { sessionAbortFlags } = get()
    const flag = sessionAbortFlags.get(sessionId)
    if (flag) set({ sessionAbortFlags: new Map(sessionAbortFlags).set(sessionId, { ...flag, acknowledged: true }) })
  },

  clearError: () => set({ error: null }),
}))

function worktreesOf(availableWorktreesByProject: WorktreesByProject) {
  return { availableWorktreesByProject, availableWorktrees: [...availableWorktreesByProject.values()].flat() }
}

useSessionUiStore.subscribe(({ availableWorktreesByProject }, previous) => {
  if (availableWorktreesByProject !== previous.availableWorktreesByProject) writePersistedWorktrees(availableWorktreesByProject)
})
