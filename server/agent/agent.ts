/*
 * Puts the agent together from its stores, desks, scheduler, catalog and routes, and serves it on
 * the loopback address. Stored state is read first, then sessions cut off by a crash are closed,
 * then the parts are joined, and the port opens last, so that no request meets a half-built agent.
 * Several parts need one another, which is why some are reached through functions or a getter that
 * are read later. Closing goes the other way: no new connections, then the runs, then the catalog
 * and the book.
 */
import { type ServerType, serve } from '@hono/node-server'
import { mkdir } from 'node:fs/promises'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Core } from './core'
import { EventHub } from './events/event-hub'
import { FormDesk } from './forms/form-desk'
import { formRoutes } from './groups/form'
import { permissionRoutes } from './groups/permission'
import { serviceRoutes } from './groups/service'
import { sessionDetailRoutes } from './groups/session-details'
import { sessionRecordRoutes } from './groups/session-records'
import { sessionWorkRoutes } from './groups/session-work'
import { createRoutes } from './http/create-routes'
import type { CreateCatalog, Kernel, RunPlayer } from './kernel'
import { PermissionDesk } from './permissions/permission-desk'
import { Locations } from './projects/locations'
import { ProjectList } from './projects/project-list'
import { closeAfterCrash, closeOpenWork } from './sessions/close-open-work'
import { compactSession } from './sessions/compaction'
import { playTurn } from './sessions/run'
import { Scheduler } from './sessions/scheduler'
import { SessionBook } from './sessions/session-book'
import { SessionService } from './sessions/session-service'
import { SnapshotStore } from './snapshots/snapshot-store'

export type AgentOptions = {
  /** 0: any free one. */
  port: number
  dataDirectory: string
  /** Password of the user "opencode"; null: whoever reaches it from this machine may use it. */
  secret: string | null
  workingDirectory?: string
}

export type RunningAgent = { url: string; port: number; close(): Promise<void> }

/** The release of OpenCode whose calls and events these are. */
const agentVersion = '2.3.0'

const groups = [serviceRoutes, sessionRecordRoutes, sessionWorkRoutes, sessionDetailRoutes, permissionRoutes, formRoutes]

type Parts = { play: RunPlayer; createCatalog: CreateCatalog }

/** Puts the agent together: the kernel's rooms here, what it plays and offers from the caller. */
export async function openAgent(options: AgentOptions, { play, createCatalog }: Parts): Promise<RunningAgent> {
  const { dataDirectory, workingDirectory = process.cwd() } = options
  // The mode keeps other users of the machine out, but counts only for a directory made now; an
  // existing one keeps its own.
  await mkdir(dataDirectory, { recursive: true, mode: 0o700 })
  const hub = new EventHub()
  const snapshots = new SnapshotStore(dataDirectory)
  const forms = new FormDesk(hub)
  // These three don't wait for one another. If one fails to open, the whole start fails before a
  // port is taken.
  const [projects, permissions, { book, interrupted }] = await Promise.all([
    ProjectList.open(join(dataDirectory, 'projects.json')),
    PermissionDesk.open(join(dataDirectory, 'permissions.json'), hub),
    SessionBook.open(join(dataDirectory, 'sessions'), hub),
  ])
  // This comes before the scheduler exists, so no new turn can begin in a session whose last one
  // is still open.
  await Promise.all(interrupted.map((session) => closeAfterCrash(session, snapshots)))

  const locations = new Locations(projects, workingDirectory)
  const scheduler: Scheduler = new Scheduler({
    // runServices is assigned further down. That works because this function runs only when a turn
    // is played, and no turn may start before then.
    turn: (session, input, execution) => playTurn(play, runServices, session, input, execution),
    compact: compactSession,
    closeOpen: (session, error) => closeOpenWork(session, error, snapshots),
  })
  // The service needs the kernel and the kernel holds the service, so it gets a function to call
  // later instead of the value.
  const sessions: SessionService = new SessionService(book, scheduler, locations, snapshots, agentVersion, () => kernel)
  const kernel: Kernel = {
    dataDirectory,
    sessions,
    // The catalog is made from this kernel, so it can't be a plain field yet. createCatalog must
    // not read it while it runs: the constant has no value until it returns, and reading it would
    // throw.
    get catalog() {
      return catalog
    },
    publish: (type, data, location) => hub.send(type, data, location),
    locationOf: (request) => locations.ofRequest(request),
    locate: (directory) => locations.locate(directory),
    evict: (directory) => locations.evict(directory),
    onEvict: (listener) => locations.onEvict(listener),
    askGlobalForm: (form, signal) => forms.ask('global', undefined, form, signal),
  }
  const catalog = createCatalog(kernel)
  const runServices = { kernel, permissions, forms, snapshots, scheduler }

  // With port 0 the system chooses, so the address is known only after listening. If it gives
  // 49152, the url ends in :49152. The core therefore asks through a function.
  let url = ''
  const core: Core = {
    kernel,
    hub,
    book,
    sessions,
    scheduler,
    snapshots,
    permissions,
    forms,
    locations,
    projects,
    version: agentVersion,
    url: () => url,
  }
  const routes = createRoutes(options.secret)
  for (const enter of groups) enter(routes, core)
  catalog.enterRoutes(routes)

  const { server, port } = await listen(routes.fetch, options.port)
  url = `http://127.0.0.1:${port}`
  return {
    url,
    port,
    async close() {
      // close refuses new connections at once but calls back only when the open ones have ended.
      // It is started first and awaited last.
      const stopped = new Promise((resolve) => server.close(resolve))
      // A connection that stays open, like a stream of events, would hold up the callback. Not
      // every server type has this method, hence the check.
      if ('closeAllConnections' in server) server.closeAllConnections()
      await Promise.all(
        scheduler.active().map(async (id) => {
          // The book must still be open here, since an active id is turned into its session
          // through it. An id without a session is passed over.
          const session = await book.load(id)
          if (session) await scheduler.interrupt(session, { reason: 'shutdown' })
        }),
      )
      await catalog.close()
      await book.close()
      await stopped
    },
  }
}

function listen(fetch: Parameters<typeof serve>[0]['fetch'], port: number): Promise<{ server: ServerType; port: number }> {
  return new Promise((resolve, reject) => {
    const server = serve({ fetch, port, hostname: '127.0.0.1' }, (info: AddressInfo) => resolve({ server, port: info.port }))
    // A port that is in use is reported here, not thrown by serve. Once the promise is resolved, a
    // rejection changes nothing.
    server.once('error', reject)
  })
}
