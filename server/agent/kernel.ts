import type {
  AgentInfo,
  FormAnswer,
  FormField,
  FormInfo,
  FormMetadata,
  LocationGetOutput,
  LocationRef,
  ModelRef,
  PermissionRequest,
  PromptAgentAttachment,
  PromptFileAttachment,
  PromptSkillAttachment,
  SessionInfo,
  SessionMessageInfo,
  SessionStepEnded,
  SessionStructuredError,
  SessionUsageRecorded,
  ShellInfo,
  SkillInfo,
  TokenUsageInfo,
  V2Event,
} from '@opencode/client'
import type { Hono } from 'hono'

// The seam between the two halves of the agent. The kernel keeps sessions, their logs and who may do what;
// runs/, tools/ and catalog/ decide what a run does and what there is to choose from.

// ---- events

type AnyEvent = V2Event | SessionUsageRecorded
export type EventType = Exclude<AnyEvent['type'], 'server.connected'>
export type EventData<Type extends EventType> = Extract<AnyEvent, { type: Type }>['data']

/** Events of one session. Which of them are written to its log and which only travel live, the kernel knows. */
export type SessionEventType = Extract<EventType, `session.${string}`>
export type SessionEventData<Type extends SessionEventType> = Omit<EventData<Type>, 'sessionID'>

// ---- routes

export type AgentRoutes = Hono
/**
 * Enters the calls of one or more groups of the published API. Bodies are read with http/input.ts, failures thrown as in
 * http/errors.ts.
 */
export type RouteGroup = (routes: AgentRoutes, kernel: Kernel) => void

/** A folder and the project it belongs to, as answers carry it in `location`. */
export type AgentLocation = LocationGetOutput

// ---- the kernel

export type Kernel = {
  /** Everything the agent keeps lies below this folder; each room has files or a folder of its own in it. */
  dataDirectory: string
  catalog: Catalog
  sessions: Sessions
  /** Publishes an event that belongs to no session's log: catalog changes, shells, version control. */
  publish<Type extends EventType>(type: Type, data: EventData<Type>, location?: LocationRef): void
  /** The location a request is about: its query, else its header, else the folder the agent was started in. */
  locationOf(request: Request): Promise<AgentLocation>
  locate(directory: string): Promise<AgentLocation>
  /** Drops what is cached of a folder, such as which repository it belongs to. */
  evict(directory: string): void
  /** Called when a folder's cached state is dropped. Nothing that is at work may be harmed by it. */
  onEvict(listener: (directory: string) => void): void
  /** Shows a form that belongs to no session and waits for its answer; null when it was dismissed. */
  askGlobalForm(form: FormRequest, signal?: AbortSignal): Promise<FormAnswer | null>
}

export type Sessions = {
  /** The session's record as it is now. */
  get(sessionID: string): Promise<SessionInfo | null>
  messages(sessionID: string): Promise<SessionMessageInfo[]>
  create(input: NewSession): Promise<SessionInfo>
  /** Hands a session a prompt, as a user would, and wakes it. Answers the message's id. */
  prompt(sessionID: string, input: { text: string; metadata?: Metadata; delivery?: 'steer' | 'queue' }): Promise<string>
  /** Adds a message the user did not write; `resume` (on unless false) wakes the session to read it. */
  synthetic(sessionID: string, input: { text: string; description?: string; metadata?: Metadata; resume?: boolean }): Promise<string>
  /** Resolves with the record when the session is idle. */
  wait(sessionID: string, signal?: AbortSignal): Promise<SessionInfo>
  interrupt(sessionID: string): Promise<void>
  /** Appends an event outside of a run. */
  emit<Type extends SessionEventType>(sessionID: string, type: Type, data: SessionEventData<Type>): Promise<string>
  /** The variables that the session's own shell commands get besides the agent's. */
  environment(sessionID: string): Record<string, string>
}

export type Metadata = NonNullable<PermissionRequest['metadata']>

export type NewSession = {
  directory: string
  parentID?: string
  title?: string
  agent?: string
  model?: ModelRef
}

// ---- runs

/** What a run works on. `source` tells who wrote it. */
export type RunInput = {
  messageID: string
  source: 'user' | 'synthetic'
  text: string
  files: PromptFileAttachment[]
  agents: PromptAgentAttachment[]
  skills: PromptSkillAttachment[]
  metadata: Metadata
  /** Set when the user called a slash command; `text` is the expanded template then. */
  command?: { name: string; arguments: string }
}

