import type { ChildProcessWithoutNullStreams, SpawnOptionsWithoutStdio } from 'node:child_process'
import type { PermissionRequest } from '@opencode/client'
import type { Hono } from 'hono'
import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import type { ServerHealth, UrlToken } from '../src/contract/access'
import type { PageAnswer } from '../src/contract/agent-tools'
import type { BrowserAction, BrowserOutcome } from '../src/contract/browser-control'
import type { ConnectionCandidate } from '../src/contract/devices'
import type { LocalDiagnostics } from '../src/contract/diagnostics'
import type { CommandStatus } from '../src/contract/environment-variables'
import type { AskedState } from '../src/contract/asked-state'
import type { CreatedWorktree, RemoveWorktreeRequest, WorktreeBootstrap } from '../src/contract/git'
import type { CreateWorktreeRequest } from '../src/contract/git-worktrees'
import type { GitIdentity } from '../src/contract/git-identities'
import type { QueueChange, QueueItem, SendConfig } from '../src/contract/message-queue'
import type { SessionNoticeKind } from '../src/contract/notifications'
import type { ServerEvents } from '../src/contract/opencode'
import type { PermissionMode } from '../src/contract/permissions'
import type { PhoneRegistration, PushActivity, PushSubscriptionRecord } from '../src/contract/push'
import type { KnowledgeSummary } from '../src/contract/session-knowledge'
import type { PageNotice, SessionActivities, SessionActivity, SessionStatuses } from '../src/contract/sessions'
import type { RelayStatus } from '../src/contract/relay'
import type { ServerText } from '../src/contract/write-server-text'
import type { EnterprisePolicy } from '../src/contract/settings'
import type { AccountRef, AuxiliaryEndpoint, BindingRead, ExpectedBinding, SourceControlInstance, Transport } from '../src/contract/source-control'
import type { Checkout } from './git/checkout'

// What the rooms of the server share. Each member is made by the room that owns it (see start.ts);
// the others know only the interface here.
export type Services = {
  environment: Environment
  /** Tells this server from all others, however it is reached. */
  serverId: string
  log: Log
  journal: Journal
  authority: Authority
  /**
   * A connection from within this program on which the other end speaks HTTP to this server, as over the network. Whatever comes
   * over it has come by this way: so the relay hands on what reaches it.
   */
  connect(arrival: Arrival): Duplex
  /** One more port of this machine, 0 for any, at which everybody counts as having come by this way. */
  openPort(port: number, way: Way): Promise<{ port: number; close(): Promise<void> }>
  tunnel: PublicTunnel
  reach: Reach
  settings: SettingsFile
  variables: VariableStore
  workspace: Workspace
  sessions: SessionBook
  activity: ActivityView
  openCode: OpenCodeLink
  folders: FolderServices
  spaces: IsolatedSpaces
  stream: MessageStream
  notices: NoticeHub
  notifier: Notifier
  push: Push
  pages: WaitingPages
  browser: BrowserControl
  permissionModes: PermissionModeBook
  routing: Routing
  knowledge: Knowledge
  queues: MessageQueues
  prompts: Prompts
  terminals: Terminals
  relay: Relay
  worktrees: WorktreeKeeper
  accounts: HostAccounts
  bindings: RepositoryBindings
  sshKeys: SshKeys
  identities: GitIdentityList
  /** What a room does by itself, by the clock for instance, it has to leave off when the server closes. */
  onClose(stop: () => void): void
  /** Ends this server and starts the program anew. Missing where it is not the program itself. */
  restart?(): void
}

/** `spawn`, or what another program does in its place. */
export type StartProgram = (command: string, args: readonly string[], options: SpawnOptionsWithoutStdio) => ChildProcessWithoutNullStreams

