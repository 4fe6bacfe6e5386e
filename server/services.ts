import type { ChildProcessWithoutNullStreams, SpawnOptionsWithoutStdio } from 'node:child_process'
import type { Duplex } from 'node:stream'
import type { Hono } from 'hono'
import type { WebSocket } from 'ws'
import type { EnterprisePolicy } from '../src/contract/settings'
import type { AccessControl } from './access/authority'
import type { Arrival, Authority, Caller, Way } from './access/caller'
import type { Reach } from './access/reach'
import type { WaitingPages } from './agent-tools/waiting-pages'
import type { Knowledge, KnowledgeDesk } from './automation/knowledge'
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
