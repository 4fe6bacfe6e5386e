import type {
  FormAnswer,
  ModelRef,
  SessionMessageAssistantRetry,
  SessionMessageShell,
  SessionRevert,
  SessionStructuredError,
  TokenUsageInfo,
} from '@opencode/client'
import type { ServerEvents } from '../../contract/opencode'
import type {
  AssistantMessage,
  FilePart,
  FormRequest,
  MessageRecord,
  PartRecord,
  PermissionRequest,
  RunningShell,
  SessionRecord,
  SessionStatus,
  ToolHalt,
  ToolInput,
  ToolMetadata,
} from './records'

/** The fields of a session that changed; null takes one away. */
export type SessionPatch = Partial<
  Pick<SessionRecord, 'title' | 'directory' | 'projectID' | 'agent' | 'cost' | 'tokens' | 'outcome' | 'metadata'>
> & {
  model?: ModelRef
  subpath?: string | null
  revert?: SessionRevert | null
  time?: Partial<Omit<SessionRecord['time'], 'archived'>> & { archived?: number | null }
}

/** What became known of a message after it had begun. */
export type MessagePatch = {
  time?: { created?: number; completed?: number }
  finish?: AssistantMessage['finish']
  cost?: number
  tokens?: TokenUsageInfo
  error?: SessionStructuredError
  snapshot?: AssistantMessage['snapshot']
  retry?: SessionMessageAssistantRetry | null
  shell?: Pick<SessionMessageShell, 'status' | 'output'> & { exit?: number; signal?: string }
}

/** The next step in the life of a tool call. */
export type ToolTransition =
  | { kind: 'input'; raw: string }
  | { kind: 'called'; input: ToolInput; executed: boolean; start: number }
  | { kind: 'progress'; metadata: ToolMetadata }
  | { kind: 'success'; executed: boolean; output: string; metadata?: ToolMetadata; attachments?: FilePart[]; end: number }
  | { kind: 'failed'; executed: boolean; error: string; halt?: ToolHalt; output?: string; metadata?: ToolMetadata; end: number }

export type CatalogKind =
  | 'agent'
  | 'command'
  | 'skill'
  | 'config'
  | 'websearch'
  | 'plugin'
  | 'provider'
  | 'model'
  | 'credential'
  | 'project'

/** `messageID` of the patch that ends a user's shell command: the event names the shell, not its message. */
export function shellMessageReference(shellID: string): `shell:${string}` {
  return `shell:${shellID}`
}

type EventProperties = {
  'server.connected': object
  'location.shutdown': object

  'session.created': { info: SessionRecord }
  'session.patched': { sessionID: string; patch: SessionPatch }
  'session.forked': { sessionID: string; parentID: string }
  'session.deleted': { sessionID: string }
  /** A revert, or its end (null), has put files back until then, by OpenCode's clock. */
  'session.revert.written': { sessionID: string; at: number; revert: SessionRevert | null }
  /** Everything from message `to` on is gone. */
  'session.revert.committed': { sessionID: string; to: string }
  'session.status': { sessionID: string; status: SessionStatus }
  'session.idle': {
    sessionID: string
    outcome?: 'interrupted'
    /** OpenCode ends, and closes the run when it is back. */ isShutdown?: true
  }
  'session.error': { sessionID: string; error?: SessionStructuredError }

  'message.updated': { info: MessageRecord }
  'message.patched': { sessionID: string; messageID: string; patch: MessagePatch }
  /** Goes to the session's last compaction message. */
  'message.compaction.delta': { sessionID: string; delta: string }
  'message.removed': { sessionID: string; messageID: string }
  /** `startedAt`: of a tool call that begins. */
  'message.part.updated': { sessionID: string; part: PartRecord; startedAt?: number }
  'message.parts.replaced': { sessionID: string; messageID: string; parts: PartRecord[] }
  /** "text" of texts and thoughts, "raw" of a tool call whose input is being written. */
  'message.part.delta': { sessionID: string; messageID: string; partID: string; field: 'text' | 'raw'; delta: string }
  'message.tool.transition': { sessionID: string; messageID: string; partID: string; transition: ToolTransition }

  'permission.asked': PermissionRequest
  'permission.replied': { sessionID: string; requestID: string }
  'form.created': { form: FormRequest }
  /** `answer`: unless it was dismissed. */
  'form.settled': { sessionID: string; formID: string; answer?: FormAnswer }

  'shell.started': { shell: RunningShell }
  'shell.ended': { shellID: string; end: { status?: SessionMessageShell['status']; exit?: number }; endedAt: number }

  'vcs.branch.updated': { branch?: string }
  'mcp.status.changed': { server: string }
  'catalog.updated': { kind: CatalogKind }
  'installation.update-available': { version: string }

  // What the server itself reports.
  'morvalen.opencode-away': ServerEvents['morvalen:opencode-away']
  'morvalen.notification': ServerEvents['morvalen:notification']
  'morvalen.permission-auto-accept': ServerEvents['morvalen:permission-auto-accept.updated']
  'morvalen.permission-left-for-user': ServerEvents['morvalen:permission-auto-accept.left-for-user']
  'morvalen.page-waiting': ServerEvents['morvalen:page-waiting']
  'morvalen.page-settled': ServerEvents['morvalen:page-settled']
}

type EventOf<Type extends keyof EventProperties> = { type: Type; properties: EventProperties[Type] }

/** What happened at the server, in the application's own terms. */
export type OpenCodeEvent = { [Type in keyof EventProperties]: EventOf<Type> }[keyof EventProperties]