export type Environment = {
  host: string
  /** Nobody has chosen the host, so the settings may let the network in. */
  isHostOpen?: boolean
  /** The settings let the network in, but the port could be had on this machine only. */
  hasMissedNetwork?: boolean
  port: number
  dataDirectory: string
  /** The folder of the built pages and assets; null while they come from the development server. */
  pagesDirectory: string | null
  /** The folder this server was started in: OpenCode's first working directory. */
  workingDirectory: string
  /** A running OpenCode without its credentials; null: this server starts its agent itself. */
  openCodeUrl: string | null
  openCodeCredentials: { user: string; password: string } | null
  /** The OpenCode that is started whatever the settings say, and who says so; null: the settings choose. */
  fixedProgram: { binary: string; source: 'policy' | 'environment' } | null
  /** What the administrator of this machine has laid down; null: nothing. */
  policy: EnterprisePolicy | null
  /** How the demonstration agent is started; it takes its port, data folder and secret from its environment. */
  agentCommand: { command: string; arguments: string[]; start?: StartProgram }
  /** What the containers of isolated spaces are made from. It needs Node.js, git and bash. */
  spaceImage: string
  /** How the engine for speech models is started. */
  speechCommand: { command: string; arguments: string[] }
  allowedOrigins: string[]
  /** A public registry of editor extensions in which people can look for themes; null: only the enclosed ones. */
  themeRegistryUrl: string | null
  /** A push service that may lie in the own network; null: only those on the internet. */
  pushServiceUrl: string | null
  /** Reaches the phones whose application is closed. */
  phonePushUrl: string | null
  /** What is asked in place of the providers whose limits people want to see; null: they themselves. */
  limitServiceUrl: string | null
  /** What is asked in place of GitHub, GitLab and Linear; null: they themselves. */
  hostServiceUrl: string | null
  /** What this program is registered as there, for signing in with a code. */
  githubClientId: string | null
  gitlabClientId: string | null
  /** The client id at Linear, for signing in on its page. */
  linearClientId: string | null
  /** Where the programs of tunnel providers lie that are on no path; null: nowhere else. */
  tunnelProgramsFolder: string | null
  /** Where nobody has chosen a program yet, one that is on this machine is used. */
  looksForOpenCode?: boolean
  /** This server takes the place of one that has restarted itself. */
  isRestart: boolean
  /** Where speech models come from. */
  modelHubUrl: string
  /** Where the newest release is described; null: nobody is asked. */
  updateFeedUrl: string | null
  /** The command line that installs it; null: people do that by hand. */
  updateCommand: string | null
  /** The password of the interface from the environment; null when none is set there. */
  uiPassword: string | null
  /** The service through which devices reach this server from everywhere; null: none, or this server's own. */
  relayUrl: string | null
  /** Whether this server is such a service, for itself and others. */
  isRelayService: boolean
  version: string
}

export type Log = {
  info(room: string, message: string): void
  warn(room: string, message: string, error?: unknown): void
}

/** Remembers the latest of what is logged, for reports about a fault (diagnostics/). */
export type Journal = {
  note(room: string, action: string, detail?: string): void
  read(): LocalDiagnostics
}

// ---- who calls (access/)

/** By which way requests come: from this machine or its network directly, through a tunnel on the internet, or through the relay. */
export type Way = 'machine' | 'network' | 'tunnel' | 'relay'

/** `address` tells those apart who guess passwords. `onAuthority` hears that somebody has shown theirs. */
export type Arrival = { way: Way; address: string; onAuthority?(): void }

/** "local": whoever reaches a server without a password from its own machine. The others have signed in, or are paired devices. */
export type Caller = {
  kind: 'local' | 'session' | 'client'
  /** Of the session or device; empty for "local". */
  id: string
  way: Way
  /** Fires when the right ends. Whatever is open or was given out for this caller ends with it. */
  ended: AbortSignal
}

