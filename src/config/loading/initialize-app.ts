import { spaceIdOfDirectory } from '../../contract/space-folders'
import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime, type RuntimeGuard } from '../../runtime/runtime-guard'
import { recordStartupTrace } from '../../runtime/startup-trace'
import { logDebug } from '../../sessions/debug-log'
import { ensureChatDirectoriesLoaded, getChatDirectoryRoot } from '../../sessions/directories/chat-directories'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { isConfigDirectory } from '../choices/project-defaults'
import { loadSessionDefaults } from '../choices/session-defaults'
import { useConfigStore, type InitFailure } from '../config-store'
import { directoryKeyOf } from '../directory-key'
import { loadProviders } from '../models/load-providers'
import { checkConnection, markConnected, markDisconnected } from '../opencode/connection-check'
import { makeDirectoryActive } from './activate-directory'
import { hydrateFromCatalogCache } from './catalogue-freshness'
import './config-listeners'
import { getLastAgentsError, loadAgents } from './load-agents'

const agentRecheckDelay = 8_000

let running: { runtimeKey: string; run: Promise<void> } | null = null

/** Starts the window against its server. Never fails: `lastInitFailure` tells why it stopped; then it can be called again. */
export function initializeApp(): Promise<void> {
  const runtime = captureRuntime()
  // A start that the window has left behind must not hold up the new server's.
  if (running?.runtimeKey === runtime.runtimeKey) {
    recordStartupTrace('initializeApp:deduped')
    return running.run
  }
  const run = initialize(runtime)
    .catch((error: unknown) => runtime.isCurrent() && reportUnexpected(error))
    .then(() => {
      if (running?.run === run) running = null
    })
  running = { runtimeKey: runtime.runtimeKey, run }
  return run
}

async function initialize(runtime: RuntimeGuard): Promise<void> {
  const start = performance.now()
  recordStartupTrace('initializeApp:start')
  logDebug('[ConfigStore] Starting app initialization...')
  void loadSessionDefaults()
  const areChatsKnown = ensureChatDirectoriesLoaded().catch(() => {})
  const isHealthy = await checkConnection()
  if (!runtime.isCurrent()) return
  logDebug('[ConfigStore] Connection check result:', isHealthy)
  if (!isHealthy) {
    logDebug('[ConfigStore] Server not connected')
    const isServerThere = useConfigStore.getState().lastDisconnectReason === 'health_check_unhealthy'
    markDisconnected()
    return reportFailure({ step: isServerThere ? 'openCodeUnavailable' : 'serverUnreachable', message: null })
  }

  logDebug('[ConfigStore] Initializing app...')
  recordStartupTrace('initApp:skipped', { reason: 'checkConnection already verified health' })
  await areChatsKnown
  if (!runtime.isCurrent()) return
  const directoryKey = chooseConfigDirectory()
  if (!directoryKey) {
    recordStartupTrace('initializeApp:noProjectConfigDirectory')
    return finish()
  }
  makeDirectoryActive(directoryKey)
  hydrateFromCatalogCache(directoryKey)

  logDebug('[ConfigStore] Loading providers and agents...')
  const options = { directory: directoryKey, source: 'initializeApp' }
  const [, areAgentsLoaded] = await Promise.all([loadProviders(options), loadAgents(options)])
  if (!runtime.isCurrent()) return
  if (!areAgentsLoaded && !(await isProjectAtFault(directoryKey))) {
    if (!runtime.isCurrent()) return
    return reportFailure({ step: 'loadAgents', message: getLastAgentsError(directoryKey) })
  }
  if (!runtime.isCurrent()) return

  finish()
  // Plugins may bring agents of their own a moment after OpenCode has answered.
  setTimeout(() => {
    if (runtime.isCurrent()) void loadAgents({ directory: directoryKey, source: 'startupAgentRecheck' })
  }, agentRecheckDelay)
  const { providers, agents } = useConfigStore.getState()
  const durationMs = Math.round(performance.now() - start)
  recordStartupTrace('initializeApp:end', { durationMs, providers: providers.length, agents: agents.length })
  logDebug('[ConfigStore] App initialized successfully')
}

function finish(): void {
  markConnected()
  useConfigStore.setState({ isInitialized: true, lastInitFailure: null })
}

function reportFailure(lastInitFailure: InitFailure): void {
  useConfigStore.setState({ lastInitFailure })
}

function reportUnexpected(error: unknown): void {
  console.error('[ConfigStore] Failed to initialize app:', error)
  markDisconnected('init_error')
  useConfigStore.setState({
    isInitialized: false,
    lastInitFailure: { step: 'unexpected', message: error instanceof Error ? error.message : String(error) },
  })
  recordStartupTrace('initializeApp:error', { error: String(error) })
}

/** A window opens although its project is gone or misconfigured: that shows in the window. */
async function isProjectAtFault(configDirectoryKey: string): Promise<boolean> {
  // An isolated space may stand still, or still be in the making.
  if (spaceIdOfDirectory(configDirectoryKey)) return true
  const error = useConfigStore.getState().projectConfigErrors[configDirectoryKey]
  if (error) {
    recordStartupTrace('initializeApp:projectConfigInvalid', { configDirectoryKey, path: error.path })
    return true
  }
  const isMissing = (await opencodeClient.getDirectoryAvailability(configDirectoryKey)) === 'missing'
  if (isMissing) recordStartupTrace('initializeApp:projectDirectoryMissing', { configDirectoryKey })
  return isMissing
}

/**
 * The window's folder when it belongs to a project or to the chats. From any other the window moves to the active project;
 * without one, to the place of chats that belong to none.
 */
function chooseConfigDirectory(): string | null {
  const { currentDirectory, setDirectory, goToNoProjectDirectory } = useDirectoryStore.getState()
  const { projects, activeProjectId } = useProjectsStore.getState()
  const candidates = [opencodeClient.getDirectory(), currentDirectory, useConfigStore.getState().activeDirectoryKey]
  const initialDirectory = candidates.map(directoryKeyOf).find((directory) => directory !== null) ?? null
  // The root stands for a folder that is not known yet.
  const isPlaceholder = initialDirectory === null || initialDirectory === '/'
  const isUsable = initialDirectory !== null && isConfigDirectory(initialDirectory)
  // Before the projects are known, nobody can tell that a folder is none of theirs.
  if (isUsable || (!isPlaceholder && projects.length === 0)) return initialDirectory

  const project = directoryKeyOf(projects.find(({ id }) => id === activeProjectId)?.path)
  const configDirectory = project ?? getChatDirectoryRoot()
  if (!configDirectory) return isPlaceholder ? null : initialDirectory
  recordStartupTrace('initializeApp:normalizedUnknownDirectoryToProject', { initialDirectory, configDirectory })
  if (project) setDirectory(project)
  else void goToNoProjectDirectory()
  return configDirectory
}
