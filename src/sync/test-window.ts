import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { OpenCode, type OpenCodeClient } from '@opencode/client'
import { expect, vi } from 'vitest'
import { WebSocket as NodeWebSocket } from 'ws'
import { startAgent } from '../../server/agent/start-agent'
import { readEnvironment } from '../../server/environment'
import { type RunningServer, startServer } from '../../server/start'
import { getApiBaseUrl, setRuntimeEndpoint } from '../runtime/endpoint'
import { opencodeClient } from '../runtime/opencode/client'
import type { MessageRecord, PartRecord } from '../runtime/opencode/records'
import { installRuntimeSwitchReset, registerRuntimeReset } from '../runtime/switch-reset'
import { subscribeSessionMessageChanges } from './directories/child-store'
import { neighbour } from './neighbours'
import { WindowSync } from './window-sync'

// For tests only: a whole server with the demonstration agent, and windows that follow it.

const silent = { info: () => {}, warn: () => {} }

export type TestServer = {
  project: string
  /** Speaks with the agent behind the server's back, as another device does. */
  agent: OpenCodeClient
  address(): string
  /** The server's process ends and starts again; the agent goes on. */
  restart(whileStopped?: () => Promise<void>): Promise<void>
  close(): Promise<void>
}

export async function openTestServer(): Promise<TestServer> {
  const root = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-sync-')))
  const project = join(root, 'project')
  await mkdir(project)
  await writeFile(join(project, 'README.md'), '# Test\n')
  // The configuration of whoever runs the tests stays out of them.
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(root, 'config'))
  const agent = await startAgent({ port: 0, dataDirectory: join(root, 'agent'), secret: null, workingDirectory: project })
  const start = (port = '0') => {
    return startServer(readEnvironment({ PORT: port, MORVALEN_DATA_DIR: join(root, 'server'), OPENCODE_URL: agent.url }), silent)
  }
  let server: RunningServer = await start()
  await server.services.openCode.waitUntilReady(30_000)
  return {
    project,
    agent: OpenCode.make({ baseUrl: agent.url, headers: { 'x-opencode-directory': encodeURIComponent(project) } }),
    address: () => server.address,
    async restart(whileStopped = async () => {}) {
      const { port } = new URL(server.address)
      await server.close()
      await whileStopped()
      server = await start(port)
      await server.services.openCode.waitUntilReady(30_000)
    },
    async close() {
      await server.close()
      await agent.close()
      await rm(root, { recursive: true, force: true, maxRetries: 3 })
    },
  }
}

// ---- the network between them

const sockets = new Set<NodeWebSocket>()
let isOffline = false

class TestSocket extends NodeWebSocket {
  constructor(url: string) {
    super(isOffline ? 'ws://127.0.0.1:9' : url)
    sockets.add(this)
    // Without a listener a refused connection would end the process.
    this.on('error', () => {})
    this.on('close', () => sockets.delete(this))
  }
}

export function installTestNetwork(): void {
  // Broken connections are what is tested.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  installRuntimeSwitchReset()
  registerRuntimeReset('client', () => opencodeClient.reconnectToRuntimeBaseUrl())
  // Nobody asks for OpenCode's health here.
  neighbour('openCodeConnection')?.markConnected()
  const send = globalThis.fetch
  vi.stubGlobal('WebSocket', TestSocket)
  vi.stubGlobal('fetch', (input: string | URL | Request, init?: RequestInit) => {
    return isOffline ? Promise.reject(new TypeError('fetch failed')) : send(input, init)
  })
}

/** Cuts the connection and holds it cut. */
export function goOffline(): void {
  isOffline = true
  for (const socket of sockets) socket.terminate()
}

export function goOnline(): void {
  isOffline = false
}

/** What the server passes on when OpenCode has come up. */
export function announceOpenCode(): void {
  tellWindows({ id: 'evt', type: 'server.connected', data: {} })
}

export function tellWindows(payload: object, directory?: string): void {
  const frame = { type: 'event', directory, payload }
  for (const socket of sockets) socket.emit('message', Buffer.from(JSON.stringify(frame)), false)
}

// ---- windows

export type TestWindow = {
  sync: WindowSync
  /** What the page's root does after a switch of the server. */
  follow(directory: string): void
  close(): void
}

/** Moves the page to a server, as its root does. */
export function useServer(apiBaseUrl: string): void {
  if (apiBaseUrl !== getApiBaseUrl()) setRuntimeEndpoint({ apiBaseUrl })
}

/** The page's own window, or beside it another one that only looks. */
export function openWindow(directory: string, { isOwn = true } = {}): TestWindow {
  const sync = new WindowSync()
  const unmount = isOwn ? sync.mount() : () => sync.registry.disposeAll()
  let stops: (() => void)[] = []
  const stop = () => {
    for (const step of stops) step()
  }
  const follow = (shown: string) => {
    stop()
    opencodeClient.setDirectory(shown)
    stops = [sync.showDirectory(shown), sync.connect({ sdk: opencodeClient.getSdkClient(), transport: 'ws' })]
  }
  follow(directory)
  return {
    sync,
    follow,
    close() {
      stop()
      unmount()
    },
  }
}

/** What a person could see of the folder and of these sessions, without what only tells how it came about. */
export function describeWindow({ sync }: TestWindow, directory: string, sessionIDs: readonly string[]) {
  const state = sync.registry.getState(directory)
  if (!state) return null
  const atWork = Object.entries(state.session_status).filter(([, { type }]) => type !== 'idle')
  const nonEmpty = (requests: Record<string, unknown[]>) =>
    Object.fromEntries(Object.entries(requests).filter(([, list]) => list.length > 0))
  return {
    sessions: state.session,
    atWork: Object.fromEntries(atWork),
    permissions: nonEmpty(state.permission),
    forms: nonEmpty(state.form),
    vcs: state.vcs,
    histories: sessionIDs.map((id) =>
      (state.message[id] ?? []).map((message: MessageRecord) => ({
        message,
        parts: (state.part[message.id] ?? []).map(withoutTextTimes),
      })),
    ),
  }
}

/** Texts have no times of their own in the history: there they get those of their message. */
function withoutTextTimes(part: PartRecord): object {
  return part.type === 'text' ? { ...part, time: undefined } : part
}

/** Shows the session, as a view does. */
export async function openSession({ sync }: TestWindow, directory: string, sessionID: string): Promise<void> {
  subscribeSessionMessageChanges(sync.registry.ensureChild(directory, { bootstrap: false }), sessionID, () => {})
  const isRead = () => [sync.registry.getBootstrapState(directory), sync.registry.getInitializationState(directory)]
  await expect.poll(isRead, { timeout: 30_000 }).toEqual(['complete', 'complete'])
  await sync.loader.ensure({ directory, sessionID })
}