export type Authority = {
  /** Who makes this request, or null when it shows no valid authority. `allowUrlToken`: GET streams, sockets, assets. */
  identify(request: Request, options: { allowUrlToken: boolean }): Promise<Caller | null>
  /** Whether the address carries a URL token that was given out here. */
  holdsUrlToken(request: Request): boolean
  /** A token for addresses of streams, sockets and pictures, which speaks for this caller. One with a scope opens only that. */
  mintUrlToken(caller: Caller, scope?: string): UrlToken
  /** Whether somebody's right still holds, for what is kept on disk for them. */
  isValid(holder: Holder): boolean
  /** Something of this caller is open, although it may ask for nothing. */
  noteUse(caller: Caller): void
}

/** A caller as written down beside what is kept for them. */
export type Holder = Pick<Caller, 'kind' | 'id'>

/** The way by which this server can be reached from the whole internet (tunnel/). */
export type PublicTunnel = {
  /** While it stands. */
  address(): string | null
}

/** Under which addresses other devices find this server now, the best one first. */
export type Reach = {
  /** For a room that opens another way. It is asked each time, since ways come and go. */
  add(read: () => ConnectionCandidate[]): void
  list(): ConnectionCandidate[]
}

// ---- the way through the relay (relay/)

export type Relay = {
  status(): RelayStatus
  /** Makes new keys. Whoever knows the old ones finds nobody behind the relay any more. */
  resetIdentity(): Promise<void>
  /** How devices reach this server through it now. */
  routes(): ConnectionCandidate[]
  close(): void
}

// ---- settings (settings/)

/** A function gets what is stored when its turn has come: a change that builds on that must not undo another one. */
type SettingsPatch = Record<string, unknown> | ((stored: Readonly<Record<string, unknown>>) => Record<string, unknown>)

export type SettingsFile = {
  /** The stored keys as they are, without computed ones. */
  read(): Readonly<Record<string, unknown>>
  /** Replaces the sent keys, writes the file, then tells the listeners. */
  change(patch: SettingsPatch): Promise<void>
  onChange(listener: (changedKeys: ReadonlySet<string>) => void): () => void
}

// ---- environment variables of the user (config/)

/** Many of them are secrets: their values go into the programs that this server starts, and into no answer and no log. */
export type VariableStore = {
  /** The variables of a project, by its path; null: those that every OpenCode starts with. */
  read(project: string | null): Readonly<Record<string, string>>
  /** Null takes a variable away. */
  change(project: string | null, change: Record<string, string | null>): Promise<void>
  /** What prints more variables for a project, and has printed. Null: nothing does. */
  readCommand(project: string): Readonly<VariablesCommand> | null
  changeCommand(project: string, update: (held: VariablesCommand | null) => VariablesCommand | null): Promise<void>
}

type VariablesCommand = { command: string; variables: Record<string, string>; status: CommandStatus | null }

// ---- folders the caller may see (files/)

export type Workspace = {
  /** Where chats without a project work. */
  chatsRoot: string
  /** The directory last set as OpenCode's working directory. */
  currentDirectory(): string
  setCurrentDirectory(directory: string): void
  /** Whether this absolute path, links resolved, lies in a known directory. */
  contains(path: string): Promise<boolean>
  /** Whether calls may write and delete there: the home folder counts only when it is a project. */
  mayChange(path: string): Promise<boolean>
}

// ---- what the server keeps about OpenCode's sessions (sessions/)

export type SessionBook = {
  metadata(sessionId: string): Record<string, unknown>
  patchMetadata(sessionId: string, patch: Record<string, unknown>): Promise<Record<string, unknown>>
  archivedAt(sessionId: string): number | null
  /** Called when metadata has changed. */
  onMetadata(listener: (sessionId: string, metadata: Record<string, unknown>, before: Record<string, unknown>) => void): void
  /** The sessions whose metadata passes this test. */
  listWhere(test: (metadata: Record<string, unknown>) => boolean): string[]
  /** The text of the session's goal, where it is too long for the metadata. */
  goalObjective(sessionId: string): string | null
  keepGoalObjective(sessionId: string, objective: string): Promise<void>
  /** Called for each session that comes back from the archive. */
  onRestored(listener: (sessionId: string) => void): void
  /** Adds what the server keeps (metadata, archive time) to a session record of OpenCode. */
  complete<Session extends { id: string }>(session: Session): Session
  forget(sessionId: string): Promise<void>
  /** Directories of the sessions this server has seen. */
  knownDirectories(): string[]
}