/** One turn of one session: from a delivered input to the end of the answer. */
export type Run = {
  readonly kernel: Kernel
  readonly sessionID: string
  readonly input: RunInput
  /** Aborted when the user interrupts or the agent ends. What the run leaves open then is closed by the kernel. */
  readonly signal: AbortSignal
  /** These four fields are read anew each time: switches and moves take effect at the next step. */
  readonly session: SessionInfo
  readonly directory: string
  readonly agent: AgentInfo
  readonly model: ModelRef

  messages(): SessionMessageInfo[]
  /** Appends an event (or sends a live one), projects and publishes it. Answers its id. */
  emit<Type extends SessionEventType>(type: Type, data: SessionEventData<Type>): string
  /** Begins an assistant message; takes a snapshot of the folder, so that the step can be reverted. */
  startStep(): Promise<Step>
  /**
   * To be called between two steps: carries out waiting moves and compactions and delivers what the user sent to steer.
   * Answers those messages, oldest first; an empty list when there is nothing new.
   */
  takeSteering(): Promise<RunInput[]>
  /** Summarises the conversation so far, as the agent does by itself when the context is full. */
  compact(): Promise<void>
  /** Asks the agent's rules, the saved approvals and then, if need be, the user. Rejects with the signal's reason. */
  askPermission(request: PermissionAsk): Promise<PermissionOutcome>
  /** Null: the user dismissed the form. */
  askForm(form: FormRequest): Promise<FormAnswer | null>
  /**
   * Creates a subagent's session below this one and starts it. `done` resolves when it is idle. Interrupting this run does
   * not stop the child: whoever still waits for it calls its `interrupt`.
   */
  startChild(input: { title: string; agent: string; prompt: string; model?: ModelRef }): Promise<Child>
  /** Called when the user sends the blocking work of this session to the background. Answers how to stop listening. */
  onBackground(listener: () => void): () => void
}

/** Rejecting it makes the execution fail with this error: throw a RunFailure to choose its type and status. */
export type RunPlayer = (run: Run) => Promise<void>

export class RunFailure extends Error {
  constructor(readonly error: SessionStructuredError) {
    super(error.message)
    this.name = 'RunFailure'
  }
}

export type Step = {
  /** The assistant message's id: `assistantMessageID` of this step's events. */
  readonly messageID: string
  end(result: { finish: SessionStepEnded['data']['finish']; cost: number; tokens: TokenUsageInfo }): Promise<void>
  fail(error: SessionStructuredError, usage?: { cost: number; tokens: TokenUsageInfo }): Promise<void>
}

export type PermissionAsk = {
  action: string
  resources: string[]
  /** What "always" approves for this project; missing: it approves nothing beyond this request. */
  save?: string[]
  metadata?: Metadata
  message?: string
  /** The tool call that asks. */
  source?: { messageID: string; callID: string }
}

export type PermissionOutcome =
  | { allowed: true; reply: 'rule' | 'once' | 'always' }
  | { allowed: false; reply: 'rule' | 'reject'; message?: string }

export type FormRequest = {
  title: string
  fields: [FormRequestField, ...FormRequestField[]]
  metadata?: FormMetadata
}
export type FormRequestField = FormField & { hidden?: boolean }
export type PendingForm = Omit<FormInfo, 'fields'> & { fields: FormRequest['fields'] }

export type Child = {
  sessionID: string
  /** `text` is the last thing the subagent wrote. */
  done: Promise<{ outcome: 'succeeded' | 'failed' | 'interrupted'; text: string; error?: SessionStructuredError }>
  interrupt(): Promise<void>
}

// ---- what the kernel asks of the other half

/** Made once by `createCatalog` of catalog/catalog.ts. */
export type Catalog = {
  enterRoutes(routes: AgentRoutes): void
  agents(directory: string): Promise<AgentInfo[]>
  defaultAgent(directory: string): Promise<string>
  defaultModel(directory: string): Promise<ModelRef>
  /** Why a provider would answer no request now. Null: it would. */
  providerComplaint(providerID: string): Promise<string | null>
  /** The prompt a slash command stands for. Null: there is no such command. Rejects when its template cannot be evaluated. */
  expandCommand(directory: string, name: string, args: string): Promise<ExpandedCommand | null>
  skill(directory: string, id: string): Promise<SkillInfo | null>
  /** Starts a shell command for the user; it shows among the running shells like any other. */
  startShell(input: NewShell): Promise<StartedShell>
  close(): Promise<void>
}
export type CreateCatalog = (kernel: Kernel) => Catalog

export type ExpandedCommand = { text: string; agent?: string; model?: ModelRef }

type NewShell = { command: string; directory: string; environment: Record<string, string>; metadata: Metadata }

type StartedShell = {
  info: ShellInfo
  ended: Promise<{ info: ShellInfo; output: ShellOutput }>
}
export type ShellOutput = EventData<'session.shell.ended'>['output']
