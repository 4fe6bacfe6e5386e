import { access, constants, mkdir } from 'node:fs/promises'
import { isIP } from 'node:net'
import type { ServerEvents } from '../src/contract/opencode'
import { relayServicePath } from '../src/contract/relay'
import { openAuthority } from './access/authority'
import { openPort } from './access/lan-access'
import { isOfThisMachine } from './access/network-addresses'
import { createReach } from './access/reach'
import { openServerIdentity } from './access/server-identity'
import { createWaitingPages } from './agent-tools/waiting-pages'
import { KnowledgeDesk } from './automation/knowledge'
import { TaskStore } from './automation/schedules/task-store'
import { createBrowserControl } from './browser-control/browser-requests'
import { openVariables } from './config/environment-variables'
import { Journal } from './diagnostics/journal'
import { createWorkspace } from './files/workspace'
import { IdentityBook } from './git/identities/identity-book'
import { SshKeyStore } from './git/ssh/ssh-key-store'
import { Worktrees } from './git/worktrees/worktrees'
import { createApp } from './http/app'
import type { Listener } from './http/listener'
import { createOriginRules } from './http/origin-rules'
import { createSocketTable } from './http/socket-table'
import { terminalLog, type Log } from './log'
import { createNotifier } from './notifications/notifier'
import { openPush } from './notifications/push'
import { createFolderServices } from './opencode/folder-services'
import { findMovedProgram } from './opencode/install/install-opencode'
import { JoinedLink } from './opencode/link/joined-link'
import { createOpenCodeLink } from './opencode/link/link'
import { createMessageStream, type NoticeHub } from './opencode/stream/message-stream'
import { ModeBook } from './permissions/mode-book'
import { createPrompts } from './prompts/prompts'
import { QueueBook } from './queue/queue-book'
import { openRelay } from './relay/relay'
import { createRelayService } from './relay/relay-service'
import { rooms } from './rooms'
import { openRouting } from './routing/routing'
import type { Environment } from './environment'
import type { AllServices } from './services'
import { SessionActivityView } from './sessions/session-activity'
import { openSessionBook } from './sessions/session-book'
import { openSettingsFile } from './settings/settings-file'
import { AccountBook } from './source-control/accounts'
import { BindingBook } from './source-control/bindings'
import { SpaceKeeper } from './spaces/space-keeper'
import { StartFailure } from './start-failure'
import { claimFolder } from './storage/claim-folder'
import { openWhenAsked, removeDrafts } from './storage/json-file'
import { openTraces } from './storage/traces'
import { TerminalBook } from './terminal/terminals'
import { Tunnel } from './tunnel/tunnel'

export type RunningServer = {
  /** Where a browser on this machine finds it. */
  address: string
  services: AllServices
  /** Ends everything that was started. */
  close(): Promise<void>
}

/** Starts the whole server. Rejects with a StartFailure when the person at the terminal can do something about it. */
export async function startServer(wanted: Environment, output: Log = terminalLog): Promise<RunningServer> {
  const log = new Journal(output)
  // The port comes first: a second server with the same one must not touch the first one's data.
  const { environment, listener } = await openPort(wanted)
  const address = `http://${nameForBrowsers(environment.host)}:${listener.port}`
  try {
    const { services, close } = await openServices({ ...environment, port: listener.port }, address, listener, log)
    const rules = createOriginRules({ ...environment, boundName: environment.host, tunnel: services.tunnel })
    const sockets = createSocketTable(rules, services.authority, log)
    if (environment.isRelayService) sockets.addOpen(relayServicePath, createRelayService())
    listener.serve(createApp(services, rules, rooms, sockets.add), sockets)
    return {
      address,
      services,
      async close() {
        await Promise.all([sockets.close(), listener.close()])
        await close()
      },
    }
  } catch (error) {
    await listener.close()
    const isDiskFull = /^(ENOSPC|EDQUOT)$/.test((error as NodeJS.ErrnoException).code ?? '')
    if (!isDiskFull) throw error
    throw new StartFailure(`The disk of the data folder ${environment.dataDirectory} is full. Make room on it, then start again.`)
  }
}

type OpenServices = { services: AllServices; close(): Promise<void> }

async function openServices(environment: Environment, address: string, listener: Listener, log: Journal): Promise<OpenServices> {
  const { dataDirectory } = environment
  await prepareDataDirectory(dataDirectory)
  const folder = await claimFolder(dataDirectory, address, async () => (await openServerIdentity(dataDirectory)).serverId)
  try {
    await removeDrafts(dataDirectory)
    await openTraces(dataDirectory, log)
    return await openClaimed(environment, folder, listener, log)
  } catch (error) {
    await folder.release()
    throw error
  }
}