// ---- which sessions are at work (sessions/)

/** "waiting": for the user. A session works as long as any of its sub-agents does. */
export type SessionState = 'working' | 'waiting' | 'resting'

export type ActivityView = {
  /** Asks OpenCode anew. Rejects when that has trouble telling. */
  stateOf(sessionId: string): Promise<SessionState>
  /** The session that this one works for. */
  parentOf(sessionId: string): Promise<string | null>
  /** What is known by now of the session alone. */
  activityOf(sessionId: string): SessionActivity
  statuses(): Promise<SessionStatuses>
  activities(): Promise<SessionActivities>
}

// ---- OpenCode (opencode/)

export type OpenCodeEvent = {
  id: string
  created: number
  type: string
  location?: { directory: string; workspaceID?: string }
  data: Record<string, unknown>
}

export type OpenCodeState = {
  running: boolean
  ready: boolean
  /** As it was found last, also when it is too old to be used. */
  version: string | null
  /** A sentence for the user, with what to do about it. */
  lastError: string | null
  port: number | null
  /** What GET /health tells about starts and failures, in the form of its answer. */
  history?: Pick<
    ServerHealth,
    'lastManagedOpenCodeProcess' | 'lastOpenCodeHealthFailure' | 'lastOpenCodeLaunchDiagnostics' | 'lastOpenCodeRestartDiagnostics'
  >
}

/** The server's own OpenCode, and those of the isolated spaces. Folders and sessions tell whom a call is for. */
export type OpenCodeLink = {
  /** Sends a request to OpenCode with the server's own credentials. Rejects with OpenCodeDownError while it is down. */
  request(path: string, init?: RequestInit & { directory?: string }): Promise<Response>
  /** Of the OpenCode that works for this folder; without one, of the server's own. */
  state(directory?: string | null): OpenCodeState
  /** The isolated space whose OpenCode has this session; null: the server's own has it, or nobody. */
  spaceOf(sessionId: string): string | null
  /** Asks the agent that this server has started to end. It is started again at once, with the settings as they are then. */
  endAgent(): void
  /** Resolves true as soon as OpenCode answers, false when it still does not after this time. */
  waitUntilReady(milliseconds: number): Promise<boolean>
  /** Every event of OpenCode, in order. `json` is the event as OpenCode wrote it, for whoever passes it on. */
  onEvent(listener: (event: OpenCodeEvent, json?: string) => void): () => void
  /** Events may be missing: those of the server's own OpenCode (null), or those of one isolated space. */
  onGap(listener: (space: string | null) => void): () => void
}

/** What OpenCode holds ready for a folder: its configuration as it was read, its plugins and its MCP servers. */
export type FolderServices = {
  /** For a folder that nobody uses: OpenCode makes them again when somebody does. */
  release(directory: string): Promise<void>
  /**
   * Has OpenCode read a folder's files again; null: those of every folder. One where sessions are at work waits until they are
   * done, unless they may be interrupted. Answers whether all is done; `onLater` is called for each folder that had to wait.
   */
  renew(directory: string | null, options?: { mayInterrupt?: boolean; onLater?: () => void }): Promise<boolean>
  /** `isInUse`: it is only read again. */
  onDropped(listener: (directory: string, isInUse: boolean) => void): void
}

// ---- isolated spaces (spaces/)

