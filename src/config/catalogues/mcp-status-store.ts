import type { McpServer } from '@opencode/client'
import { create } from 'zustand'
import { normalizeCandidatePath } from '../../lib/paths'
import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { followEvent, followStream } from '../../sync/events/event-followers'
import { keepIfSame, withoutKeys } from '../../sync/same-content'
import { resolveRefreshDirectory } from '../default-directory'
import { explainFailure } from '../../sessions/describe-failure'

/** OpenCode may report states that this client does not know. */
export type McpServerStatus = Pick<McpServer, 'integrationID'> & {
  name: string
  status: McpServer['status'] | { status: string; error?: string }
}
/** Why the last attempt to connect failed. */
export type McpConnectDiagnostic = { status: 'failed'; error: string }
export type McpTestResult = { status: McpServerStatus | undefined; error?: string; warning?: string }

type ByName<Value> = Readonly<Record<string, Value>>
/** Left out: the folder that the window shows. */
type Directory = string | null
type RefreshOptions = {
  directory?: Directory
  /** Without a sign that something is loading. */
  silent?: boolean
}

type Fields = {
  // All by folder: see `mcpStatusKey`.
  byDirectory: ByName<ByName<McpServerStatus>>
  diagnosticsByDirectory: ByName<ByName<McpConnectDiagnostic>>
  loadingKeys: ByName<boolean>
  lastErrorKeys: ByName<string | null>
  refreshedAtKeys: ByName<number>
}

/** How the MCP servers of each folder do. What configuration says of them is in `McpConfigStore`. */
export type McpStatusState = Fields & {
  getStatusForDirectory(directory?: Directory): ByName<McpServerStatus>
  getErrorForDirectory(directory?: Directory): string | null
  /** Never fails: the error is in the state. */
  refresh(options?: RefreshOptions): Promise<void>
  /** Refreshes unless that was done in the last `maxAgeMs`. */
  ensureFresh(options: RefreshOptions & { maxAgeMs: number }): Promise<void>
  /** For a change that concerns only who has looked at the folder, or has tried to. */
  refreshIfHeld(directory: Directory): Promise<void>
  connect(name: string, directory?: Directory): Promise<void>
  disconnect(name: string, directory?: Directory): Promise<void>
  /** Connects to see whether it works, and leaves the server as it was. */
  testConnection(name: string, directory?: Directory): Promise<McpTestResult>
}

const nothingKnown: Fields = {
  byDirectory: {},
  diagnosticsByDirectory: {},
  loadingKeys: {},
  lastErrorKeys: {},
  refreshedAtKeys: {},
}
/** Always the same one, so that views don't draw anew. */
const none = {}
const freshChecks = new Map<string, Promise<void>>()

const keyWithoutFolder = '__global__'

export function mcpStatusKey(directory: Directory | undefined): string {
  return normalizeCandidatePath(directory) ?? keyWithoutFolder
}

function placeOf(given: Directory | undefined): { directory: string | null; key: string } {
  const directory = normalizeCandidatePath(given ?? resolveRefreshDirectory())
  return { directory, key: mcpStatusKey(directory) }
}

