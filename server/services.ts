import type { Duplex } from 'node:stream'
import type { Hono } from 'hono'
import type { WebSocket } from 'ws'
import type { Environment } from './environment'
import type { Log } from './log'
import type { AccessControl } from './access/authority'
import type { Arrival, Authority, Caller, Way } from './access/caller'
import type { Reach } from './access/reach'
import type { WaitingPages } from './agent-tools/waiting-pages'
import type { Knowledge, KnowledgeDesk } from './automation/knowledge'
import type { TaskStore } from './automation/schedules/task-store'
import type { BrowserControl } from './browser-control/browser-requests'
import type { VariableStore } from './config/environment-variables'
import type { Journal } from './diagnostics/journal'
import type { Workspace } from './files/workspace'
import type { GitIdentityList, IdentityBook } from './git/identities/identity-book'
import type { SshKeys, SshKeyStore } from './git/ssh/ssh-key-store'
import type { WorktreeKeeper, Worktrees } from './git/worktrees/worktrees'
import type { Notifier } from './notifications/notifier'
import type { Push } from './notifications/push'
import type { FolderServices } from './opencode/folder-services'
import type { OpenCodeLink } from './opencode/link/open-code-link'
import type { MessageStream, NoticeHub, WindowStream } from './opencode/stream/message-stream'
import type { ModeBook, PermissionModeBook } from './permissions/mode-book'
import type { Prompts } from './prompts/prompts'
import type { MessageQueues, QueueBook } from './queue/queue-book'
import type { Relay } from './relay/relay'
import type { Routing, RoutingDesk } from './routing/routing'
import type { ActivityView } from './sessions/session-activity'
import type { SessionArchive, SessionBook } from './sessions/session-book'
import type { SettingsFile } from './settings/settings-file'
import type { AccountBook, HostAccounts } from './source-control/accounts'
import type { BindingBook, RepositoryBindings } from './source-control/bindings'
import type { IsolatedSpaces, SpaceKeeper } from './spaces/space-keeper'
import type { TerminalBook, Terminals } from './terminal/terminals'
import type { PublicTunnel, Tunnel } from './tunnel/tunnel'

// What the rooms of the server share. Each member is made by the room that owns it (see start.ts), where its interface stands, too.
export type Services = {
  environment: Environment
  /** Tells this server from all others, however it is reached. */
  serverId: string
  /** Whether a call that names the server it is for means this one. */
  isNamed(serverId: string): boolean
  /** Its own, then those that it had before since it was started. */
  listServerIds(): string[]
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
  /** The scheduled tasks. */
  tasks(): Promise<TaskStore>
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

/** Members of which their own rooms know more than the others. */
export type OwnParts = {
  authority: AccessControl
  tunnel: Tunnel
  sessions: SessionArchive
  spaces: SpaceKeeper
  stream: WindowStream
  permissionModes: ModeBook
  routing: RoutingDesk
  knowledge: KnowledgeDesk
  queues: QueueBook
  terminals: TerminalBook
  worktrees: Worktrees
  accounts: AccountBook
  bindings: BindingBook
  identities: IdentityBook
  sshKeys: SshKeyStore
}

/** With these members as their own rooms know them. */
export type ServicesWith<Own extends keyof OwnParts> = Services & Pick<OwnParts, Own>

export type AllServices = Services & OwnParts

export type SocketHandler = (socket: WebSocket, request: { url: URL; caller: Caller }) => void

/** Nobody has looked at who opens it, or from which page. `source`: the same for all who come from one place; null where nobody knows it. */
export type OpenSocketHandler = (socket: WebSocket, request: { url: URL; source: string | null }) => void

export type Routes = {
  http: Hono
  /** A web socket path. Host, Origin and authority have been checked when the handler runs. */
  socket(path: string, handler: SocketHandler): void
}

/**
 * A room enters its calls. Rooms are called in the order of rooms.ts; the way on to OpenCode comes last.
 * `Room<'tunnel'>` gets the whole tunnel, not only what everybody knows of it.
 */
export type Room<Own extends keyof OwnParts = never> = (routes: Routes, services: ServicesWith<Own>) => void

export type AnyRoom = Room<keyof OwnParts>
