import type { DamagedFile } from './damaged-files'
import type { ServerQueueSession } from './message-queue'
import type { KnowledgeRemoval } from './project-context'

// The application's own notices. They travel on the message stream, as all that the server tells a window: a new kind
// needs its line here and its reader in the application, and no connection of its own.

/** Which model an automatically routed prompt went to; no category: the fallback. */
export type RoutingDecision = {
  sessionId: string
  categoryId: string | null
  model: { providerID: string; modelID: string }
  variant: string | null
  /** Only for this prompt; null: the session keeps its own. */
  agent: string | null
  ownAgent: string | null
}

/** The properties of each event, by its type. */
export type AppEvents = {
  'morvalen:message-queue.updated': { session: ServerQueueSession; revision: number; spaceId?: string }
  /** The queue of this space may have changed unseen. */
  'morvalen:space-queue-stream': { spaceId: string }
  /** The server or the agent, and no window, made a session. */
  'morvalen:session-created': {
    sessionId: string
    directory: string
    createdAt: number
    promptDispatched: boolean
    dispatchedAsCommand: boolean
    projectId?: string
  }
  'morvalen:scheduled-task-ran': {
    projectId: string
    taskId: string
    ranAt: number
    status: 'running' | 'success' | 'error'
    sessionId?: string
  }
  /** A window made, edited, switched or deleted one, or a run that was due could not begin. */
  'morvalen:scheduled-tasks-changed': { projectId: string }
  /** A window, or the server itself, changed these settings. The values don't travel along. */
  'morvalen:settings-changed': { keys: string[] }
  /** What a project prepares: its actions, the commands for new worktrees, its starters. */
  'morvalen:project-setup-changed': Record<string, never>
  /** The folders of the sidebar, in which sessions are kept. */
  'morvalen:session-folders-changed': Record<string, never>
  /** A file of the server's own could not be read. Most are first opened when somebody needs them. */
  'morvalen:file-damaged': DamagedFile
  /** The repositories and worktrees concerned. */
  'morvalen:worktree-changed': { directories: string[]; at: number }
  /** A window has changed something in this folder by git. `by` is what it calls itself there, as it knows that already. */
  'morvalen:repository-changed': { directory: string; by: string }
  /** In this folder one was started, has ended or was closed. */
  'morvalen:terminals-changed': { cwd: string; closedId?: string }
  /** An issue or a pull request was changed at its host from here. */
  'morvalen:source-control.activity': { instance: string; owner: string; repo: string; number: number }
  'morvalen:project-context-changed': { projectId: string }
  'morvalen:knowledge-removed': KnowledgeRemoval
  'morvalen:agent-memory-changed': { scope: 'global' | 'project'; projectId?: string }
  /** `sessionId`: whose agent asks, where that is known. */
  'morvalen:plan-open-request': { projectId: string; planId: string; title: string; directory?: string; sessionId?: string }
  'morvalen:file-open-request': { path: string; directory?: string; sessionId?: string }
  'morvalen:routing.updated': { available: boolean; autoReady: boolean }
  'morvalen:routing.decision': RoutingDecision
  /** The session's agent is its own again. */
  'morvalen:routing.agent-settled': { sessionId: string }
  /** `score` goes from 0 to 1, `kind` is shown as it is. */
  'morvalen:routing.permission-held': { permissionId: string; score: number; kind: string }
  'morvalen:routing.safety-skipped': { error: string }
  'morvalen:browser-control-request': {
    requestId: string
    action: string
    parameters: Record<string, unknown>
    context: { sessionId: string | null; directory: string | null }
    /** Which the session has opened last, in whatever window. */
    lastTabId: string | null
    /** Of the session, since the user has told it something. */
    isFirst: boolean
    /** One of the open windows can work in pages. The others only show them. */
    hasDriver: boolean
  }
  /** Nobody waits for it any more: whoever works on it stops. */
  'morvalen:browser-control-ended': { requestId: string }
  'morvalen:browser-provider-reset': { provider: string }
  /** An extension was installed, removed, switched or given rights. */
  'morvalen:extensions-changed': Record<string, never>
}