export const useMcpStatusStore = create<McpStatusState>()((set, get) => ({
  ...nothingKnown,
  getStatusForDirectory: (directory) => get().byDirectory[placeOf(directory).key] ?? none,
  getErrorForDirectory: (directory) => get().lastErrorKeys[placeOf(directory).key] ?? null,

  async refresh({ directory: given, silent = false } = {}) {
    const runtime = captureRuntime()
    const { directory, key } = placeOf(given)
    const number = (newestRefresh.get(key) ?? 0) + 1
    newestRefresh.set(key, number)
    if (!silent) showProgress(key, true)
    const reading = await opencodeClient.listMcpServers(directory).then(
      (servers) => ({ servers }),
      (error: unknown) => ({ error: explainFailure(error) }),
    )
    // A server that was connected meanwhile must not look as it did before.
    if (!runtime.isCurrent() || newestRefresh.get(key) !== number) return
    if ('servers' in reading) takeServers(key, reading.servers)
    showProgress(key, false, 'error' in reading ? reading.error : null)
  },

  async ensureFresh({ maxAgeMs, ...options }) {
    const { key } = placeOf(options.directory)
    if (Date.now() - (get().refreshedAtKeys[key] ?? -Infinity) < maxAgeMs) return
    const shared = freshChecks.get(key)
    if (shared) return shared
    const check = get()
      .refresh(options)
      .finally(() => {
        if (freshChecks.get(key) === check) freshChecks.delete(key)
      })
    freshChecks.set(key, check)
    return check
  },

  async refreshIfHeld(directory) {
    if (directory?.trim() && mcpStatusKey(directory) in get().lastErrorKeys) await get().refresh({ directory, silent: true })
  },

  async connect(name, directory) {
    const runtime = captureRuntime()
    const place = placeOf(directory)
    try {
      await opencodeClient.connectMcpServer(name, place.directory)
    } catch (error) {
      if (runtime.isCurrent()) noteFailure(place.key, name, explainFailure(error))
      throw error
    }
    if (runtime.isCurrent()) await get().refresh({ directory: place.directory, silent: true })
  },

  async disconnect(name, directory) {
    const runtime = captureRuntime()
    const place = placeOf(directory)
    await opencodeClient.disconnectMcpServer(name, place.directory)
    if (runtime.isCurrent()) await get().refresh({ directory: place.directory, silent: true })
  },

  async testConnection(name, given) {
    const runtime = captureRuntime()
    const { directory, key } = placeOf(given)
    const statusNow = () => get().byDirectory[key]?.[name]
    const before = statusNow()
    let error: string | undefined
    try {
      await opencodeClient.connectMcpServer(name, directory)
    } catch (failure) {
      error = explainFailure(failure)
      if (runtime.isCurrent()) noteFailure(key, name, error)
    }
    if (!runtime.isCurrent()) return { status: undefined, error }
    await get().refresh({ directory, silent: true })
    const status = statusNow() ?? before
    if (before?.status.status === 'connected' || status?.status.status !== 'connected') return { status, error }
    const warning = await opencodeClient.disconnectMcpServer(name, directory).then(
      () => undefined,
      (failure: unknown) => {
        const reason = explainFailure(failure)
        return `Connection test succeeded, but cleanup disconnect failed: ${reason}`
      },
    )
    if (runtime.isCurrent()) await get().refresh({ directory, silent: true })
    return { status, error, warning }
  },
}))

const newestRefresh = new Map<string, number>()

function showProgress(key: string, isLoading: boolean, error: string | null = null): void {
  useMcpStatusStore.setState(({ loadingKeys, lastErrorKeys }) => ({
    loadingKeys: { ...loadingKeys, [key]: isLoading },
    lastErrorKeys: { ...lastErrorKeys, [key]: error },
  }))
}

function takeServers(key: string, servers: readonly McpServer[]): void {
  const statuses = Object.fromEntries(servers.map((server) => [server.name, server]))
  useMcpStatusStore.setState(({ byDirectory, diagnosticsByDirectory, refreshedAtKeys }) => ({
    byDirectory: { ...byDirectory, [key]: keepIfSame(byDirectory[key], statuses) },
    // From here on the status itself says how the server does.
    diagnosticsByDirectory: {
      ...diagnosticsByDirectory,
      [key]: withoutKeys(diagnosticsByDirectory[key] ?? none, Object.keys(statuses)),
    },
    refreshedAtKeys: { ...refreshedAtKeys, [key]: Date.now() },
  }))
}

function noteFailure(key: string, name: string, error: string): void {
  useMcpStatusStore.setState(({ diagnosticsByDirectory }) => ({
    diagnosticsByDirectory: { ...diagnosticsByDirectory, [key]: { ...diagnosticsByDirectory[key], [name]: { status: 'failed', error } } },
  }))
}

registerRuntimeReset('caches', () => {
  freshChecks.clear()
  useMcpStatusStore.setState(nothingKnown)
})
// Without a folder it concerns them all: then what the window shows counts.
followEvent('mcp.status.changed', (_change, directory) => {
  void useMcpStatusStore.getState().refreshIfHeld(directory || resolveRefreshDirectory())
})

// What could not be read while OpenCode was away, and what may have changed unheard.
followStream((change) => {
  if (change.type !== 'connected') return
  const { lastErrorKeys, refresh } = useMcpStatusStore.getState()
  for (const [key, error] of Object.entries(lastErrorKeys))
    if (change.eventsMissed || error !== null) void refresh({ directory: key === keyWithoutFolder ? null : key, silent: true })
})