async function openClaimed(
  environment: Environment,
  folder: { release(): Promise<void> },
  listener: Listener,
  log: Journal,
): Promise<OpenServices> {
  const { dataDirectory } = environment
  const settings = await openSettingsFile(dataDirectory, log)
  await findMovedProgram(dataDirectory, settings)
  const identity = await openServerIdentity(dataDirectory)
  const authority = await openAuthority({ environment, settings, serverId: identity.serverId, log })
  if (!isOfThisMachine(environment.host) && authority.password.hash() === null) {
    throw new StartFailure(
      'HOST lets other machines in, so this server needs a password. Set one with MORVALEN_UI_PASSWORD, or unset HOST.',
    )
  }
  const reach = createReach(environment)
  const tunnel = await Tunnel.open({ environment, settings, access: authority, reach, log, openPort: listener.openPort })

  const variables = await openVariables(dataDirectory)
  const push = await openPush({ ...environment, identity, log, authority })
  const ownOpenCode = createOpenCodeLink({ environment, log, variables, settings })
  const openCode = new JoinedLink(ownOpenCode, log)
  const stream = createMessageStream(openCode)
  stream.onPublish(({ type, properties }) => {
    if (type === 'morvalen:notification') push.send(properties as ServerEvents['morvalen:notification'])
  })
  ownOpenCode.onOutage(() => stream.publish({ type: 'morvalen:opencode-away', properties: {} }))
  ownOpenCode.onInterruption((session) => {
    stream.publish({ type: 'morvalen:notification', properties: { kind: 'opencode-restart-interrupted', ...session } }, session.directory)
  })
  const notices: NoticeHub = { publish: (type, properties) => stream.publish({ type, properties }) }
  let spaces: SpaceKeeper | undefined
  const terminals = new TerminalBook({ notices, findSpaces: () => spaces })
  const endings: (() => void)[] = []
  const close = async () => {
    for (const stop of endings) stop()
    stream.close()
    authority.close()
    await Promise.all([ownOpenCode.close(), terminals.closeAll(), tunnel.close(), spaces?.close()])
    await folder.release()
  }
  try {
    const sessions = await openSessionBook(dataDirectory, stream, log)
    const accounts = await AccountBook.open(environment)
    const credentials = {
      accounts,
      bindings: await BindingBook.open(dataDirectory, accounts),
      sshKeys: await SshKeyStore.open(dataDirectory),
    }
    const notifier = createNotifier({ openCode, stream, settings, sessions, log })
    const pages = createWaitingPages(openCode, stream, notifier)
    const routing = await openRouting({ environment, openCode, settings, notices, log })
    const queues = await QueueBook.open(dataDirectory, notices)
    const permissionModes = await ModeBook.open(dataDirectory, stream)
    const workspace = createWorkspace({ environment, settings, sessions })
    // Before there is a project all questions are about this folder, and OpenCode answers none about one that is missing.
    await mkdir(workspace.chatsRoot, { recursive: true })
    spaces = await SpaceKeeper.open({ environment, identity, settings, sessions, stream, queues, terminals, openCode, log })
    const worktrees = await Worktrees.open({ environment, notices, openCode, settings, variables, log, terminals, ...credentials })
    const services: AllServices = {
      environment,
      get serverId() {
        return identity.serverId
      },
      isNamed: identity.isNamed,
      listServerIds: identity.listIds,
      log,
      journal: log,
      authority,
      connect: listener.connect,
      openPort: listener.openPort,
      reach,
      tunnel,
      settings,
      variables,
      workspace,
      knowledge: new KnowledgeDesk({ environment, settings, workspace, notices, spaces, worktrees }),
      sessions,
      openCode,
      folders: createFolderServices({ openCode, stream, log }),
      stream,
      notices,
      notifier,
      push,
      pages,
      browser: createBrowserControl({ openCode, stream, notices }),
      activity: new SessionActivityView(openCode, pages, log),
      permissionModes,
      routing,
      queues,
      tasks: openWhenAsked(() => TaskStore.open(dataDirectory)),
      spaces,
      prompts: createPrompts({ openCode, sessions, queues, routing, permissionModes, notices, log }),
      terminals,
      worktrees,
      ...credentials,
      identities: await IdentityBook.open(dataDirectory),
      onClose: (stop) => void endings.push(stop),
      relay: await openRelay({ environment, identity, connect: listener.connect, log }),
    }
    return {
      services,
      close() {
        services.relay.close()
        return close()
      },
    }
  } catch (error) {
    await close()
    throw error
  }
}

async function prepareDataDirectory(path: string): Promise<void> {
  try {
    await mkdir(path, { recursive: true, mode: 0o700 })
    await access(path, constants.W_OK)
  } catch {
    throw new StartFailure(`The data folder ${path} cannot be written. Choose another one with MORVALEN_DATA_DIR.`)
  }
}

function nameForBrowsers(host: string): string {
  if (['127.0.0.1', '::1', '0.0.0.0', '::'].includes(host)) return 'localhost'
  return isIP(host) === 6 ? `[${host}]` : host
}