export type IsolatedSpaces = {
  /** The user has switched them on. */
  isEnabled: boolean
  /** Whether this folder was that of a space which has gone: its chats can only be read. */
  isDeleted(directory: string): boolean
  /** The folder of the project that a space was made for. Null: there is no such space. */
  projectOf(id: string): string | null
  /** Leads to a program that listens in a space. */
  connect(id: string, port: number): Promise<Duplex>
  /** At which programs in a space listen. */
  listPorts(id: string): Promise<number[]>
  /** Stops them all. */
  close(): Promise<void>
}

// ---- streams to the windows

/** The message stream: OpenCode's events and what happens to sessions (opencode/). */
export type MessageStream = {
  publish(payload: { type: string; properties: Record<string, unknown> }, directory?: string): void
}

/** The application's own notices, which go to every window over the message stream. */
export type NoticeHub = {
  publish(type: string, properties: Record<string, unknown>): void
}

// ---- notifications (notifications/)

/** The ends of runs and the agent's forms it notices by itself. */
export type Notifier = {
  /** In the user's words and if they want to hear of such things. `message`: in place of the agent's last answer. */
  tell(kind: Exclude<SessionNoticeKind, 'subtask'>, sessionId: string, message?: ServerText): void
  /** In the caller's own words. */
  notify(notice: ServerEvents['morvalen:notification']): void
  /** Enters a reason for which a session goes on by itself: the end of its run is no news then. */
  keepQuietWhile(goesOn: (sessionId: string) => boolean): void
}

/** Notices for browsers that have no window open. */
export type Push = {
  publicKey: string
  /** Whether notices may be sent to this address. */
  allows(endpoint: string): boolean
  /** Lasts as long as the right of whoever asks for it. */
  subscribe(subscription: PushSubscriptionRecord, holder: Holder): Promise<void>
  unsubscribe(endpoint: string): Promise<void>
  /** Applications on phones, which their token names. */
  phones: {
    areReachable: boolean
    register(phone: PhoneRegistration, holder: Holder): Promise<void>
    remove(token: string): Promise<void>
  }
  /** False when there is no subscription of this device, or none that still holds. */
  noteActivity(activity: PushActivity): boolean
  send(notice: ServerEvents['morvalen:notification']): void
}

// ---- pages of the agent that wait for the user (agent-tools/)

/** Not answered: the user wrote a message instead. */
export type PageOutcome = ({ answered: true } & PageAnswer) | { answered: false }

export type WaitingPages = {
  list(): PageNotice[]
  /** Rejects when the call ends in another way. */
  wait(page: PageNotice, signal: AbortSignal): Promise<PageOutcome>
  /** False when the page waits no longer. */
  answer(sessionID: string, callID: string, answer: PageAnswer): boolean
}

// ---- pages in which the agent works (browser-control/)

type BrowserCaller = { call: { id: string; sessionID: string; directory?: string } | null; signal: AbortSignal }

type BrowserContext = { sessionId: string | null; directory: string | null }
export type BrowserProvider = (
  request: { action: BrowserAction; parameters: Record<string, unknown>; context: BrowserContext }, signal: AbortSignal,
) => Promise<BrowserOutcome> | null

export type BrowserControl = {
  /** Has one of the windows do it. Rejects with a sentence for the agent. */
  ask(action: BrowserAction, parameters: Record<string, unknown>, caller: BrowserCaller): Promise<object>
  /** True for the first window that wants to do it, and only while somebody waits. */
  claim(requestId: string): boolean
  /** Asked before the windows. Null leaves it to them. */
  provideBy(provider: BrowserProvider): void
  /** False when nobody waits for it. */
  answer(requestId: string, outcome: BrowserOutcome): boolean
}

// ---- whether permission requests wait for the user (permissions/)

export type PermissionModeBook = {
  /** The session's own choice. Sub-agents without one follow the session that they work for. `scope`: of its folder. */
  modeOf(scope: string, sessionId: string): PermissionMode | undefined
  /** Null forgets the session. */
  change(scope: string, sessionId: string, mode: PermissionMode | null): Promise<void>
}

