import type {
  AgentInfo,
  FormField,
  FormInfo,
  ModelRef,
  PermissionRequest,
  Project,
  SessionMessageAssistant,
  SessionMessageAssistantRetry,
  SessionMessageShell,
  SessionRevert,
  SessionStructuredError,
  ShellInfo,
  TokenUsageInfo,
} from '@opencode/client'

// The records in which the application keeps OpenCode's data. Times are milliseconds since 1970. A record has no key
// without a value, so that records with the same content compare equal, and is replaced, never changed.

export type SessionRecord = {
  id: string
  /** Set for a child session, such as a subagent's. */
  parentID?: string
  title: string
  /** The folder the session works in. */
  directory: string
  projectID: string
  project?: { id: string; worktree: string }
  subpath?: string
  agent?: string
  model?: ModelRef
  cost: number
  tokens: TokenUsageInfo
  /** Messages from `messageID` on are hidden until the revert is cleared or committed. */
  revert?: SessionRevert
  /** How the last run ended. */
  outcome?: 'succeeded' | 'failed' | 'interrupted'
  /** What the server keeps with the session; see `MorvalenMetadata` for the application's part. */
  metadata?: Record<string, unknown>
  time: { created: number; updated: number; idle?: number; viewed?: number; archived?: number }
}

export type SessionStatus =
  | { type: 'idle' }
  /** `sendingSince`: only a message of this window is on its way so far, since that time. OpenCode never says so. */
  | { type: 'busy'; sendingSince?: number }
  /** `next` is the time of the next attempt. */
  | { type: 'retry'; attempt: number; message: string; next: number }

// ---- messages

type MessageBase = {
  id: string
  sessionID: string
  time: { created: number; completed?: number }
  metadata?: Record<string, unknown>
}

/** What the user wrote lies in the message's parts. */
export type UserMessage = MessageBase & { role: 'user' }

export type AssistantMessage = MessageBase & {
  role: 'assistant'
  agent: string
  providerID: string
  modelID: string
  variant?: string
  /** "stop" marks a normal end. */
  finish?: SessionMessageAssistant['finish']
  error?: SessionStructuredError
  cost?: number
  tokens?: TokenUsageInfo
  snapshot?: SessionMessageAssistant['snapshot']
  retry?: SessionMessageAssistantRetry
  /** The application ended the message itself because its session had gone idle without doing so. */
  closedLocally?: true
}

export type SyntheticMessage = MessageBase & { role: 'synthetic'; text: string; description?: string }
export type SystemMessage = MessageBase & { role: 'system'; text: string; description?: string }
export type SkillMessage = MessageBase & { role: 'skill'; skill: string; name: string; text: string }

export type ShellMessage = MessageBase & {
  role: 'shell'
  shellID: string
  command: string
  status: SessionMessageShell['status']
  exit?: number
  signal?: string
  output?: SessionMessageShell['output']
}

export type CompactionMessage = MessageBase & {
  role: 'compaction'
  status: 'running' | 'completed' | 'failed'
  reason: 'auto' | 'manual'
  summary: string
  error?: SessionStructuredError
  cost?: number
  tokens?: TokenUsageInfo
}

export type AgentSwitchedMessage = MessageBase & { role: 'agent-switched'; agent: string; previous?: string }
export type ModelSwitchedMessage = MessageBase & { role: 'model-switched'; model: ModelRef; previous?: ModelRef }
/** `directory` and `previous` are folders. */
export type LocationSwitchedMessage = MessageBase & { role: 'location-switched'; directory: string; previous?: string }

export type MessageRecord =
  | UserMessage
  | AssistantMessage
  | SyntheticMessage
  | SystemMessage
  | SkillMessage
  | ShellMessage
  | CompactionMessage
  | AgentSwitchedMessage
  | ModelSwitchedMessage
  | LocationSwitchedMessage

// ---- parts of messages

type PartBase = { id: string; sessionID: string; messageID: string }

/** `start` is missing when the part was first heard of at its end. */
type PartTime = { start?: number; end?: number }

/** `metadata`: the part stands for something that was attached to a prompt. */
export type TextPart = PartBase & { type: 'text'; text: string; time: PartTime; metadata?: Record<string, unknown> }
export type ReasoningPart = PartBase & { type: 'reasoning'; text: string; time: PartTime }
/**
 * `url` is a data: or file: address. `origin`: where OpenCode read the content, when it wasn't sent along. `extensionId`: of the extension
 * that has attached this link.
 */
export type FilePart = PartBase & { type: 'file'; mime: string; filename?: string; url: string; origin?: string; extensionId?: string }
/** An agent that the user mentioned; `source` is the place in the text. */
export type AgentPart = PartBase & { type: 'agent'; name: string; source?: { start: number; end: number; value: string } }

export type ToolPart = PartBase & {
  type: 'tool'
  callID: string
  /** The name as OpenCode reports it: see `normalizeToolName`. */
  tool: string
  /** OpenCode's own flag on the call. */
  executed?: boolean
  state: ToolState
}

export type ToolInput = Record<string, unknown>
export type ToolMetadata = Record<string, unknown>

/** "refused": the user, or a rule of theirs, did not allow the call. "stopped": it ended with the work that it belonged to. */
export type ToolHalt = 'refused' | 'stopped'

export type ToolState =
  /** The input is still being written; `raw` is its text so far. */
  | { status: 'pending'; input: Record<string, never>; raw: string }
  | { status: 'running'; input: ToolInput; metadata?: ToolMetadata; time: { start: number } }
  | {
      status: 'completed'
      input: ToolInput
      output: string
      metadata?: ToolMetadata
      time: { start: number; end: number }
      attachments?: FilePart[]
    }
  | {
      status: 'error'
      input: ToolInput
      error: string
      /** Nothing went wrong. */
      halt?: ToolHalt
      output?: string
      metadata?: ToolMetadata
      time: { start: number; end: number }
    }

export type PartRecord = TextPart | ReasoningPart | FilePart | AgentPart | ToolPart

export type MessageWithParts = { info: MessageRecord; parts: PartRecord[] }

// ---- requests to the user

export type { PermissionRequest }
export type FormRequest = Omit<FormInfo, 'fields'> & { fields: (FormField & { hidden?: boolean })[] }

// ---- the rest

export type ProjectRecord = Omit<Project, 'canonical'> & { worktree: string }

export type VcsRecord = { branch?: string }

/** A shell that works in the background of a session. */
export type RunningShell = ShellInfo & { sessionID: string; startedAt: number }

export type AgentRecord = Omit<AgentInfo, 'id' | 'name'> & {
  /** What configuration, sessions and mentions call the agent. */
  name: string
  // Where the agent is defined, as the settings pages learn it from the server.
  scope?: 'project' | 'user'
  group?: string
  path?: string | null
  /** OpenCode has it from a place where the server doesn't look. */
  isFromElsewhere?: boolean
  /** Comes with OpenCode. */
  native?: boolean
}