// ---- the automatic model and the safety check (routing/)

/** `score` goes from 0 to 1; `kind` names the risk in a few words. */
export type SafetyVerdict = { isHarmless: boolean; score: number; kind: string }

export type Routing = {
  /** The session was switched to the automatic model, or to a real one. */
  setRouted(sessionId: string, isRouted: boolean): Promise<void>
  isRouted(sessionId: string): boolean
  /** Switches a routed session to the model and agent that fit this prompt. */
  routePrompt(sessionId: string, text: string): Promise<void>
  /** Rejects with a sentence for the user when there is no verdict. */
  checkSafety(request: PermissionRequest): Promise<SafetyVerdict>
}

// ---- what agents know beside a conversation (automation/)

/** What is pinned to a session itself. */
export type KnowledgePins = { notes: readonly string[]; plans: readonly string[] }

/** `rest`: a sentence that tells the agent where to find what has been cut off. Null: nowhere, so nothing is cut off. */
export type ToldText = { text: string; rest: string | null }

export type Knowledge = {
  /** What the agent of a session in this folder is to be told, by the key of its instruction entry. */
  textsFor(directory: string, pins: KnowledgePins): Promise<Record<string, ToldText>>
  summarize(directory: string, pins: KnowledgePins): Promise<KnowledgeSummary>
}

// ---- messages that wait until their session has nothing else to do (queue/)

type SessionQueue = { directory: string; items: QueueItem[] }

export type MessageQueues = {
  /** The sessions in which something waits. */
  sessionIds(): string[]
  queueOf(sessionId: string): SessionQueue
  /** One change after the other. It counts once it is on disk, and is refused when it can't be written. */
  change(sessionId: string, update: (queue: SessionQueue) => SessionQueue): Promise<QueueChange>
  /** Called for each message that has left its queue, however it did. Answers how to stop. */
  onLeft(listener: (left: LeftItem) => void): () => void
}

/** `promptId`: of the message that it has become in the transcript; null when it was taken out or dropped. */
export type LeftItem = { sessionId: string; item: QueueItem; promptId: string | null }

// ---- what the server itself has to say to the agent (prompts/)

export type TypedPrompt = {
  /** As somebody would type it: with snippets, "/" commands, skills and "@" mentions. */
  text: string
  /** An agent has written it. Nothing in it stands for anything: a command, another agent or a file would bring it more than it may have. */
  isOfAgent?: boolean
  /** Mentioned paths that the user picked: they count also outside of the session's folder. */
  pickedPaths?: string[]
  /** Left out: as the session has it. */
  model?: Pick<SendConfig, 'providerID' | 'modelID' | 'variant'>
  agent?: string
  /** What the agent reads beside it. */
  notes?: string[]
  scheduledTask?: QueueItem['scheduledTask']
  /** A prompt that comes again with the same one, after a crash for instance, does nothing. */
  requestId?: string
}

export type NewSession = {
  /** Known beforehand, for whoever wants to listen to it. Asked for twice, it is made once. */
  id?: string
  directory: string
  title?: string
  metadata?: Record<string, unknown>
  permissionMode?: PermissionMode
  /** The first prompt of the session. */
  prompt: TypedPrompt
}

/** A prompt goes through the session's queue, behind all that waits there; `queues` tells what becomes of the item. */
export type Prompts = {
  start(session: NewSession): Promise<{ sessionId: string; itemId: string }>
  /** Refused when the queue is full or the session is in the archive. */
  send(sessionId: string, prompt: TypedPrompt): Promise<{ sessionId: string; itemId: string }>
}

// ---- worktrees (git/worktrees/)

export type WorktreeKeeper = {
  create(checkout: Checkout, request: CreateWorktreeRequest): Promise<CreatedWorktree>
  /** How far it is. Null once it is removed. */
  bootstrapOf(path: string): WorktreeBootstrap | null
  /** Removes a worktree with its uncommitted changes. `state`: what the user has seen of them; missing for a worktree that nobody has worked in. */
  remove(checkout: Checkout, path: string, branches: Pick<RemoveWorktreeRequest, 'deleteLocalBranch' | 'deleteOwnBranch'>, state?: AskedState): Promise<void>
}

// ---- terminals (terminal/)

export type Terminals = {
  /** What runs in terminals in and below this folder, by name. */
  listCommandsBelow(folder: string): Promise<string[]>
  /** Ends them, with all that runs in them. */
  closeBelow(folder: string): Promise<void>
}

// ---- accounts at GitHub and GitLab, and whom a repository works as (source-control/)

export type HostAccounts = {
  /** The hosts that are known here. */
  instances(): SourceControlInstance[]
  has(account: AccountRef): boolean
  /** The host took the account's token when it was asked last. */
  isValid(account: AccountRef): boolean
  /** Null: it has been removed. */
  userNameOf(account: AccountRef): string | null
  /** The one that serves web addresses of this origin where nobody has named another. */
  inUseAt(origin: string): AccountRef | null
  /** What makes git sign in as this account, at its host and nowhere else. The token itself is not among it. */
  gitVariables(account: AccountRef): Promise<Record<string, string>>
}

/** The same for all worktrees of a repository. */
export type RepositoryBindings = {
  read(checkout: Checkout): Promise<BindingRead>
  /** Whom this remote is reached as. Rejects with a sentence for the user when that is not certain any more. */
  transportOf(checkout: Checkout, remote: string): Promise<Transport>
  /** Whom the address of a submodule or of large files is reached as. Without a choice of its own, as a remote at the same host. */
  transportOfPart(checkout: Checkout, kind: AuxiliaryEndpoint['kind'], endpoint: AuxiliaryEndpoint['endpoint']): Promise<Transport>
  /** Where nobody has chosen: the machine's own sign-in, and if it has none for these addresses, the account in use at their host. */
  transportAt(folder: string, addresses: readonly string[]): Promise<Transport>
  /** Rejects with the code "BINDING_CHANGED" when it is not what the user has seen. */
  change(checkout: Checkout, expected: ExpectedBinding, update: (held: StoredBinding) => StoredBinding): Promise<BindingRead>
  /** Whatever was reached with one ssh key is reached with the other one from then on. */
  exchangeKey(former: string, next: string): Promise<void>
  usesKey(sshCredentialId: string): boolean
}

/** Fingerprints are of the addresses as they were when somebody chose. */
export type StoredBinding = {
  revision: number
  /** The main checkout. */
  root: string
  remotes: Record<string, BoundTransport>
  /** By kind and fingerprint: "lfs 1f0c...". */
  auxiliary: Record<string, { displayUrl: string; choice: Transport }>
}

export type BoundTransport = { choice: Transport; fetch: string; push: string }

// ---- git identities and their ssh keys (git/identities/, git/ssh/)

export type GitIdentityList = {
  /** Throws when it has been deleted. */
  require(id: string): GitIdentity
}

export type SshKeys = {
  has(id: string): boolean
  /** The ssh that git is to start for these addresses: with this key and no other. */
  commandFor(id: string, addresses: readonly string[]): Promise<string>
}

// ---- rooms

export type SocketHandler = (socket: WebSocket, request: { url: URL; caller: Caller }) => void

/** Nobody has looked at who opens it, or from which page. */
export type OpenSocketHandler = (socket: WebSocket, request: { url: URL }) => void

export type Routes = {
  http: Hono
  /** A web socket path. Host, Origin and authority have been checked when the handler runs. */
  socket(path: string, handler: SocketHandler): void
}

/** A room enters its calls. Rooms are called in the order of rooms.ts; the way on to OpenCode comes last. */
export type Room = (routes: Routes, services: Services) => void
